/*
 * Turns the files of a message into text for the assistant, either nearly whole or as a
 * placeholder with a title and an opening. Both forms are built around a reference made of the
 * message id and the file's position, which can be parsed back when the assistant asks for the
 * rest. Text from a file goes inside the external fence, which sets it apart from what the person
 * said.
 */
import { cutText, EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { Attachment } from "../chat/records.ts";
import { oneLine } from "../one-line.ts";

const ASSISTANT_FILE_MAX_CHARS = 12_000;
const ATTACHMENT_OPENING_CHARS = 200;
const MAX_TITLE_CHARS = 60;
/** The title and the opening stand at the start, however long the file is. */
const GIST_SOURCE_CHARS = 4_000;

/**
 * The position counts from 0: the first file of message `m1` is `m1#attachment-0`. Reordering a
 * stored message's attachments would make old references point to other files.
 */
export function attachmentRef(message_id: string, index: number): string {
  return `${message_id}#attachment-${index}`;
}

/**
 * The whole string has to match, and the message id may not contain `#`. Anything else gives
 * undefined rather than a partial result.
 */
export function parseAttachmentRef(ref: string): { message_id: string; index: number } | undefined {
  const [, message_id, index] = /^([^#]+)#attachment-(\d+)$/.exec(ref) ?? [];
  return message_id === undefined ? undefined : { message_id, index: Number(index) };
}

/**
 * "# Plan", then "Buy paper." on the next line, gives the title "Plan" and the opening "Buy
 * paper.". A first line such as "We met today." ends like a sentence, so there is no title and the
 * first paragraph is the opening.
 */
export function attachmentGist(text: string): { title?: string; opening: string } {
  const [first = "", ...others] = cutText(text, GIST_SOURCE_CHARS)
    .replace(/\r\n?/g, "\n")
    .split(/\n\s*\n|\n(?=#)/)
    .flatMap((paragraph) => paragraph.trim() || []);
  const [line = "", ...rest] = first.split("\n");
  // A heading mark outweighs the closing punctuation, but not the length: a first line of over 60
  // characters is never a title.
  const isTitle =
    line.length <= MAX_TITLE_CHARS && (line.startsWith("#") || !/[。.!?！？；;：:]$/.test(line.trimEnd()));
  const title = isTitle ? oneLine(line.replace(/^#+/, "")) : "";
  // When the title stands alone in its paragraph, the opening comes from the next one. A file with
  // nothing but a title has an empty opening.
  const body = oneLine([isTitle ? rest.join("\n") : first, ...others].find((paragraph) => paragraph.trim()) ?? "");
  const opening = body.length > ATTACHMENT_OPENING_CHARS ? `${cutText(body, ATTACHMENT_OPENING_CHARS)}…` : body;
  return title ? { title, opening } : { opening };
}

/** A message with its files written in: whole when `inline`, else as what `read_attachment` needs to fetch them. */
export function withAttachments(text: string, message_id: string, files: Attachment[], inline: boolean): string {
  if (files.length === 0) return text;
  // Files without text stay in the list, so `index` remains the position in the stored message, on
  // which the reference depends.
  const blocks = files.map((file, index) => {
    if (!file.text) return unreadLine(file);
    const ref = attachmentRef(message_id, index);
    return inline ? fullBlock(ref, file, file.text) : placeholder(ref, file, file.text);
  });
  return [text.trim() === "" ? "（用户只附了资料，没说话）" : text, ...blocks].join("\n\n");
}

export function unreadLine({ name, unreadable = "没有文字" }: Attachment): string {
  return `附件「${name}」：读不出文字（${unreadable}）。`;
}

function fullBlock(ref: string, { name, chars, unreadable }: Attachment, text: string): string {
  const head = `附件「${name}」（${chars} 字${unreadable ? `，${unreadable}` : ""}）：`;
  const block = `${head}\n${EXTERNAL_FENCE.fencePayload(text, ASSISTANT_FILE_MAX_CHARS)}`;
  // A file of 15,000 characters shows its first 12,000 and ends with the reference for fetching
  // the rest.
  if (text.length <= ASSISTANT_FILE_MAX_CHARS) return block;
  return `${block}\n（这里只放了前 ${ASSISTANT_FILE_MAX_CHARS} 字。后面的用 read_attachment 取回，编号 ${ref}）`;
}

function placeholder(ref: string, { name, chars }: Attachment, text: string): string {
  const { title, opening } = attachmentGist(text);
  const gist = `${title ? `标题：${title}\n` : ""}开头：${opening}`;
  // The opening has at most 201 characters with its ellipsis and the title 60, so with their
  // labels they fit into the 400 allowed here.
  return [
    `附件「${name}」（${chars} 字，编号 ${ref}；全文存在本机，这里只留标题和开头。要细节用 read_attachment 按编号取回）：`,
    EXTERNAL_FENCE.fencePayload(gist, ATTACHMENT_OPENING_CHARS + 200),
  ].join("\n");
}
