import * as text from "@plenvaro/contracts/text";
import type { Measure } from "../measure.ts";

const INTERNAL = [{ kind: "note", text: "Haggles a lot, never go above the first offer" }];

const CHECKS: Record<string, (outside: string) => unknown> = {
  checkOutwardText: (outside) => text.checkOutwardText(outside, { internal: INTERNAL, commitment_known: [] }),
  commitmentKnown: (outside) => text.commitmentKnown([outside]),
  extractFigures: text.extractFigures,
  unsourcedClaims: (outside) => text.unsourcedClaims(outside, outside),
  stripAttachmentClaims: text.stripAttachmentClaims,
  detectPaymentAccountChange: text.detectPaymentAccountChange,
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

/** Each is a beginning that a pattern takes up, and a piece that is repeated after it and never lets it finish. */
const TRAPS: [beginning: string, repeated: string][] = [
  ["We will refund 1", " "],
  ["May", "\n"],
  ["We will refund $", "1"],
  ["We can pay ", "1,"],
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

/** One text for each trap, together about `length` long. */
function hostileTexts(length: number): string[] {
  return TRAPS.map(([beginning, piece]) => `${beginning}${piece.repeat(length / TRAPS.length / piece.length)}x`);
}

export const measures: Measure[] = Object.entries(CHECKS).map(([name, check]) => ({
  name: `${name}, 1 MB / 100 KB of hostile text`,
  limit: 20,
  prepare() {
    const small = hostileTexts(100_000);
    const large = hostileTexts(1_000_000);
    return { floor: () => small.map((one) => check(one)), work: () => large.map((one) => check(one)) };
  },
}));
