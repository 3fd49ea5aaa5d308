import { defaultLogRedactor, REDACTED, redactUrl, scrubEmailAddresses } from "@plenvaro/contracts";
import { isRecord } from "@quorvane-ai/kiv-util-values";

export const MAIL_HIDDEN = "[邮件内容已隐藏]";
const ADDRESS_HIDDEN = "[邮件地址已隐藏]";
const MAX_DEPTH = 64;
const MAX_PENDING_CHARACTERS = 65_536;

const SECRET_KEY =
  /token|secret|passw|passphrase|credential|authorization|cookie|ticket|(?:api|access|session|private|data|message|company)[_-]?key/i;
/** These describe a secret, and hold none. */
const NOT_SECRET_KEY = /^(?:has|is)_|_(?:id|at|kind|type|state|status)$/i;
const MAIL_BODY_KEY =
  /(?:^|_)(?:body|text|html|snippet|preview|subject|summary|title|excerpt|quote|translation)(?:_|$)/i;
const MAIL_ADDR_KEY =
  /^(?:from|to|cc|bcc|reply_to|sender|recipients?|participants)$|(?:^|_)(?:address(?:es)?|emails?)$/i;

/** The tokens that this server issues, and those in the links that it makes. */
const OWN_TOKEN = /\b(?:sess|key|rt|int|ml|inv)_[\w-]{32}[\w-]*/g;

/** "mail" for an answer that is about mail as a whole. In any other, only the events of mail are hidden. */
export type MailMode = "mail" | "events";

export function redactText(text: string): string {
  return defaultLogRedactor(redactUrl(text)).replace(OWN_TOKEN, REDACTED);
}

export function redactJson(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return REDACTED;
  if (typeof value === "string") return redactText(value);
  return mapMembers(value, (member, key) =>
    SECRET_KEY.test(key) && !NOT_SECRET_KEY.test(key)
      ? hideAll(member, REDACTED, depth + 1)
      : redactJson(member, depth + 1),
  );
}

export function redactMailJson(value: unknown, mode: MailMode, depth = 0): unknown {
  if (depth > MAX_DEPTH) return REDACTED;
  if (typeof value === "string") return mode === "mail" ? scrubEmailAddresses(value) : value;
  const isMailEvent = isRecord(value) && isRecord(value.actor) && value.actor.id === "channel:email";
  return mapMembers(value, (member, key) => {
    const isText = typeof member === "string" && member !== "";
    if (isMailEvent && ["text", "summary", "title"].includes(key)) return isText ? MAIL_HIDDEN : member;
    if (mode === "mail" && isText && MAIL_BODY_KEY.test(key)) return MAIL_HIDDEN;
    if (mode === "mail" && MAIL_ADDR_KEY.test(key)) return hideAll(member, ADDRESS_HIDDEN, depth + 1);
    return redactMailJson(member, mode, depth + 1);
  });
}

/** Whole lines at a time, so that a secret which two chunks share is still found. */
export function redactLines(stream: ReadableStream<Uint8Array>): ReadableStream<Uint8Array> {
  const decoder = new TextDecoder();
  const redacted = (text: string) => Buffer.from(text.split("\n").map(redactText).join("\n"));
  let pending = "";
  return stream.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, output) {
        pending += decoder.decode(chunk, { stream: true });
        const end = pending.lastIndexOf("\n") + 1 || (pending.length > MAX_PENDING_CHARACTERS ? pending.length : 0);
        if (end > 0) output.enqueue(redacted(pending.slice(0, end)));
        pending = pending.slice(end);
      },
      flush(output) {
        pending += decoder.decode();
        if (pending) output.enqueue(redacted(pending));
      },
    }),
  );
}

/** Keeps the shape, and of the strings only the empty ones. */
function hideAll(value: unknown, marker: string, depth: number): unknown {
  if (depth > MAX_DEPTH) return REDACTED;
  if (typeof value === "string") return value && marker;
  return mapMembers(value, (member) => hideAll(member, marker, depth + 1));
}

/** The items of an array have the key "". What has no members stays as it is. */
function mapMembers(value: unknown, change: (member: unknown, key: string) => unknown): unknown {
  if (Array.isArray(value)) return value.map((item) => change(item, ""));
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, change(member, key)]));
}
