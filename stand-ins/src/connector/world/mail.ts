import { normalizeMessageId } from "@plenvaro/channels/email";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { z } from "zod";
import { StandInError } from "../../stand-in-error.ts";
import type { ActionContext } from "./action.ts";
import { type StandInMessage, type StandInState, type StandInThread, threadOf } from "./state.ts";

/** The shop's own mailbox. */
export const SUPPORT_ADDRESS = "support@shop.example";
const MAIL_HOST = "mail.localhost";

/** A mail to the shop, as whoever posts it tells of it. */
export interface InboundMail {
  from: string;
  body: string;
  message_id?: string;
  to?: string[];
  subject?: string;
  /** When it came. Now, when absent. */
  at?: string;
  /** The thread that it goes on with. */
  thread_id?: string;
}

/**
 * Demands `from` and `body` alone, and `body` may be empty. An optional field of the wrong type is
 * dropped, not refused, so it later gets the same default as an absent one.
 */
export function asEmail(raw: unknown): InboundMail {
  if (!isRecord(raw)) throw new StandInError("invalid_input", "入站原始载荷必须是对象");
  const { from, body, message_id, to, subject, at, thread_id } = raw;
  if (typeof from !== "string" || from === "") throw new StandInError("invalid_input", "入站邮件缺 from");
  if (typeof body !== "string") throw new StandInError("invalid_input", "入站邮件缺 body");
  return {
    from,
    body,
    ...(typeof message_id === "string" && { message_id }),
    ...(Array.isArray(to) && { to: to.filter((address) => typeof address === "string") }),
    ...(typeof subject === "string" && { subject }),
    ...(typeof at === "string" && { at }),
    ...(typeof thread_id === "string" && { thread_id }),
  };
}

export interface StoredMail {
  messageId: string;
  threadId: string;
}

export function recordInbound(ctx: ActionContext, mail: InboundMail): StoredMail {
  const { from, body, to = [SUPPORT_ADDRESS], at = ctx.now } = mail;
  // Every check comes before anything is stored, so a refused mail leaves no thread or message
  // behind. The parsed time is saved in UTC: 10:00+02:00 becomes 08:00Z.
  const at_ms = Date.parse(at);
  if (Number.isNaN(at_ms)) throw new StandInError("invalid_input", `入站邮件的 at 不是时间：${at}`);
  // The normalized address serves this check; the message keeps `from` as it was given.
  if (!z.email().safeParse(normalizeMailAddress(from)).success) {
    throw new StandInError("invalid_input", `入站邮件的 from 不是邮箱地址：${from}`);
  }
  // A thread id that isn't in the state throws `not_found` here; it doesn't open a new thread.
  const known = mail.thread_id === undefined ? undefined : threadOf(ctx.state, mail.thread_id);
  // A mail without a subject in the thread "Size" becomes "Re: Size". An empty subject counts as
  // given and stays empty.
  const subject = mail.subject ?? (known ? `Re: ${known.subject}` : "(no subject)");
  const message_id = normalizeMessageId(mail.message_id);
  // `openThread` changes the state, so it runs only when no thread was named. Going on with a
  // known thread leaves its participants as they are.
  return store(ctx, known ?? openThread(ctx, subject, [from]), {
    direction: "inbound",
    from,
    to,
    subject,
    body,
    at: new Date(at_ms).toISOString(),
    ...(message_id !== undefined && { message_id }),
  });
}

export function recordOutbound(
  ctx: ActionContext,
  thread: StandInThread,
  to: string[],
  subject: string,
  body: string,
  fromEmail = SUPPORT_ADDRESS,
): StoredMail {
  return store(ctx, thread, { direction: "outbound", from: fromEmail, to, subject, body, at: ctx.now });
}

/**
 * Returns the very object that it put into the state, so the ids that `store` pushes onto it later
 * show up there too.
 */
export function openThread({ state, nextId }: ActionContext, subject: string, correspondents: string[]): StandInThread {
  const participants = correspondents.map(normalizeMailAddress);
  const thread = { id: nextId("thr"), subject, participants, message_ids: [] };
  state.threads.push(thread);
  return thread;
}

function store(
  { state, nextId }: ActionContext,
  thread: StandInThread,
  mail: Omit<StandInMessage, "id" | "thread_id">,
): StoredMail {
  const id = nextId("msg");
  // `thread` has to be the object held in the state, not a copy, or the message would be missing
  // from its thread's `message_ids`.
  state.messages.push({ id, thread_id: thread.id, ...mail });
  thread.message_ids.push(id);
  return { messageId: id, threadId: thread.id };
}

export function messageOf({ messages }: StandInState, id: string): StandInMessage {
  const message = messages.find((each) => each.id === id);
  if (!message) throw new StandInError("not_found", `邮件不存在：${id}`, { message_id: id });
  return message;
}

export function labelsOf({ label_ids, direction }: StandInMessage): string[] {
  // Stored labels win, even an empty list. The spread makes a copy, so a caller can change the
  // result without changing the message.
  return [...(label_ids ?? (direction === "inbound" ? ["INBOX", "UNREAD"] : ["SENT"]))];
}

export function messageIdHeader({ message_id, id }: StandInMessage): string {
  return message_id ?? `<${id}@${MAIL_HOST}>`;
}

/** The message as mail programs exchange it, in base64url. */
export function rawOf(message: StandInMessage): string {
  const headers = [
    ["Message-ID", messageIdHeader(message)],
    ["From", message.from],
    ["To", message.to.join(", ")],
    ["Subject", message.subject],
    ["Date", new Date(message.at).toUTCString()],
    ["Content-Type", "text/plain; charset=utf-8"],
  ];
  // A line break in a value would begin a header of the sender's choice.
  const lines = headers.map(([name, value = ""]) => `${name}: ${value.replace(/[\r\n]+/g, " ")}`);
  // The empty entry yields the blank line that parts headers from body.
  return Buffer.from([...lines, "", message.body].join("\r\n")).toString("base64url");
}
