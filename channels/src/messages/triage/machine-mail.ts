/*
 * Tells mail that programs send from mail that people write, and reads the details of a bounce.
 * `isAutomatedMail` goes by headers and then by the sender's address, while `systemMailOf` asks
 * the shared detector. The signs returned are more than display text: the fallback verdict and the
 * screens branch on their exact wording, so both have to change along with them.
 */
import { cutText } from "@plenvaro/contracts/cut-text";
import { detectAutoMail, NOREPLY, type AutoMail } from "@plenvaro/contracts/mail";
import { isNoticeKind } from "../kinds.ts";
import type { MessageRecord } from "../message.ts";
import type { TriageInput } from "./input.ts";
import { BOUNCE_SUBJECTS, HARD_TERMS, SUPPORT_AUTO_SUBJECT_TERMS } from "./words.ts";

export type MailFace = Pick<TriageInput, "from_email" | "subject" | "text" | "headers">;

export interface Bounce {
  hard: boolean;
  recipient?: string;
  /** Such as "5.1.1". */
  status?: string;
}

export const NOREPLY_SIGN = "noreply 发件人";

const BOUNCE_BODY_LIMIT = 4000;
const ADDRESS = String.raw`([^\s<>,;:@]{1,64}@[^\s<>,;:@]{1,255})`;
const ANY_ADDRESS = new RegExp(ADDRESS);
const FINAL_RECIPIENT = new RegExp(String.raw`final-recipient:\s*rfc822\s*;\s*<?${ADDRESS}`);
const QUOTED_RECIPIENT = new RegExp(String.raw`<${ADDRESS}>\s*:`);
// Not inside a longer dotted number: the IP address 10.5.12.3 holds no status code.
const STATUS = /(?<!\d\.)\b[245]\.\d{1,3}\.\d{1,3}\b(?!\.\d)/;

/** The first sign that a program sent the mail, in words for people. */
export function isAutomatedMail({
  from_email,
  headers,
}: Pick<TriageInput, "from_email" | "headers">): string | undefined {
  const header = (name: string): string => (headers[name] ?? "").trim().toLowerCase();
  if (header("list-unsubscribe")) return "List-Unsubscribe";
  if (header("list-id")) return "List-Id";
  // An explicit "no" counts like a missing header; any other value marks a program.
  if (!["", "no"].includes(header("auto-submitted"))) return "Auto-Submitted";
  if (["bulk", "list", "junk"].includes(header("precedence"))) return `Precedence: ${header("precedence")}`;
  return NOREPLY.test(from_email) ? NOREPLY_SIGN : undefined;
}

/** By headers, sender and subject alone: a person's mail may quote an automatic one. */
export function systemMailOf({ from_email, subject, headers }: Omit<MailFace, "text">): AutoMail | undefined {
  // A fixed instant keeps the clock out of the result.
  const now = "1970-01-01T00:00:00.000Z";
  return detectAutoMail({ subject, text: "", from_email, headers, now, subject_terms: SUPPORT_AUTO_SUBJECT_TERMS });
}

export function isMachineMail({ from, headers, triage }: MessageRecord): boolean {
  return isAutomatedMail({ from_email: from.email, headers }) !== undefined || isNoticeKind(triage?.kind);
}

export function bounceOf(mail: MailFace): Bounce | undefined {
  // In lower case like the texts that the recipient is read from, so that a recipient equal to the
  // sender is noticed and left out.
  const sender = mail.from_email.trim().toLowerCase();
  const subject = mail.subject.toLowerCase();
  const isBounce =
    /^(?:mailer-daemon|postmaster)@/.test(sender) ||
    /report-type="?delivery-status/i.test(mail.headers["content-type"] ?? "") ||
    BOUNCE_SUBJECTS.some((words) => subject.includes(words));
  if (!isBounce) return undefined;
  // The patterns and terms below are in lower case and would miss the body as it came.
  const body = cutText(mail.text, BOUNCE_BODY_LIMIT).toLowerCase();
  const failed = mail.headers["x-failed-recipients"]?.toLowerCase() ?? "";
  const recipient = (ANY_ADDRESS.exec(failed) ?? FINAL_RECIPIENT.exec(body) ?? QUOTED_RECIPIENT.exec(body))?.[1];
  // A status code outranks the wording: "4.2.2" makes the bounce soft even if the body says "user
  // unknown". Hard terms and a bare 550 count only when no code is found.
  const status = STATUS.exec(body)?.[0];
  return {
    hard: status ? status.startsWith("5") : HARD_TERMS.some((term) => body.includes(term)) || /\b550\b/.test(body),
    ...(recipient && recipient !== sender && { recipient }),
    ...(status && { status }),
  };
}
