/*
 * Tries the functions that look for promises, figures, claims and injected instructions in outside
 * text. Adapters supply what a function needs besides the text, and the traps repeat the kinds of
 * phrases and marks these functions deal with, in English and Chinese.
 */
import * as text from "@plenvaro/contracts/text";
import { hostileTextMeasures, type Trap } from "../hostile-text.ts";

const INTERNAL = [{ kind: "note", text: "Haggles a lot, never go above the first offer" }];

const CHECKS: Record<string, (outside: string) => unknown> = {
  // Needs internal notes to compare with, so one note is supplied. No commitment is given as
  // known.
  checkOutwardText: (outside) => text.checkOutwardText(outside, { internal: INTERNAL, commitment_known: [] }),
  commitmentKnown: (outside) => text.commitmentKnown([outside]),
  extractFigures: text.extractFigures,
  // The text is both the claim and its source, so both arguments grow together.
  unsourcedClaims: (outside) => text.unsourcedClaims(outside, outside),
  stripAttachmentClaims: text.stripAttachmentClaims,
  detectPaymentAccountChange: text.detectPaymentAccountChange,
  // A fixed time in place of the clock's, so that runs on different days get the same input.
  returnDateOf: (outside) => text.returnDateOf(outside, "2026-01-01T00:00:00Z"),
  fenceMailFields: (body) => text.fenceMailFields({ body }),
  detectPromptInjection: text.detectPromptInjection,
  legacyAttachedAssets: text.legacyAttachedAssets,
  saysSaveToLibrary: text.saysSaveToLibrary,
  imageMentions: (outside) => text.imageMentions(outside, ["catt_aaaa"]),
  hasCommitment: text.hasCommitment,
  claimsIn: text.claimsIn,
  retractCardClaims: text.retractCardClaims,
};

const TRAPS: Trap[] = [
  ["We will refund 1", " "],
  ["May", "\n"],
  ["We will refund $", "1"],
  ["We can pay ", "1,"],
  ["我们可以退", "五百元，"],
  ["We can pay ", "one and "],
  ["1.", "0"],
  ["", "."],
  ["", "<["],
  ["</", " "],
  ["", "</external_data "],
  ["", "（附图 1 张，已进品牌素材库："],
  ["", "(Attached 1 image(s), saved to the brand library: "],
  ["We can ", "no refund "],
  ["", "已经没出卡"],
  ["", "「“`"],
  ["a", "\u0301\u0316"],
  ["<", "\uff9e\u0301"],
  ["", "```kiv-ui\n"],
];

export const measures = hostileTextMeasures(CHECKS, TRAPS);
