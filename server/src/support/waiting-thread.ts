import { messageRef, messageTime, oldestFirst, type MessageRecord } from "@plenvaro/channels/messages";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import { cutText } from "@plenvaro/contracts/text";
import { isMarketplaceRelayAddress } from "@plenvaro/support-core/mail";

/** Only what lies there has left. */
const OUTBOUND_FOLDERS: readonly MessageRecord["folder_kind"][] = ["sent"];
/** How soon the marketplace expects an answer to a buyer. */
export const AMAZON_REPLY_HOURS = 24;
const SNIPPET_CHARS = 200;

type ThreadMessage = Pick<
  MessageRecord,
  "id" | "thread_id" | "date" | "received_at" | "folder_kind" | "account" | "from" | "to" | "cc" | "subject" | "snippet"
>;

/** Of the customer's last message, apart from the time that they have waited. */
export interface WaitingThread {
  thread_id: string;
  message_ref: string;
  subject: string;
  from: string;
  from_name?: string;
  waiting_hours: number;
  last_at: string;
  amazon: boolean;
  /** Below zero once the marketplace's deadline has passed. */
  due_in_hours?: number;
  snippet: string;
}

/** Nothing while the last word is ours. A draft is none. */
export function waitingOf(messages: readonly MessageRecord[], now: string): WaitingThread | undefined {
  const said: ThreadMessage[] = oldestFirst(messages.filter(({ folder_kind }) => folder_kind !== "drafts"));
  const last = said.at(-1);
  if (!last || isOurs(last)) return undefined;
  const since = said[said.findLastIndex(isOurs) + 1] ?? last;
  const waiting_hours = (Date.parse(now) - messageTime(since)) / HOUR_MS;
  const amazon = said.some(({ from, to, cc }) =>
    [from, ...to, ...cc].some(({ email }) => isMarketplaceRelayAddress(email)),
  );
  return {
    thread_id: last.thread_id,
    message_ref: messageRef(last.id),
    subject: last.subject,
    from: last.from.email,
    ...(last.from.name && { from_name: last.from.name }),
    waiting_hours: toTenths(waiting_hours),
    last_at: last.date,
    amazon,
    ...(amazon && { due_in_hours: toTenths(AMAZON_REPLY_HOURS - waiting_hours) }),
    snippet: cutText(last.snippet, SNIPPET_CHARS),
  };
}

function isOurs({ folder_kind, from, account }: ThreadMessage): boolean {
  return OUTBOUND_FOLDERS.includes(folder_kind) || from.email.toLowerCase() === account.toLowerCase();
}

function toTenths(hours: number): number {
  return Math.round(hours * 10) / 10;
}
