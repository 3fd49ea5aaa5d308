import { cutText, EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import { singleSpaced } from "@plenvaro/contracts/lenient";
import { attachmentGist, ATTACHMENT_OPENING_CHARS } from "./gist.ts";

/** What was read out of a file. */
export interface FileText {
  name: string;
  /** Of the text that was read. */
  chars: number;
  /** Absent or empty when nothing could be read. */
  text?: string;
  /** What couldn't be read of it, or all of it. */
  unreadable?: string;
}

export const ASSISTANT_FILE_MAX_CHARS = 12_000;

const MAX_NAME_CHARS = 120;
const MAX_REASON_CHARS = 400;
const ONLY_FILES = "（用户只附了资料，没说话）";

/** What `read_attachment` takes. */
export function attachmentRef(message_id: string, index: number): string {
  return `${message_id}#attachment-${index}`;
}

export function parseAttachmentRef(ref: string): { message_id: string; index: number } | undefined {
  const [, message_id, index] = /^([^#]+)#attachment-(\d+)$/.exec(ref) ?? [];
  return message_id === undefined ? undefined : { message_id, index: Number(index) };
}

/** A name stands outside the fence, so it gets no line of its own. */
export function shownName({ name }: Pick<FileText, "name">): string {
  return oneLine(name, MAX_NAME_CHARS);
}

export function unreadLine(file: FileText): string {
  return `附件「${shownName(file)}」：读不出文字（${file.unreadable ?? "没有文字"}）。`;
}

/** The files whole, as far as a prompt has room. `refOf` names where the rest of a long one can be fetched. */
export function attachmentBlocks(files: readonly FileText[], refOf?: (index: number) => string): string[] {
  return files.map((file, index) => {
    const { chars, text, unreadable } = file;
    if (!text) return unreadLine(file);
    const head = `附件「${shownName(file)}」（${chars} 字${unreadable ? `，${unreadable}` : ""}）：`;
    const block = `${head}\n${EXTERNAL_FENCE.fencePayload(text, ASSISTANT_FILE_MAX_CHARS)}`;
    if (text.length <= ASSISTANT_FILE_MAX_CHARS || !refOf) return block;
    return `${block}\n（这里只放了前 ${ASSISTANT_FILE_MAX_CHARS} 字。后面的用 read_attachment 取回，编号 ${refOf(index)}）`;
  });
}

/** The title and the opening, with the reference by which the agent fetches the text. */
export function attachmentPlaceholder(ref: string, file: FileText): string {
  if (!file.text) return unreadLine(file);
  const { title, opening } = attachmentGist(file.text);
  const gist = `${title ? `标题：${title}\n` : ""}开头：${opening}`;
  return [
    `附件「${shownName(file)}」（${file.chars} 字，编号 ${ref}；全文存在本机，这里只留标题和开头。要细节用 read_attachment 按编号取回）：`,
    EXTERNAL_FENCE.fencePayload(gist, ATTACHMENT_OPENING_CHARS + 200),
  ].join("\n");
}

export function attachmentsStub(text: string, message_id: string, files: readonly FileText[]): string {
  return withBlocks(
    text,
    files.map((file, index) => attachmentPlaceholder(attachmentRef(message_id, index), file)),
  );
}

/** The message that the model is to answer, with its files whole. */
export function attachmentsInline(text: string, message_id: string, files: readonly FileText[]): string {
  return withBlocks(
    text,
    attachmentBlocks(files, (index) => attachmentRef(message_id, index)),
  );
}

/** A text as a file that was read, cut to `most`. The reason stands outside the fence, and can quote the file. */
export function fileText(name: string, whole: string, most: number, unreadable?: string): FileText {
  const text = cutText(whole, most);
  const cut = text.length < whole.length ? `太长，只读了前 ${most} 字` : undefined;
  const reasons = oneLine([unreadable, cut].filter(Boolean).join("；"), MAX_REASON_CHARS);
  return { name, chars: text.length, ...(text !== "" && { text }), ...(reasons && { unreadable: reasons }) };
}

function oneLine(text: string, most: number): string {
  return EXTERNAL_FENCE.sanitizeText(singleSpaced(text), most);
}

function withBlocks(text: string, blocks: readonly string[]): string {
  return blocks.length === 0 ? text : [text.trim() === "" ? ONLY_FILES : text, ...blocks].join("\n\n");
}
