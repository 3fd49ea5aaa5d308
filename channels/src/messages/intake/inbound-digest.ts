import { cutCharacters } from "@plenvaro/contracts/cut-text";
import { singleSpaced } from "@plenvaro/contracts/lenient";
import type { MessageRecord } from "../message.ts";
import type { MessageStore } from "../store/message-store.ts";

export const INBOUND_BODY_CHARS = 4000;
export const INBOUND_PREV_CHARS = 300;
export const MESSAGE_READ_CHARS = 4000;

const REF_PREFIX = "message/";

export interface InboundDigestInput {
  from: string;
  subject?: string;
  /** The store's id. */
  message_id: string;
  matter_id?: string;
  thread_id?: string;
  body: string;
  /** The tool with which the run reads on. */
  readWith: string;
  previous?: { who: string; id: string; text: string };
}

export interface MessagePage {
  id: string;
  from: string;
  subject: string;
  date: string;
  total_chars: number;
  offset: number;
  text: string;
  /** How to read on, while text remains. */
  next?: string;
}

export function messageRef(id: string): string {
  return `${REF_PREFIX}${bareMessageId(id)}`;
}

export function bareMessageId(ref: string): string {
  const text = ref.trim();
  return text.startsWith(REF_PREFIX) ? text.slice(REF_PREFIX.length) : text;
}

/** What a run is told of the mail that starts it. It is outside text: the caller puts it inside the fence. */
export function inboundDigest(input: InboundDigestInput): string {
  const { subject, matter_id, thread_id, readWith, previous } = input;
  const ref = messageRef(input.message_id);
  const body = input.body.trim();
  const total = Array.from(body).length;
  const isCut = total > INBOUND_BODY_CHARS;
  const lines = [`发件人：${singleSpaced(input.from)}`];
  // A line break in a subject could pass for one of the lines below.
  if (subject) lines.push(`主题：${singleSpaced(subject)}`);
  lines.push(`来信：${ref}`);
  if (matter_id) lines.push(`事项：matter/${matter_id}`);
  if (thread_id) lines.push(`会话：thread/${thread_id}`);
  lines.push(isCut ? `正文（前 ${INBOUND_BODY_CHARS} 字）：` : "正文：", cutCharacters(body, INBOUND_BODY_CHARS));
  if (isCut) {
    lines.push(
      `［全文共 ${total} 字，只给了前 ${INBOUND_BODY_CHARS} 字。用 ${readWith}（message_id=${ref}，message_offset=${INBOUND_BODY_CHARS}）读后面的。回复前先读完。］`,
    );
  }
  if (previous) {
    const who = previous.who === "customer" ? "客户" : "我们";
    lines.push(
      `上一封往来（${who}，${messageRef(previous.id)}，前 ${INBOUND_PREV_CHARS} 字）：`,
      cutCharacters(singleSpaced(previous.text), INBOUND_PREV_CHARS),
    );
  }
  return lines.join("\n");
}

/** The stored mail with this Message-ID, and the one before it in its conversation. */
export function locateInbound(
  store: Pick<MessageStore, "thread">,
  thread_id: string,
  messageId: string,
): { record: MessageRecord; previous?: MessageRecord } | undefined {
  const records = store.thread(thread_id);
  const place = records.findIndex(({ message_id }) => message_id === messageId);
  const [record, previous] = [records[place], records[place - 1]];
  return record && { record, ...(previous && { previous }) };
}

/** Offset and limit count whole characters of the cleaned text. */
export function readMessageText(
  store: Pick<MessageStore, "get">,
  ref: string,
  offset = 0,
  limit = MESSAGE_READ_CHARS,
  clean = (text: string): string => text,
): MessagePage | undefined {
  const record = store.get(bareMessageId(ref));
  if (!record) return undefined;
  const characters = Array.from(clean(record.text || record.snippet));
  const total = characters.length;
  const start = Math.max(0, Math.trunc(offset) || 0);
  const end = start + limit;
  return {
    id: messageRef(record.id),
    from: record.from.email,
    subject: record.subject,
    date: record.date,
    total_chars: total,
    offset: start,
    text: characters.slice(start, end).join(""),
    ...(end < total && { next: `还有后面：message_offset=${end} 再调一次（共 ${total} 字）` }),
  };
}
