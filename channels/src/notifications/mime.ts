export const DOORBELL_MIME_MAX_BYTES = 512 * 1024;
const MAX_DEPTH = 6;

/** By lower-cased name, the values in their order. */
export type HeaderRecord = Record<string, string[]>;

export interface NotificationMail {
  /** In lower case; empty when there is none. */
  from_email: string;
  subject: string;
  text: string;
  html?: string;
  message_id?: string;
  date?: string;
  headers: HeaderRecord;
}

/** Reads only the text of a mail, with bounded work and without waiting. It never throws. */
export function parseRawDoorbellMime(raw: string | Uint8Array, cap = DOORBELL_MIME_MAX_BYTES): NotificationMail {
  const source = typeof raw === "string" ? raw.slice(0, cap) : new TextDecoder().decode(raw.subarray(0, cap));
  const texts: string[] = [];
  const htmls: string[] = [];
  const headers = walkMimeEntity(source, texts, htmls);
  const first = (name: string): string => headers[name]?.[0] ?? "";
  const [html, message_id, date] = [htmls.join("\n").trim(), first("message-id"), first("date")];
  return {
    from_email: extractEmailFromHeader(first("from")),
    subject: decodeRfc2047Words(first("subject")).trim(),
    text: texts.join("\n").trim(),
    ...(html && { html }),
    ...(message_id && { message_id }),
    ...(date && { date }),
    headers,
  };
}

/** Adds the entity's text and HTML parts to the lists, and gives its headers. */
export function walkMimeEntity(raw: string, texts: string[], htmls: string[], depth = 0): HeaderRecord {
  const { head, body } = splitEntity(raw);
  const headers = parseHeadersBlock(head);
  const contentType = headers["content-type"]?.[0] ?? "text/plain; charset=utf-8";
  const mediaType = contentType.split(";", 1).join("").trim().toLowerCase();
  const boundary = parameterOf(contentType, "boundary");

  if (mediaType.startsWith("multipart/") && depth < MAX_DEPTH && boundary) {
    for (const delimited of body.split(`--${boundary}`).slice(1)) {
      if (delimited.startsWith("--")) break;
      const part = delimited.replace(/^\r?\n/, "").replace(/\r?\n$/, "");
      if (part) walkMimeEntity(part, texts, htmls, depth + 1);
    }
  } else if (mediaType === "text/plain" || mediaType === "text/html") {
    const text = decodeBodyContent(
      body,
      headers["content-transfer-encoding"]?.[0],
      parameterOf(contentType, "charset"),
    );
    (mediaType === "text/plain" ? texts : htmls).push(text);
  }
  return headers;
}

/** An entity that begins with its blank line has no headers. */
export function splitEntity(raw: string): { head: string; body: string } {
  const blank = /(?:^|\r?\n)\r?\n/.exec(raw);
  return blank
    ? { head: raw.slice(0, blank.index), body: raw.slice(blank.index + blank[0].length) }
    : { head: raw, body: "" };
}

export function parseHeadersBlock(block: string): HeaderRecord {
  // Without a prototype, since a sender may name a header "constructor".
  const headers = Object.create(null) as HeaderRecord;
  for (const folded of block.split(/\r?\n(?![ \t])/)) {
    const line = folded
      .split("\n")
      .map((piece) => piece.trim())
      .join(" ");
    const colon = line.indexOf(":");
    if (colon > 0) (headers[line.slice(0, colon).trim().toLowerCase()] ??= []).push(line.slice(colon + 1).trim());
  }
  return headers;
}

export function decodeBodyContent(body: string, encoding = "", charset = ""): string {
  const name = encoding.trim().toLowerCase();
  if (name !== "base64" && name !== "quoted-printable") return body;
  const bytes = name === "base64" ? decodeBase64Bytes(body) : decodeQuotedPrintableBytes(body);
  return (decoderOf(charset) ?? new TextDecoder()).decode(bytes);
}

export function decodeQuotedPrintableBytes(text: string): Uint8Array {
  const bytes = Buffer.from(text.replace(/=\r?\n/g, "")).toString("latin1");
  const unescaped = bytes.replace(/=([\da-f]{2})/gi, (_escape, hex: string) =>
    String.fromCharCode(Number.parseInt(hex, 16)),
  );
  return Buffer.from(unescaped, "latin1");
}

export function decodeBase64Bytes(text: string): Uint8Array {
  return Buffer.from(text.replace(/\s+/g, ""), "base64");
}

/** A word that can't be decoded stays as written. */
export function decodeRfc2047Words(header: string): string {
  return header
    .replace(/\?=\s+=\?/g, "?==?")
    .replace(/=\?([^?\s]+)\?([bq])\?([^?]*)\?=/gi, (word, charset: string, letter: string, payload: string) => {
      const isBase64 = letter.toLowerCase() === "b";
      if (isBase64 && /[^\w+/=\s]/.test(payload)) return word;
      const bytes = isBase64 ? decodeBase64Bytes(payload) : decodeQuotedPrintableBytes(payload.replaceAll("_", " "));
      return decoderOf(charset)?.decode(bytes) ?? word;
    });
}

/** The last address in angle brackets counts: a display name may hold one too, to pass for another sender. */
export function extractEmailFromHeader(value: string): string {
  const text = decodeRfc2047Words(value);
  const bracketed = [...text.matchAll(/<([^\s<>]+)>/g)].findLast(([, inside]) => inside?.includes("@"))?.[1];
  const address = bracketed ?? /(?<![\w.%+-])[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}/i.exec(text)?.[0];
  return address?.toLowerCase() ?? "";
}

function parameterOf(contentType: string, name: "boundary" | "charset"): string {
  const match = new RegExp(String.raw`;\s*${name}\s*=\s*(?:"([^"]*)"|([^\s;]+))`, "i").exec(contentType);
  return match?.[1] ?? match?.[2] ?? "";
}

function decoderOf(charset: string): InstanceType<typeof TextDecoder> | undefined {
  try {
    // A language may follow, as in "utf-8*en".
    return new TextDecoder(charset.split("*", 1).join("") || "utf-8");
  } catch {
    // No such charset.
    return undefined;
  }
}
