import {
  classifyText,
  evaluateManualReview,
  lexiconVerdict,
  type MessageClassification,
  stripQuotedEmailParts,
} from "@plenvaro/support-core/mail";
import { anyOf } from "@plenvaro/contracts/text";
import type { Vertical } from "@plenvaro/support-core/packs";

/** What the fixed rules read in a customer's mail. */
export interface MailCase {
  vertical: Vertical;
  /** The subjects and all that is new, also in the signature, below a quote and in what was forwarded. */
  text: string;
  classification: MessageClassification;
  /** "none" where no term of the lexicon occurred: the text itself is then searched for what only a person decides. */
  source: "lexicon" | "none";
  /** The rules that want a person, whatever an answer says. */
  manual_review: string[];
}

const FORWARDING_SUBJECT = /^\s*(?:fwd?|wg|tr|rv|enc|转发|轉寄|転送)\s?[:：]/i;
const FORWARDED = anyOf(
  /\b(?:forwarded message|weitergeleitete nachricht|message transf[ée]r[ée]|mensaje reenviado|messaggio inoltrato|mensagem encaminhada)\b/,
  /转发的?(?:邮件|郵件)|転送(?:された)?メッセージ/,
);

/** Of all the mails that wait for one answer. */
export function readMailCase(mails: readonly { subject: string; text: string }[], vertical: Vertical): MailCase {
  const text = mails.flatMap(newWordsIn).join("\n").trim();
  return {
    vertical,
    text,
    classification: classifyText({ text }, { vertical }),
    source: lexiconVerdict(text, vertical).terms.length > 0 ? "lexicon" : "none",
    manual_review: evaluateManualReview(text).rules,
  };
}

/** Who forwards a mail means what it says. Any other quote is an earlier mail that has been dealt with. */
function newWordsIn({ subject, text: body }: { subject: string; text: string }): string[] {
  if (FORWARDING_SUBJECT.test(subject) || FORWARDED.test(body)) return [subject, body];
  const { text: said, signature_tail, also_said } = stripQuotedEmailParts(body);
  return [subject, said || body, ...signature_tail, ...also_said];
}
