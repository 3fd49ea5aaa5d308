import { normalizedTextOf } from "../lenient.ts";
import { outwardSentences } from "../sentences.ts";
import { CLAIM_GROUPS } from "./claim-groups.ts";

export interface UnsourcedClaim {
  group: string;
  label: string;
  /** The first sentence that makes the claim. */
  sentence: string;
}

/** What the text says a product does, and the evidence doesn't back: at most one claim of each group. */
export function unsourcedClaims(text: string, evidence: string): UnsourcedClaim[] {
  const sentences = outwardSentences(text).map((sentence) => ({ sentence, words: normalizedTextOf(sentence) }));
  const support = normalizedTextOf(evidence);
  return CLAIM_GROUPS.flatMap((group) => {
    const claiming = sentences.find(({ words }) => group.claim.test(words));
    if (!claiming || (!group.always_review && group.evidence.test(support))) return [];
    return [{ group: group.id, label: group.label, sentence: claiming.sentence }];
  });
}
