import { isUtf8 } from "node:buffer";
import type { ParsedMail } from "mailparser";
import { normalize8bitHeaders, UNDECLARED_CHARSET } from "./header-charset.ts";

const SALVAGED_BYTES = 64 * 1024;

/** The first header of that name as it was written, unfolded. */
export function headerOf({ headerLines }: ParsedMail, name: string): string | undefined {
  const line = headerLines.find(({ key }) => key === name)?.line;
  return line
    ?.slice(line.indexOf(":") + 1)
    .replace(/\s+/g, " ")
    .trim();
}

/** Reads whatever a mailbox holds: of a mail that the MIME parser gives up on, the headers and the text as it stands. */
export async function parseMime(bytes: Buffer): Promise<ParsedMail> {
  const { simpleParser } = await import("mailparser");
  const options = {
    keepCidLinks: true,
    skipHtmlToText: true,
    skipTextToHtml: true,
    skipTextLinks: true,
    checksumAlgo: false,
    defaultTextCharset: isUtf8(bytes) ? "utf-8" : UNDECLARED_CHARSET,
  } as const;
  const repaired = Buffer.from(normalize8bitHeaders(bytes));
  const parsed = await simpleParser(repaired, options).catch(() => undefined);
  if (parsed && !lostItsParts(parsed)) return parsed;

  const start = repaired.subarray(0, SALVAGED_BYTES);
  const bodyAt = /\r?\n\r?\n/.exec(start.toString("latin1"))?.index ?? start.length;
  const headers = parsed ?? (await simpleParser(start.subarray(0, bodyAt), options));
  return { ...headers, text: start.subarray(bodyAt).toString().trim() };
}

/** A multipart mail whose boundary never comes is parsed as empty. */
function lostItsParts(mime: ParsedMail): boolean {
  const isEmpty = mime.text === undefined && !mime.html && mime.attachments.length === 0;
  return isEmpty && /^multipart\//i.test(headerOf(mime, "content-type") ?? "");
}
