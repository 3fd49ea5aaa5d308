import { buildReplyHeaders, type OutgoingAttachment, type ReplyHeaders } from "@plenvaro/channels/email";
import type { ApprovalItem, ExecutionResult } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { listOf, textsOf } from "@plenvaro/contracts/lenient";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Channel } from "../channel.ts";
import type { Road } from "../channels.ts";
import { outgoingFiles } from "../inbox/compose/outgoing-files.ts";
import { threadOfCard } from "../reply-cards/reply-card.ts";
import { answeredMailOf } from "./reply-target.ts";
import { executionResultOf, resultOfRow, sendThrough } from "./send-mail.ts";

/** Sends an approved mail draft under its card's id. */
export async function deliverCard(road: Road, card: ApprovalItem): Promise<ExecutionResult | undefined> {
  if (road.list.refresh().length === 0) {
    const row = road.outbox.latest(card.id);
    return row && executionResultOf(resultOfRow(row));
  }
  const payload = membersOf(card.payload);
  const { subject, text = payload.body } = membersOf(payload.body);
  const thread_ref = threadOfCard(card);
  const neverTo = thread_ref === undefined ? [] : road.ownAddresses();
  const [to = [], cc, bcc] = [payload.recipients, payload.cc, payload.bcc].map((list) =>
    textsOf(list).filter((address) => !neverTo.includes(normalizeMailAddress(address))),
  );
  if (to.length === 0) return refusal("这封信没有收件人（回信不会发给我们自己的邮箱）");
  if (typeof text !== "string") return refusal("这封信没有正文");
  // Sending the words without the files would be another mail than the one that was approved.
  const attachments = await filesOfCard(road, card);
  if ("missing" in attachments) return refusal(`卡上的附件${attachments.missing}，请在收件箱里带上附件自己发`);
  const result = await sendThrough(road, channelOfCard(road, card), {
    to,
    ...(cc && { cc }),
    ...(bcc && { bcc }),
    headers: headersOf(road, card, textOf(subject)?.trim() || undefined),
    text,
    ...(attachments.files.length > 0 && { attachments: attachments.files }),
    thread_ref: thread_ref ?? answeredMailOf(road, card)?.thread_id,
    idempotency_key: card.id,
    approval_item_id: card.id,
    // The drain leaves a row alone that has failed for good, so such a card is here because a person asked again.
    retry_by_person: true,
  });
  return executionResultOf(result);
}

/** The files that the card names, under the limits of any written mail. */
async function filesOfCard(
  { brand, slots }: Road,
  { payload, subject: { matter_id } }: ApprovalItem,
): Promise<{ files: OutgoingAttachment[] } | { missing: string }> {
  const named = listOf(membersOf(payload).attachments).map(membersOf);
  const written: { name: string; data: string }[] = [];
  for (const { id, name } of named) {
    const isKnown = typeof id === "string" && matter_id !== undefined;
    const file = isKnown ? await slots.fileOf?.(brand, matter_id, id) : undefined;
    if (!file) return { missing: `「${textOf(name) ?? "没有名字"}」已经不在了` };
    written.push({ name: file.name, data: Buffer.from(file.bytes).toString("base64") });
  }
  try {
    return { files: outgoingFiles({ attachments: written }) };
  } catch (error) {
    return { missing: `发不了：${messageOf(error)}` };
  }
}

/** A reply leaves from the mailbox that was written to, or not at all. Any other mail leaves from the first. */
export function channelOfCard(road: Road, card: ApprovalItem): Channel | undefined {
  const answered = answeredMailOf(road, card);
  if (answered) return road.list.find(answered.account);
  // The conversation was purged or erased, and with it all that tells its mailbox.
  return membersOf(card.payload).thread_ref === undefined ? road.list.refresh()[0] : undefined;
}

/** The approved subject stands as it is. A draft without one answers under the conversation's. */
function headersOf(road: Road, card: ApprovalItem, approved: string | undefined): ReplyHeaders {
  const answered = answeredMailOf(road, card);
  if (!answered) return { subject: approved ?? "" };
  const { subject, message_id: reply_to_message_id, references } = answered;
  const headers = buildReplyHeaders({ subject, reply_to_message_id, references });
  return { ...headers, subject: approved ?? headers.subject };
}

function refusal(why: string): ExecutionResult {
  return { status: "failed", error: { message: `没发出去：${why}。`, retryable: false } };
}
