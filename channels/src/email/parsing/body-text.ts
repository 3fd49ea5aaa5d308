import { cutText } from "@plenvaro/contracts/cut-text";
import { opensQuotedMail } from "@plenvaro/contracts/mail";
import { htmlToText } from "@plenvaro/web-pages";
import { cutMailHtml, MAIL_TEXT_MAX_CHARS } from "../../messages/index.ts";

const NAMED_ENTITIES = new Map(
  Object.entries({
    amp: "&",
    lt: "<",
    gt: ">",
    quot: '"',
    apos: "'",
    nbsp: " ",
    ensp: " ",
    emsp: " ",
    thinsp: " ",
    zwnj: "",
    shy: "",
    ndash: "–",
    mdash: "—",
    hellip: "…",
    lsquo: "‘",
    rsquo: "’",
    ldquo: "“",
    rdquo: "”",
    laquo: "«",
    raquo: "»",
    bull: "•",
    middot: "·",
    times: "×",
    deg: "°",
    copy: "©",
    reg: "®",
    trade: "™",
    euro: "€",
    pound: "£",
    yen: "¥",
    cent: "¢",
  }),
);

/** Line feeds alone, no blanks at the end of a line, at most one empty line in a row. */
export function normalizeText(text: string): string {
  return text
    .replace(/[\0\u200b\ufeff]/g, "")
    .replaceAll("\u00a0", " ")
    .split(/\r\n?|\n/)
    .map((line) => line.trimEnd())
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

/** A reference that names no character stays as written. */
export function decodeEntities(text: string): string {
  return text.replace(/&([a-z]+|#\d+|#x[\da-f]+);/gi, (written, inside: string) => {
    const key = inside.toLowerCase();
    if (!key.startsWith("#")) return NAMED_ENTITIES.get(key) ?? written;
    const codePoint = key.startsWith("#x") ? Number.parseInt(key.slice(2), 16) : Number(key.slice(1));
    return codePoint >= 1 && codePoint <= 0x10ffff ? String.fromCodePoint(codePoint) : written;
  });
}

/** What the writer wrote, without the earlier mails that their client quoted below it. */
export function stripQuotedTail(text: string): string {
  const lines = normalizeText(text).split("\n");
  const quoteAt = lines.findIndex((line, at) => /^\s*>/.test(line) || opensQuotedMail(lines, at));
  return (quoteAt < 0 ? lines : lines.slice(0, quoteAt)).join("\n").trimEnd();
}

export interface MailBodies {
  text?: string | undefined;
  html?: string | false | undefined;
}

/** The whole text of a mail, quotes included: its plain part, else its HTML as text. */
export function plainTextOf({ text = "", html }: MailBodies): string {
  const start = cutText(text, MAIL_TEXT_MAX_CHARS);
  // Senders that make the plain part out of their HTML often leave its character references in.
  const plain = normalizeText(html ? decodeEntities(start) : start);
  return plain || !html ? plain : normalizeText(htmlToText(cutMailHtml(html)));
}

/** What is new in a mail. One that opens with a quote is answered between the quoted lines, and is kept whole. */
export function pickBodyText(parsed: MailBodies): string {
  const text = plainTextOf(parsed);
  return stripQuotedTail(text) || text;
}
