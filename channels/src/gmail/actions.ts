import { listOf, recordOf, textOf } from "@plenvaro/contracts/lenient";
import { failureText } from "../email/failure-text.ts";
import type { MailHealth } from "../email/mail-source.ts";

export const GMAIL_ACTIONS = {
  list: "gmail.list_messages",
  fetch: "gmail.get_message",
  modify: "gmail.modify_messages",
  listLabels: "gmail.list_labels",
  createLabel: "gmail.create_label",
  profile: "gmail.get_profile",
  listSendAs: "gmail.list_send_as",
  send: "gmail.send_message",
} as const;

export type GmailAction = (typeof GMAIL_ACTIONS)[keyof typeof GMAIL_ACTIONS];

/**
 * Runs one action of the user's connection. A send that certainly didn't leave is to fail with a `NotSentError`, or a
 * `ChannelError` "unauthenticated": any other failure of it counts as an unknown outcome.
 */
export type GmailRun = (action: GmailAction, input: Record<string, unknown>) => Promise<unknown>;

export const PAGE_SIZE = 100;

/** A mail as a listing or a fetch tells of it. What is missing is empty. */
export interface GmailMessage {
  id: string;
  thread_id: string;
  labels: string[] | undefined;
  /** 0 when unknown. */
  received_ms: number;
  sender: string;
  subject: string;
  snippet: string;
  /** In base64url. */
  raw: string;
  /** By lower-cased name. */
  headers: Map<string, string>;
}

export function recordsIn(value: unknown): Record<string, unknown>[] {
  return listOf(value).map((entry) => recordOf(entry));
}

function messageOf(output: unknown): GmailMessage {
  const { messageId, threadId, labelIds, internalDate, sender, subject, snippet, raw, payload } = recordOf(output);
  const received_ms = new Date(Number(internalDate)).getTime();
  const headers = recordsIn(recordOf(payload).headers).toReversed();
  return {
    id: textOf(messageId),
    thread_id: textOf(threadId),
    labels: Array.isArray(labelIds) ? labelIds.map((label) => textOf(label)) : undefined,
    received_ms: received_ms > 0 ? received_ms : 0,
    sender: textOf(sender),
    subject: textOf(subject),
    snippet: textOf(snippet),
    raw: textOf(raw),
    headers: new Map(headers.map(({ name, value }) => [textOf(name).toLowerCase(), textOf(value)])),
  };
}

export async function fetchMessage(run: GmailRun, id: string, format: "raw" | "metadata"): Promise<GmailMessage> {
  return { ...messageOf(await run(GMAIL_ACTIONS.fetch, { messageId: id, format })), id };
}

export interface Listing {
  query: string;
  includeSpamTrash?: boolean;
  maxPages: number;
  /** Past `maxPages`, the listing goes on as long as this holds for the last, that is the oldest, mail of a page. */
  goesOn?: (oldest: GmailMessage) => boolean;
}

/** Summaries, the newest first. */
export async function listMessages(run: GmailRun, { maxPages, goesOn, ...search }: Listing): Promise<GmailMessage[]> {
  const summaries: GmailMessage[] = [];
  const tokens = new Set<string>();
  for (let pageToken = ""; !tokens.has(pageToken);) {
    tokens.add(pageToken);
    const input = { ...search, detail: "summary", maxResults: PAGE_SIZE, ...(pageToken && { pageToken }) };
    const page = recordOf(await run(GMAIL_ACTIONS.list, input));
    summaries.push(...recordsIn(page.messages).map(messageOf));
    pageToken = textOf(page.nextPageToken);
    const oldest = summaries.at(-1);
    if (tokens.size >= maxPages && !(oldest && goesOn?.(oldest))) break;
  }
  return summaries;
}

/** Nothing also when the search fails: not finding a mail proves nothing either way. */
export async function findByMessageId(run: GmailRun, message_id: string): Promise<GmailMessage | undefined> {
  const bare = message_id.replace(/^<|>$/g, "");
  // A sender chooses the id, and these characters would make a further search term of it.
  if (!/^[^\s"(){}]+$/.test(bare)) return undefined;
  const search = { query: `rfc822msgid:${bare}`, detail: "ids", maxResults: 1, includeSpamTrash: true };
  const answer = await run(GMAIL_ACTIONS.list, search).catch(() => undefined);
  return recordsIn(recordOf(answer).messages).map(messageOf)[0];
}

export async function gmailHealth(run: GmailRun): Promise<MailHealth> {
  try {
    await run(GMAIL_ACTIONS.profile, {});
    return { ok: true };
  } catch (error) {
    return { ok: false, detail: `gmail: ${failureText(error)}` };
  }
}
