/*
 * Renders chat rows as Chinese plain text for a model that summarizes them. An earlier summary
 * comes first if there is one; each row that is kept then gives one line with its attachments
 * behind the text, followed by a line for each hand-over.
 */
import type { DispatchView } from "@plenvaro/api";
import { cutText } from "@plenvaro/contracts/text";
import { attachmentGist, attachmentRef } from "../../attachments/index.ts";
import type { Attachment, Message } from "../chat/records.ts";

const MAX_MESSAGE_CHARS = 4_000;

/** Messages as plain text, for the model that sums them up. `prior` is the summary of what was folded before. */
export function transcriptOf({ rows, prior }: { rows: Message[]; prior?: string }): string {
  const opening = prior ? ["前面聊过的（已压缩）：", prior, ""] : [];
  // A row with an error and no text says nothing and is dropped; a failed answer that got some
  // text out stays.
  const lines = rows
    .filter(({ error, text }) => error === undefined || text !== "")
    .flatMap((message) => [messageLine(message), ...(message.dispatches ?? []).map(dispatchLine)]);
  return [...opening, ...lines].join("\n");
}

function messageLine({ id, role, report, at, text, attachments = [] }: Message): string {
  const speaker = role === "user" ? "用户" : report ? "回报" : "助理";
  const files = attachments.map((file, index) => attachmentLine(id, index, file)).join("");
  // The slices take month-day and hour:minute from the ISO timestamp as written, without
  // converting the zone. The cut applies to the text alone, so attachment notes are added after
  // it.
  return `${speaker}（${at.slice(5, 10)} ${at.slice(11, 16)}）：${cutText(text, MAX_MESSAGE_CHARS)}${files}`;
}

function attachmentLine(message_id: string, index: number, { name, text, chars }: Attachment): string {
  if (!text) return `［附件「${name}」：读不出文字］`;
  const { title, opening } = attachmentGist(text);
  const ref = attachmentRef(message_id, index);
  return `［附件「${name}」（编号 ${ref}，${chars} 字）${title ? `标题：${title}；` : ""}开头：${opening}］`;
}

function dispatchLine({ position_name, duty_name, title, matter_id }: DispatchView): string {
  return `［交给了${position_name}${duty_name ? ` · ${duty_name}` : ""}：${title}（${matter_id}）］`;
}
