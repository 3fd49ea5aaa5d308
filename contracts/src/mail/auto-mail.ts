import { anyOf } from "../text/any-of.ts";
import { returnDateOf } from "../text/claims/return-date.ts";
import { cutText } from "../text/cut-text.ts";
import { normalizeMailAddress } from "./addresses.ts";

export interface AutoMailInput {
  subject: string;
  text: string;
  from_email?: string;
  /** By their names in lower case. */
  headers?: Readonly<Record<string, string>>;
  /** Only for reading a return date out of the text. */
  now: string;
  /** More openings of a subject that mark an automatic reply, in lower case. */
  subject_terms?: readonly string[];
}

export interface AutoMail {
  kind: "bounce" | "auto_reply";
  /** Each sign that was found. "system-sender" is an address at which nobody reads. */
  signals: string[];
  return_date?: string;
}

export const NOREPLY = /(?:^|[._+-])(?:no[._-]?reply|do[._-]?not[._-]?reply)(?:[._+-][^@]{0,64})?@/i;

const BOUNCE_SENDER = /^(?:mailer-daemon|postmaster)@/;

// Only at the start of a subject, or as a tag in it: "Re: your automatic reply" is a person's.
const AUTO_SUBJECT = anyOf(
  /^\W{0,3}(?:auto(?:matic|mated)?[ -]?(?:reply|response)|out of (?:the )?office|ooo\b|auto:)/,
  /^\W{0,3}(?:automatische antwort|abwesenheitsnotiz|réponse automatique|respuesta automática|risposta automatica)/,
  /^\W{0,3}(?:resposta automática|automatisch antwoord|autosvar|автоответ)/,
  /(?:^|[[【(（])(?:自动回复|自动答复|自動回覆|自動回復|自動返信|自動応答|자동 ?회신)/,
);

/** Nothing for a mail that a person wrote. A mailing list's mail is none of these. */
export function detectAutoMail(input: AutoMailInput): AutoMail | undefined {
  const { headers = {}, subject_terms = [] } = input;
  const header = (name: string): string => (headers[name] ?? "").trim().toLowerCase();
  const sender = normalizeMailAddress(input.from_email);
  const ofBounce = found({
    "bounce-sender": BOUNCE_SENDER.test(sender),
    "delivery-status": /report-type="?delivery-status/.test(header("content-type")),
    "x-failed-recipients": header("x-failed-recipients") !== "",
  });
  if (ofBounce.length > 0) return { kind: "bounce", signals: ofBounce };

  const subject = input.subject.trim().toLowerCase();
  const signals = found({
    "auto-submitted": header("auto-submitted").startsWith("auto-replied"),
    "x-autoreply": ["x-autoreply", "x-autorespond"].some((name) => !["", "no"].includes(header(name))),
    precedence: header("precedence") === "auto_reply",
    subject: AUTO_SUBJECT.test(subject) || subject_terms.some((term) => subject.startsWith(term)),
    "system-sender": NOREPLY.test(sender),
  });
  if (signals.length === 0) return undefined;
  const return_date = returnDateOf(cutText(input.text, 4000), input.now);
  return { kind: "auto_reply", signals, ...(return_date && { return_date }) };
}

function found(signs: Record<string, boolean>): string[] {
  return Object.keys(signs).filter((name) => signs[name]);
}
