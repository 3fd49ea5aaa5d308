import { normalizeMailAddress } from "@plenvaro/contracts/mail";

/** Begins the id that stands in for the Message-ID of a mail that has none. It is ours alone and never goes into a header. */
export const CONTENT_ID_PREFIX = "sha256:";

const REPLY_WORDS = "re|aw|sv|antw|rif|回复|回覆|答复|答覆";
const FORWARD_WORDS = "fwd?|wg|tr|转发|轉發|轉寄";
const PREFIX_END = String.raw`(?: ?[[(]\d{1,3}[\])])? ?[:：] ?`;
const REPLY_PREFIX = new RegExp(`^(?:${REPLY_WORDS})${PREFIX_END}`, "i");
const ALL_PREFIXES = new RegExp(`^(?:(?:${REPLY_WORDS}|${FORWARD_WORDS})${PREFIX_END})+`, "i");

export interface ReplyHeaders {
  subject: string;
  in_reply_to?: string;
  references?: string;
}

const oneLine = (text: string): string => text.replace(/\s+/g, " ").trim();

/** In angle brackets; nothing for a text that could not stand in a header. */
export function normalizeMessageId(id: string | undefined): string | undefined {
  if (id === undefined || id.startsWith(CONTENT_ID_PREFIX)) return undefined;
  const inside = (/<([^<>]*)>/.exec(id)?.[1] ?? id).trim();
  return /^[^\s<>\p{Cc}]{1,900}$/u.test(inside) ? `<${inside}>` : undefined;
}

/** The form in which a reply's subject equals the one that it answers. */
export function normalizeSubject(subject: string): string {
  return oneLine(subject).replace(ALL_PREFIXES, "").toLowerCase();
}

export function isReplySubject(subject: string): boolean {
  return REPLY_PREFIX.test(oneLine(subject));
}

export function replySubject(subject: string): string {
  return isReplySubject(subject) ? oneLine(subject) : oneLine(`Re: ${subject}`);
}

export function buildReplyHeaders(input: {
  subject: string;
  reply_to_message_id?: string | undefined;
  references?: readonly string[] | undefined;
}): ReplyHeaders {
  const answered = normalizeMessageId(input.reply_to_message_id);
  const chain = new Set([...(input.references ?? []), answered].flatMap((id) => normalizeMessageId(id) ?? []));
  return {
    subject: replySubject(input.subject),
    ...(answered && { in_reply_to: answered }),
    ...(chain.size > 0 && { references: [...chain].join(" ") }),
  };
}

/** No name and no address can add a header line through this. */
export function formatFromHeader(name: string | undefined, address: string): string {
  const bare = normalizeMailAddress(address).replace(/[\r\n\u2028\u2029]/g, "");
  const display = oneLine(name ?? "");
  return display ? `"${display.replace(/[\\"]/g, "\\$&")}" <${bare}>` : bare;
}

export function displayNameOfFrom(header: string): string | undefined {
  const address = /<[^<>]*>$/.exec(header.trimEnd());
  if (!address) return undefined;
  const name = header.slice(0, address.index).trim();
  const quoted = name.length >= 2 && name.startsWith('"') && name.endsWith('"');
  return (quoted ? name.slice(1, -1).replace(/\\(.)/gs, "$1") : name) || undefined;
}
