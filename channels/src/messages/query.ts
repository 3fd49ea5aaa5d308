/*
 * Decides whether one record fits a query. matchesQuery refuses at the first condition that fails
 * and leaves the free text, the longest search, to matchesText, which can also be used alone.
 * Neither reads claim or limit, so a caller that sets them has to apply them itself.
 */
import { pendingRouteOf, type ClaimState } from "./claims.ts";
import type { FolderKind } from "./folders.ts";
import type { MessageRoute } from "./kinds.ts";
import type { MessageAddress, MessageRecord } from "./message.ts";

/** Every condition that is given has to hold. A switch that is false filters nothing. */
export interface MessageQuery {
  folder?: string;
  folder_kind?: FolderKind;
  account?: string;
  route?: MessageRoute;
  label?: string;
  unread?: boolean;
  starred?: boolean;
  /** Free text. */
  q?: string;
  /** Only messages whose suggested desk waits for a person. */
  pending_route?: boolean;
  /** Only for conversations. */
  claim?: ClaimState;
  limit?: number;
}

export const EQUALITY_FIELDS = ["account", "folder", "folder_kind", "route"] as const;

export function matchesQuery(record: MessageRecord, query: MessageQuery): boolean {
  // Undefined means no condition, but an empty string is one: folder "" fits only a record whose
  // folder is empty.
  if (EQUALITY_FIELDS.some((field) => query[field] !== undefined && query[field] !== record[field])) return false;
  if (query.label !== undefined && !record.labels.includes(query.label)) return false;
  if (query.unread && record.flags.read) return false;
  if (query.starred && !record.flags.starred) return false;
  if (query.pending_route && !pendingRouteOf(record)) return false;
  return matchesText(record, query.q ?? "");
}

export function matchesText(record: MessageRecord, text: string): boolean {
  const needle = text.trim().toLowerCase();
  if (needle === "") return true;
  const { from, to, cc, subject, folder, labels } = record;
  const recipients = [...to, ...cc].map((address) => namesOf(address).join(" "));
  // The line breaks keep a one-line needle from running from the subject into the text. Its words
  // must stand together: "ann lee" doesn't find "Lee, Ann".
  return [...namesOf(from), ...recipients, subject, record.text, folder, ...labels]
    .join("\n")
    .toLowerCase()
    .includes(needle);
}

function namesOf({ email, name = "", handle = "" }: MessageAddress): string[] {
  return [email, name, handle];
}
