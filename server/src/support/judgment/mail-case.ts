import {
  classifyText,
  evaluateManualReview,
  lexiconVerdict,
  type MessageClassification,
  stripQuotedEmailParts,
} from "@plenvaro/support-core/mail";
import type { Vertical } from "@plenvaro/support-core/packs";

/** What the fixed rules read in a customer's mail. */
export interface MailCase {
  vertical: Vertical;
  /** The subjects and all that is new, also in the signature and below a quote. */
  text: string;
  classification: MessageClassification;
  /** "none" where no term of the lexicon occurred: the text itself is then searched for what only a person decides. */
  source: "lexicon" | "none";
  /** The rules that want a person, whatever an answer says. */
  manual_review: string[];
}

/** Of all the mails that wait for one answer. */
export function readMailCase(mails: readonly { subject: string; text: string }[], vertical: Vertical): MailCase {
  const lines = mails.flatMap(({ subject, text: body }) => {
    const { text: said, signature_tail, below_quote } = stripQuotedEmailParts(body);
    return [subject, said || body, ...signature_tail, ...below_quote];
  });
  const text = lines.join("\n").trim();
  return {
    vertical,
    text,
    classification: classifyText({ text }, { vertical }),
    source: lexiconVerdict(text, vertical).terms.length > 0 ? "lexicon" : "none",
    manual_review: evaluateManualReview(text).rules,
  };
}
