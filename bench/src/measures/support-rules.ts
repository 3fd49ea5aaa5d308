/*
 * Puts one hostile text through rules for mail, chat, gates and learning, at 20,000 and at 200,000
 * characters, and races the two lengths. Both sides run the same `readAll` over text that
 * `hostileMail` has built before the race, so the difference is how cost grows with length. Ten
 * times the text costs about ten times as much when the cost is linear and about a hundred times
 * when it is quadratic; the limit of 15 lies between.
 */
import { classifyChatTurn } from "@plenvaro/support-core/chat";
import { evaluateAutonomyGates, scanDraftClaims, scanOutboundCommitment } from "@plenvaro/support-core/gates";
import { deidentify, stageQuestionPrompt, stripQuoted } from "@plenvaro/support-core/learning";
import {
  classifyText,
  cleanInboundForDraft,
  detectAmazonChannel,
  evaluateAmazonOutbound,
  evaluateManualReview,
  findOrderReference,
} from "@plenvaro/support-core/mail";
import type { Trap } from "../hostile-text.ts";
import type { Measure } from "../measure.ts";

const SMALL = 20_000;
const LARGE = 200_000;

/** Beginnings that many of the word tables take up, and that never lead to what they look for. */
const TRAPS: Trap[] = [
  ["", "i want "],
  ["", "wir haben "],
  ["", "nous avons "],
  ["order ", "#1-"],
  ["", "a."],
  ["", "1 "],
  ["", "1,"],
  ["", "\n"],
  ["", "ma\u0301\u0316"],
  ["", "我们会"],
  ["", "返金"],
  ["On Monday ", "x"],
  ["", "your account "],
  ["", "review "],
  ["<img ", " src= "],
  ["", "<br> "],
  ["", "x@a."],
  ["", "no "],
];

/** All that a customer's mail and its reply are read by, as one mail after another goes through it. */
function readAll(text: string): void {
  // Comes first because the gates below take its intent and risk terms.
  const { intent, entities } = classifyText({ text });
  evaluateAutonomyGates({
    channel: "email",
    vertical: "digital",
    classification: { source: "none", intent },
    inbound_text: text,
    risk_terms: entities.risk_terms,
    draft: { generated_by: "ai", missing_info: [] },
  });
  classifyChatTurn(text);
  stageQuestionPrompt(text);
  deidentify(stripQuoted(text));
  evaluateManualReview(text);
  cleanInboundForDraft(text, findOrderReference);
  detectAmazonChannel({
    from_email: "x@amazon.com",
    from_name: null,
    reply_to_email: null,
    subject: "",
    body_text: text,
    body_html: text,
    authentication_results: text,
    in_reply_to_message_id: null,
  });
  scanOutboundCommitment(text);
  scanDraftClaims(text, text);
  const draft = { to_address: "x@marketplace.amazon.com", subject: "", is_reply_to_buyer_thread: true };
  evaluateAmazonOutbound("amazon", { ...draft, body_text: text, body_html: text });
}

/** One mail, of which each trap fills a share. */
function hostileMail(length: number): string {
  // With 18 traps, 20,000 characters give each a share of about 1,111. `repeat` drops the
  // fraction, so the seven characters of "i want " come 158 times and fill 1,106. Beginnings and
  // blank lines come on top, which makes the length approximate.
  const share = length / TRAPS.length;
  return TRAPS.map(([beginning, piece]) => `${beginning}${piece.repeat(share / piece.length)}`).join("\n\n");
}

export const measures: Measure[] = [
  {
    name: "support rules, hostile mail of 200 KB / 20 KB",
    limit: 15,
    prepare() {
      const [small, large] = [hostileMail(SMALL), hostileMail(LARGE)];
      return { rounds: 5, floor: () => readAll(small), work: () => readAll(large) };
    },
  },
];
