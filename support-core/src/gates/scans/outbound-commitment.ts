import { normalizedTextOf } from "@plenvaro/contracts/text";
import { foldText } from "../../text/folded-text.ts";
import type { L3Tables } from "../denylist/denylist-pack.ts";
import { outboundHits, type PatternHit } from "../denylist/pattern-hits.ts";
import { l3TablesOf } from "../denylist/tables.ts";
import { POLICY_COMMITMENT_RE } from "../words/policy-commitment.ts";
import { clauseWindow, isNegatedClause } from "./negation.ts";

const SENTENCE = /[^.!?。！？\n]*[.!?。！？\n]+|[^.!?。！？\n]+$/g;

export interface CommitmentScan {
  hits: PatternHit[];
  /** Named, but denied: "we can't refund this". */
  negated_hits: PatternHit[];
  /** The house concedes something, and no source says that it does. */
  unsourced_concession: boolean;
  concession_sentence?: { index: number; length: number };
}

/** What an outgoing text promises. Replies, social posts and ad copy are all read by it. */
export function scanOutboundCommitment(proposed_reply_text: string, tables: L3Tables = l3TablesOf()): CommitmentScan {
  const concession_sentence = findUnsourcedConcession(proposed_reply_text, tables);
  return {
    ...outboundHits(tables, proposed_reply_text),
    unsourced_concession: concession_sentence !== undefined,
    ...(concession_sentence && { concession_sentence }),
  };
}

/** The first sentence in which the house commits itself to something that its policies would have to cover. */
export function findUnsourcedConcession(text: string, tables: L3Tables): { index: number; length: number } | undefined {
  const sentence = splitSentences(text).find((one) => concedes(one.text, tables));
  return sentence && { index: sentence.index, length: sentence.text.trim().length };
}

/** Each with its end marks. Joined, they are the text again. */
export function splitSentences(text: string): { index: number; text: string }[] {
  return (text.match(SENTENCE) ?? []).map((sentence, index) => ({ index, text: sentence }));
}

function concedes(sentence: string, { firstPersonCommitment, langs }: L3Tables): boolean {
  const variants = [...new Set([sentence, normalizedTextOf(sentence), foldText(sentence)])];
  if (!variants.some((variant) => POLICY_COMMITMENT_RE.test(variant))) return false;
  return variants.some((variant) =>
    [...variant.matchAll(new RegExp(firstPersonCommitment, "giu"))].some(
      ({ 0: match, index }) => match !== "" && !isNegatedClause(clauseWindow(variant, index, match), langs),
    ),
  );
}
