import { folderKindOf, type FolderKind } from "../../messages/folders.ts";
import { isDeskRoute } from "../../messages/kinds.ts";
import { INBOX, type MailSource } from "../mail-source.ts";

/** Trash and spam are read so that a mail which another client put there leaves the inbox here too. */
export const DEFAULT_SYNC_FOLDER_KINDS: readonly FolderKind[] = [
  "inbox",
  "sent",
  "support",
  "kol",
  "b2b",
  "archive",
  "spam",
  "trash",
];

const KINDS_BY_SPECIAL_USE = new Map<string, FolderKind>([
  ["\\sent", "sent"],
  ["\\drafts", "drafts"],
  ["\\junk", "spam"],
  ["\\trash", "trash"],
  ["\\archive", "archive"],
  ["\\inbox", "inbox"],
]);

export interface SyncFolders {
  /** The paths to sync, in order. */
  folders: string[];
  /** The kinds that the server itself gives its folders. */
  special: Map<string, FolderKind>;
}

export function folderKindOfSpecialUse(flag: string | undefined): FolderKind | undefined {
  return KINDS_BY_SPECIAL_USE.get(flag?.trim().toLowerCase() ?? "");
}

/** Nothing when the mailbox listed no folder. */
export function mailboxFoldersFrom(
  listed: readonly string[] | undefined,
  kinds: readonly FolderKind[] = DEFAULT_SYNC_FOLDER_KINDS,
  special: ReadonlyMap<string, FolderKind> = new Map(),
): string[] | undefined {
  if (!listed?.length) return undefined;
  const chosen = kinds.flatMap((kind) => {
    const ofKind = listed.filter((path) => (special.get(path) ?? folderKindOf(path)) === kind);
    if (kind === "inbox") return ofKind[0] ?? INBOX;
    if (isDeskRoute(kind)) return ofKind;
    return ofKind.find((path) => special.has(path)) ?? ofKind[0] ?? [];
  });
  return [...new Set(chosen)];
}

/** Asks a mailbox which of its folders to sync. Nothing when they can't be listed now. */
export async function listSyncFolders(source: MailSource): Promise<SyncFolders | undefined> {
  const described = await source.listFolderInfo?.();
  // An "all mail" folder shows every mail a second time, and would draw each out of the folder that it is in.
  const listed = described?.filter(({ special_use }) => special_use?.toLowerCase() !== "\\all");
  const special = new Map<string, FolderKind>();
  for (const { path, special_use } of listed ?? []) {
    const kind = folderKindOfSpecialUse(special_use);
    if (kind) special.set(path, kind);
  }
  const paths = listed?.map(({ path }) => path) ?? (await source.listFolders?.());
  const folders = mailboxFoldersFrom(paths, DEFAULT_SYNC_FOLDER_KINDS, special);
  return folders && { folders, special };
}
