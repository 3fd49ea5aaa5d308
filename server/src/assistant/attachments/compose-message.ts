import { ApiError, type SaidInput, type UploadedFile } from "@plenvaro/api";
import { cutText } from "@plenvaro/contracts/text";
import type { Clock } from "@plenvaro/core";
import type { Report } from "../../assembly/server.ts";
import { contextAttachment } from "../../attachments/index.ts";
import { newId, type Attachment, type NewMessage } from "../chat/records.ts";
import { oneLine } from "../one-line.ts";
import type { AssistantPorts } from "../ports.ts";

const MAX_FILE_CHARS = 200_000;

/** The person's message, with its files read. It isn't stored yet. */
export type ComposeMessage = (said: SaidInput) => Promise<NewMessage>;

export function messageComposer(
  documents: AssistantPorts["documents"] | undefined,
  { clock, report }: { clock: Clock; report: Report },
): ComposeMessage {
  async function read(file: UploadedFile): Promise<Attachment> {
    const name = oneLine(file.name);
    const bytes = Buffer.from(file.data, "base64");
    try {
      return (await documents?.read(name, bytes, file.mime)) ?? readTextFile(name, bytes);
    } catch (error) {
      report("reading a file of a chat", error);
      return { name, chars: 0, unreadable: "读的时候出错了" };
    }
  }

  return async ({ text = "", files = [], images = [], cards = [] }) => {
    if (text.trim() === "" && files.length + images.length + cards.length === 0) {
      throw new ApiError("invalid_input", "说一句再发（现在是空的）");
    }
    const attachments = [...cards.map(contextAttachment), ...(await Promise.all(files.map(read)))];
    return {
      id: newId("fmsg"),
      role: "user",
      text: text.trim(),
      at: clock.now(),
      ...(images.length > 0 && { images }),
      ...(attachments.length > 0 && { attachments }),
    };
  };
}

/** What the person has to be told about the files of their message. */
export function unreadNotices({ attachments = [] }: NewMessage): string[] {
  return attachments.flatMap(({ name, unreadable }) => (unreadable ? `「${name}」：${unreadable}` : []));
}

function readTextFile(name: string, bytes: Buffer): Attachment {
  const whole = textOf(bytes)?.trim();
  if (whole === undefined) return { name, chars: 0, unreadable: "现在只能读文本文件和图片" };
  if (whole === "") return { name, chars: 0, unreadable: "文件是空的" };
  const text = cutText(whole, MAX_FILE_CHARS);
  const cut = text.length < whole.length && { unreadable: `太长，只读了前 ${MAX_FILE_CHARS} 字` };
  return { name, chars: text.length, text, ...cut };
}

/** Spreadsheet programs write their text files as UTF-16, or as GB18030 on a Chinese system. */
function textOf(bytes: Buffer): string | undefined {
  const encodings = bytes[0] === 0xff && bytes[1] === 0xfe ? ["utf-16le"] : ["utf-8", "gb18030"];
  for (const encoding of encodings) {
    try {
      const text = new TextDecoder(encoding, { fatal: true }).decode(bytes);
      // A PDF may consist of nothing but letters, and is no text all the same.
      return text.includes("\0") || text.startsWith("%PDF-") ? undefined : text;
    } catch {
      // It isn't in this encoding.
    }
  }
  return undefined;
}
