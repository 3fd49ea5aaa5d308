/*
 * Recognises messages that need no answer and gives the rule and the reason. `screenChatter` runs
 * an e-mail through the machine-mail screens first and then, like messages of other channels,
 * through the bare-words screen. `screenGroupText` has a wider vocabulary and finally screens out
 * whatever contains no asking word. Both rely on `chatterFlat`, and undefined means that no screen
 * applies.
 */
import { isAutomatedMail, NOREPLY_SIGN, systemMailOf, type MailFace } from "./machine-mail.ts";
import {
  ANY_ALL,
  ASK_KEYWORDS,
  GROUP_CHIT_RE,
  HAS_ACK_WORD,
  HAS_THANKS_WORD,
  termsIn,
  THANKS_ALL,
  UNSUB_BODY,
  UNSUB_SUBJECT,
  UNSUB_SUBJECT_DONE,
} from "./words.ts";

export const CHATTER_RULE_IDS = [
  "thanks",
  "ack",
  "unsubscribe_confirm",
  "auto_reply",
  "notice",
  "marketing",
  "group_noise",
  "group_no_ask",
] as const;

export type ScreenRule = (typeof CHATTER_RULE_IDS)[number];

/** Why a message needs no answer. */
export interface Screened {
  rule: ScreenRule;
  reason: string;
}

export interface ChatterMessage extends Partial<MailFace> {
  channel: string;
  text: string;
  has_attachments?: boolean;
  in_thread?: boolean;
}

const CHATTER_MAX_CHARS = 40;
const UNSUB_BODY_MAX = 400;
const GROUP_MIN_CHARS = 4;
/** No bare "thanks" is this long, whatever asides and blanks it has. */
const CHATTER_READ_MAX = 2000;

const NONE_OFF: ReadonlySet<string> = new Set();
const NOREPLY_NOTICE: Screened = { rule: "notice", reason: "发件人是 noreply 地址" };
const SAYS_MORE = /[?？]|\d{3}|#\s*\d|https?:\/\/|\bwww\.|@[^\s@.]+\.\S/i;

/** A short statement in lower case and without punctuation. Nothing for a question, a number or an address. */
export function chatterFlat(text: string): string | undefined {
  if (text.length > CHATTER_READ_MAX) return undefined;
  const said = text.replace(/〔[^〔〕]{0,40}〕/g, " ");
  // Tested before the punctuation goes, or "ok?" would be flattened to "ok" and pass for consent.
  if (SAYS_MORE.test(said)) return undefined;
  // Each run of other characters becomes one space, because the word patterns allow no more than
  // one between words: "Thanks!! Great..." becomes "thanks great".
  const flat = said
    .toLowerCase()
    .replace(/[^\p{L}\p{N}']+/gu, " ")
    .trim();
  return flat === "" || flat.length > CHATTER_MAX_CHARS ? undefined : flat;
}

/** Bounces pass: they have a handling of their own. */
export function screenMachineMail(mail: MailFace): Screened | undefined {
  // Comes first because the checks below could file the same mail under another rule, and rules
  // are turned off one by one.
  const unsubscribed = unsubscribeConfirmation(mail);
  if (unsubscribed) return { rule: "unsubscribe_confirm", reason: unsubscribed };
  const auto = systemMailOf(mail);
  if (auto?.kind === "bounce") return undefined;
  // One such signal is enough here, whatever others there are, whereas `automaticReplyVerdict`
  // passes over a mail only if it has no other signal.
  if (auto?.signals.some((signal) => signal.startsWith("system-sender"))) return NOREPLY_NOTICE;
  if (auto) return { rule: "auto_reply", reason: `自动回复（${auto.signals.join("、")}）` };
  const sign = isAutomatedMail(mail);
  if (!sign) return undefined;
  if (sign === NOREPLY_SIGN) return NOREPLY_NOTICE;
  if (sign === "Auto-Submitted") return { rule: "auto_reply", reason: "信头标了自动发送" };
  return { rule: "marketing", reason: `群发信头（${sign}）` };
}

/** `off` holds the screens that the brand turned off. */
export function screenChatter(message: ChatterMessage, off = NONE_OFF): Screened | undefined {
  // The attachment may be the real message, so a "thanks" beside a file is never screened.
  if (message.has_attachments) return undefined;
  const { channel, text, from_email = "", subject = "", headers = {} } = message;
  const ofMachine = channel === "email" ? screenMachineMail({ from_email, subject, text, headers }) : undefined;
  const screened = ofMachine ?? bareWords(message);
  return screened && !off.has(screened.rule) ? screened : undefined;
}

/** Unlike `screenChatter`, it goes on to the next screen when one is turned off. */
export function screenGroupText(text: string, off = NONE_OFF): (Screened & { why: string }) | undefined {
  const flat = chatterFlat(text);
  if (flat && GROUP_CHIT_RE.test(flat)) {
    // "ack" is also the rule for group chit without thanks, such as "haha".
    const rule = HAS_THANKS_WORD.test(flat) ? "thanks" : "ack";
    const reason = "「谢谢 / 好的 / 收到」这类";
    if (!off.has(rule)) return { rule, reason, why: reason };
  }
  // A question skips the test above but can still be too short: "ok?" has 3 characters, and fewer
  // than 4 are noise.
  if (!off.has("group_noise") && text.trim().length < GROUP_MIN_CHARS) {
    return { rule: "group_noise", reason: "太短", why: `太短（不到 ${GROUP_MIN_CHARS} 个字）` };
  }
  if (off.has("group_no_ask") || groupAskKeyword(text)) return undefined;
  const reason = "没有要人做事的词，也没提在做的事";
  return { rule: "group_no_ask", reason, why: reason };
}

export function groupAskKeyword(text: string): string | undefined {
  return termsIn(text.toLowerCase(), ASK_KEYWORDS)[0];
}

function unsubscribeConfirmation({ subject, text }: MailFace): string | undefined {
  const body = text.trim();
  // A longer body also rules out the check of the subject.
  if (body.length > UNSUB_BODY_MAX) return undefined;
  if (UNSUB_BODY.test(body)) return "正文是「已退订」确认句式";
  // The subject has to name the topic and its completion: "Unsubscribe request" meets only the
  // first.
  return UNSUB_SUBJECT.test(subject) && UNSUB_SUBJECT_DONE.test(subject) ? "主题是退订确认" : undefined;
}

function bareWords({ text, in_thread }: ChatterMessage): Screened | undefined {
  const flat = chatterFlat(text);
  if (!flat) return undefined;
  // Checked separately because `THANKS_ALL` also accepts fillers alone, such as "great". "ok
  // thanks" fails `THANKS_ALL` because of "ok", and becomes an "ack" when it is outside a thread.
  const thanks = HAS_THANKS_WORD.test(flat);
  if (thanks && THANKS_ALL.test(flat)) return { rule: "thanks", reason: "整句只是道谢，没有别的内容" };
  // Inside a conversation, "ok" may be the consent that somebody is waiting for.
  if (in_thread || !ANY_ALL.test(flat) || !(thanks || HAS_ACK_WORD.test(flat))) return undefined;
  return { rule: "ack", reason: "整句只是「好的 / 收到」这类应声，没有别的内容" };
}
