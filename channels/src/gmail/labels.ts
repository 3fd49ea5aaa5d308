/*
 * Translates folder names into what Gmail understands: a search for reading a folder, a label id
 * for filing, and a plan of labels to add and remove for a move. Folder kinds with a search of
 * their own are treated as Gmail's, and the rest as user labels. The move plan is only data, which
 * the caller has to carry out.
 */
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { type FolderKind, folderKindOf } from "../messages/folders.ts";
import { GMAIL_ACTIONS, type GmailRun, recordsIn } from "./actions.ts";

/** Those that every mailbox has. Their ids are their names. */
export const SYSTEM_LABELS: ReadonlySet<string> = new Set([
  "INBOX",
  "SENT",
  "DRAFT",
  "SPAM",
  "TRASH",
  "UNREAD",
  "STARRED",
  "IMPORTANT",
]);

/** The folders that are Gmail's own. Any other folder is a user's label. */
export const GMAIL_FOLDER_QUERY: Readonly<Partial<Record<FolderKind, string>>> = {
  inbox: "in:inbox",
  sent: "in:sent",
  drafts: "in:drafts",
  spam: "in:spam",
  trash: "in:trash",
  archive: "-in:inbox -in:sent -in:drafts has:nouserlabels",
};

/** Without `includeSpamTrash`, Gmail lists neither spam nor trash, whatever the query says. */
export function folderSearch(folder: string): { query: string; includeSpamTrash?: true } {
  const kind = folderKindOf(folder);
  // Quotes are dropped from the name, since one would end the quoted term early.
  const query = GMAIL_FOLDER_QUERY[kind] ?? `label:"${folder.replaceAll('"', "")}"`;
  return kind === "spam" || kind === "trash" ? { query, includeSpamTrash: true } : { query };
}

/** `cache` goes from lower-cased names to ids. */
export async function gmailLabelId(
  run: GmailRun,
  cache: Map<string, string>,
  name: string,
  create: boolean,
): Promise<string | undefined> {
  if (SYSTEM_LABELS.has(name.toUpperCase())) return name.toUpperCase();
  const key = name.toLowerCase();
  if (!cache.has(key)) {
    // One listing fills the cache for every label, so later lookups of these names need no call.
    for (const label of recordsIn(recordOf(await run(GMAIL_ACTIONS.listLabels, {})).labels)) {
      if (textOf(label.id) && textOf(label.name)) cache.set(textOf(label.name).toLowerCase(), textOf(label.id));
    }
  }
  if (!cache.has(key) && create) {
    const created = recordOf(await run(GMAIL_ACTIONS.createLabel, { name }));
    const id = textOf(created.id) || textOf(created.labelId);
    if (id) cache.set(key, id);
  }
  return cache.get(key);
}

export interface GmailMovePlan {
  kind: "trash" | "labels" | "untrash_then_labels";
  /** Names of labels; of system labels, their ids. */
  add: string[];
  remove: string[];
}

export function gmailMovePlan(from: string, to: string): GmailMovePlan {
  const [source, target] = [folderKindOf(from), folderKindOf(to)];
  if (target === "trash") return { kind: "trash", add: [], remove: [] };

  const kind = source === "trash" ? "untrash_then_labels" : "labels";
  // A user label is taken off only when the target has another name, ignoring case. Otherwise the
  // move would remove the label it adds.
  const label = GMAIL_FOLDER_QUERY[source] === undefined && from.toLowerCase() !== to.toLowerCase() ? [from] : [];
  const left = source === "spam" ? ["SPAM"] : label;
  if (target === "inbox") return { kind, add: ["INBOX"], remove: left };
  if (target === "spam") return { kind, add: ["SPAM"], remove: ["INBOX", ...label] };
  // Between two user labels, "Orders" to "Refunds" adds Refunds and removes INBOX and Orders.
  // Archiving adds nothing, as it is just the absence of the others.
  return { kind, add: target === "archive" ? [] : [to], remove: ["INBOX", ...left] };
}
