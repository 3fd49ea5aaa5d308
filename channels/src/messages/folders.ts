/*
 * Translates between the folder names that mailboxes use and a fixed set of kinds, in both
 * directions. Reading a path consults two lookup tables, first with the whole path and then with
 * its last segment. Finding a folder for a kind runs that same reading over the mailbox's known
 * paths and falls back to a default name.
 */
import { isDeskRoute, type DeskRoute } from "./kinds.ts";

export type FolderKind = "inbox" | "sent" | "drafts" | "trash" | "spam" | "archive" | "custom" | DeskRoute;

/** The folders into which the mail that a desk took is filed. */
export const AGENT_FOLDERS: Readonly<Record<DeskRoute, string>> = {
  support: "Brenmoor",
  kol: "Tarnwick",
  b2b: "Oskerfell",
};

const DEFAULT_PATHS: Readonly<Record<FolderKind, string>> = {
  ...AGENT_FOLDERS,
  inbox: "INBOX",
  trash: "Trash",
  spam: "Junk",
  sent: "Sent",
  drafts: "Drafts",
  archive: "Archive",
  custom: "INBOX",
};

const KINDS_BY_PATH = new Map<string, FolderKind>(
  (["inbox", "support", "kol", "b2b"] as const).map((kind) => [DEFAULT_PATHS[kind].toLowerCase(), kind]),
);

/**
 * Keys have to be in lower case, because a path is lowered before the lookup.
 */
const KINDS_BY_NAME = new Map<string, FolderKind>([
  ...named("sent", "sent", "sent items", "sent messages", "sent mail"),
  ...named("sent", "已发送", "已发信件", "已发邮件", "已寄出邮件", "已寄出的邮件", "寄件備份", "寄件备份"),
  ...named("sent", "gesendet", "gesendete elemente", "gesendete objekte", "envoyés", "éléments envoyés"),
  ...named("sent", "enviados", "elementos enviados", "posta inviata", "inviata", "verzonden", "verzonden items"),
  ...named("sent", "skickat", "отправленные"),
  ...named("drafts", "drafts", "draft", "草稿", "草稿箱"),
  ...named("trash", "trash", "deleted items", "bin", "已删除", "垃圾桶"),
  ...named("spam", "spam", "junk", "bulk mail", "垃圾邮件"),
  ...named("archive", "archive", "all mail", "归档", "所有邮件"),
]);

export function folderKindOf(path: string): FolderKind {
  const plain = path.trim().toLowerCase();
  // "Mail/Sent Items" fails as a whole path, then its last segment "sent items" gives "sent".
  // Inbox and desk names count only as the whole path, so "Work/Inbox" is "custom".
  return KINDS_BY_PATH.get(plain) ?? KINDS_BY_NAME.get(plain.slice(plain.lastIndexOf("/") + 1)) ?? "custom";
}

/** The folder that serves a kind on a mailbox. Of a desk's folder, whichever spelling exists there. */
export function folderPathFor(kind: FolderKind, known: readonly string[]): string {
  // The exact name wins even where another casing, such as "brenmoor", stands earlier in the list.
  if (isDeskRoute(kind) && known.includes(AGENT_FOLDERS[kind])) return AGENT_FOLDERS[kind];
  return known.find((path) => folderKindOf(path) === kind) ?? DEFAULT_PATHS[kind];
}

function named(kind: FolderKind, ...names: string[]): [string, FolderKind][] {
  return names.map((name) => [name, kind]);
}
