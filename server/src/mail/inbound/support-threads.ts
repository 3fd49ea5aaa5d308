/*
 * Answers a tool call in one of three depths: the text of one mail, the mails of one thread, or a
 * list of support threads with how long they have waited. A message id goes before a thread id,
 * and the list comes only when neither is there. Both lookups pass through one check of what the
 * calling run may read, which depends on the matter in its request. What is found leaves scrubbed
 * and inside the external fence.
 */
import {
  isOwnMessage,
  messageRef,
  readMessageText,
  bareMessageId,
  type MessageRecord,
} from "@plenvaro/channels/messages";
import { scrubInbound } from "@plenvaro/contracts";
import { textOf } from "@plenvaro/contracts/cards";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import { work } from "../../work/feature.ts";
import type { MailContext } from "../mail-context.ts";
import { threadOfMatter } from "../outbound/reply-target.ts";

const MOST_THREADS = 20;
const MOST_MAILS = 30;
const NOT_FOUND: ToolResult = { status: "error", reason: "not_found：客服收件箱里没有这段往来或这封信。" };

const scrubbed = (text: string): string => scrubInbound(text).text;

/**
 * The tool `list_support_threads`. It shows only the support desk's mail. A run that answers a customer sees that
 * customer's conversation and no other, whatever their mail asks of it.
 */
export async function supportThreads(
  { brand, messages }: MailContext,
  { input, request }: ToolCall,
): Promise<ToolResult> {
  const matter =
    request.matter_id === undefined ? undefined : (await brand.use(work)).work.getMatter(request.matter_id);
  const own = matter?.kind === "conversation" ? threadOfMatter(matter) : undefined;
  // Gives an empty list for a thread that may not be read, so callers treat it like one that
  // doesn't exist.
  const mailsOf = (thread_id: string): MessageRecord[] => {
    const mails = messages.thread(thread_id);
    // A run tied to a conversation may read that thread alone. For other runs, a single support
    // mail opens the whole thread, including its mails on other routes.
    const mayRead = own === undefined ? mails.some(({ route }) => route === "support") : thread_id === own;
    return mayRead ? mails : [];
  };

  const message_id = textOf(input.message_id) || undefined;
  if (message_id !== undefined) {
    const record = messages.get(bareMessageId(message_id));
    // The same answer for a missing mail and a forbidden one, so the caller can't tell that the
    // mail exists.
    if (!record || mailsOf(record.thread_id).length === 0) return NOT_FOUND;
    return fenced(readMessageText(messages, record.id, Number(input.message_offset), undefined, scrubbed));
  }
  // Takes both "thread/abc" and "abc". An empty or missing id falls back to the run's own thread,
  // so a run with one never gets to the list of threads below.
  const thread_id = textOf(input.thread_id)?.replace(/^thread\//, "") || own;
  if (thread_id !== undefined) {
    // Keeps the end of the list: of 45 mails, the last 30.
    const mails = mailsOf(thread_id).slice(-MOST_MAILS);
    return mails.length === 0 ? NOT_FOUND : fenced({ thread: `thread/${thread_id}`, messages: mails.map(lineOf) });
  }
  const { waitingOf } = await import("../../support/index.ts");
  const now = brand.clock.now();
  const threads = messages.threads({ route: "support", limit: MOST_THREADS }).flatMap(({ thread_id: id }) => {
    const mails = messages.thread(id);
    // Without a waiting state both figures stay undefined, and their fields are left out of the
    // row.
    const { waiting_hours, due_in_hours } = waitingOf(mails, now) ?? {};
    const waiting = {
      ...(waiting_hours !== undefined && { waiting_hours }),
      ...(due_in_hours !== undefined && { due_in_hours }),
    };
    // A thread without mails gives no row, as the slice is empty. The count is of the whole
    // thread, though only its last mail is shown.
    return mails
      .slice(-1)
      .map((latest) => ({ thread: `thread/${id}`, count: mails.length, ...waiting, latest: lineOf(latest) }));
  });
  return fenced({ threads });
}

function lineOf(record: MessageRecord) {
  const { id, from, date, subject, snippet } = record;
  const who = isOwnMessage(record) ? "us" : "customer";
  return { id: messageRef(id), who, from: from.email, date, subject: scrubbed(subject), snippet: scrubbed(snippet) };
}

/**
 * Every successful answer has to go through here, since it holds text that strangers wrote.
 */
function fenced(mail: unknown): ToolResult {
  return { status: "ok", data: EXTERNAL_FENCE.fencePayload(mail) };
}
