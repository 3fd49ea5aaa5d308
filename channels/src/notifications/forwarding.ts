/*
 * Finds the numeric code in a mail provider's request to confirm automatic forwarding. The sender
 * must belong to a listed provider and have a DKIM pass before the text is searched. The subject
 * and stripped body must then mention forwarding, and the code patterns are tried from the most to
 * the least specific. A mail that fails any step gives undefined.
 */
import type { DoorbellMailProvider } from "@plenvaro/contracts/social";
import { dkimPassFor, domainOf, type MailHeaders, under } from "./authentication.ts";

export interface ReceivedMail {
  from_email: string;
  subject: string;
  text: string;
  html?: string | undefined;
  message_id?: string | undefined;
  date?: string | undefined;
  headers: MailHeaders;
}

export interface ForwardingConfirmation {
  provider: DoorbellMailProvider;
  code: string;
}

/** The providers' own senders. The domains of their users' addresses are left out where they differ from these. */
const FORWARDING_CONFIRMATION_DOMAINS: readonly { provider: DoorbellMailProvider; domains: readonly string[] }[] = [
  { provider: "gmail", domains: ["google.com"] },
  { provider: "outlook", domains: ["microsoft.com"] },
  { provider: "qq", domains: ["qq.com", "tencent.com"] },
  { provider: "163", domains: ["163.com", "netease.com"] },
];

const FORWARDING_CONFIRM_HINT = /forward|转发|轉寄/i;
const EXPLICIT_CODE =
  /(?:(?:confirmation|verification|security) code(?: is)?|确认码|验证码|確認碼|驗證碼)[\s:：是为]{0,20}(\d+)/i;
const HASH_CODE = /#(\d+)/;
const BARE_CODE = /(?<![\w@.-])(\d{6,9})(?![\w@-])/;

/** The code with which a mail provider asks to confirm automatic forwarding. */
export function extractForwardingConfirmation(mail: ReceivedMail): ForwardingConfirmation | undefined {
  const { subject, text, html = "" } = mail;
  const domain = domainOf(mail.from_email);
  const sender = FORWARDING_CONFIRMATION_DOMAINS.find(({ domains }) => domains.some((base) => under(domain, base)));
  if (!sender || !dkimPassFor(mail.headers, domain)) return undefined;

  const body = stripHtmlAndUrls(`${text}\n${html}`);
  const whole = `${subject}\n${body}`;
  if (!FORWARDING_CONFIRM_HINT.test(whole)) return undefined;
  const hit =
    EXPLICIT_CODE.exec(whole) ??
    HASH_CODE.exec(subject) ??
    HASH_CODE.exec(body) ??
    BARE_CODE.exec(subject) ??
    BARE_CODE.exec(body);
  const code = hit?.[1] ?? "";
  return /^\d{6,9}$/.test(code) ? { provider: sender.provider, code } : undefined;
}

/** Style sheets and character references go too: "#333333" is a colour. */
function stripHtmlAndUrls(text: string): string {
  return text
    .replace(/<(style|script)\b[\s\S]*?(?:<\/\1>|$)/gi, " ")
    .replace(/<[^<>]*>|&#?\w{1,10};/g, " ")
    .replace(/https?:\/\/\S+/gi, " ");
}
