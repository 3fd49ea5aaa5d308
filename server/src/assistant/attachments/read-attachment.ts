/*
 * Answers a request for a file of an earlier message. The reference leads to the message and the
 * file in it, an excerpt is cut as the input asks, and matters and cards that came of the file are
 * listed below it.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import { attachmentExcerpt, attachmentRefIn, noSuchAttachment, parseAttachmentRef } from "../../attachments/index.ts";
import type { Message } from "../chat/records.ts";

const REPORT_WORDS = { done: "做完了", decide: "等你拍板", failed: "没做成" };

/** Answers one call. `historyFrom` gives a message of this chat and those that follow it. */
export function attachmentOnce(historyFrom: (message_id: string) => Message[], input: JsonObject): string {
  const ref = attachmentRefIn(input);
  const place = parseAttachmentRef(ref);
  // The first message has to be the one referred to. A malformed reference, an unknown message and
  // a position without a file all end in the same answer below.
  const [message, ...following] = place ? historyFrom(place.message_id) : [];
  const file = place && message?.attachments?.[place.index];
  if (!file) return noSuchAttachment(ref);
  const text = attachmentExcerpt(file, input);
  const related = relatedLines(following);
  if (related.length === 0) return text;
  // The titles of matters are fenced as well, like the text of a file.
  return `${text}\n\n和这份附件有关的事：\n${EXTERNAL_FENCE.fencePayload(related.join("\n"))}`;
}

/** What came of the file before the person spoke again. */
function relatedLines(following: Message[]): string[] {
  // Without a later message from the person, `findIndex` gives -1, and `slice(0, -1)` would lose
  // the last message. With roles assistant, assistant, user, the end is 2 and the first two count.
  const end = following.findIndex(({ role }) => role === "user");
  const related = following.slice(0, end < 0 ? undefined : end).flatMap(relatedOfMessage);
  return related.map(({ ref, gist }) => `- ${ref}：${gist}`);
}

function relatedOfMessage({ dispatches = [], report }: Message): { ref: string; gist: string }[] {
  const related = dispatches.map(({ matter_id, title }) => ({ ref: `事项 ${matter_id}`, gist: title }));
  if (!report) return related;
  const { kind, matter_id, position_name, approval_item_id } = report;
  // `related` is a new array from `map`, so adding to it leaves the message's own dispatches as
  // they are.
  related.push({ ref: `事项 ${matter_id}`, gist: `${position_name}${REPORT_WORDS[kind]}` });
  if (approval_item_id) related.push({ ref: `卡片 ${approval_item_id}`, gist: `${REPORT_WORDS[kind]}的那张卡` });
  return related;
}
