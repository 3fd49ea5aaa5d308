import { foldText } from "../../text/folded-text.ts";
import { INTERNAL_WORDS_RE } from "../words/internal-words.ts";
import { COMPLETED_ACTION_RE, TRACKING_TOKEN_RE, TRACKING_VOCAB_RE } from "../words/reply-claims.ts";

export interface ClaimHit {
  code: "completed_action_claim" | "invented_tracking_number";
  /** How long the offending text is. Its words are in no log. */
  chars: number;
}

/**
 * What a draft claims without knowing it: that something was done to an order, or a tracking number that stands nowhere
 * in `known_text`. For a matched order the former may be true.
 */
export function scanDraftClaims(
  reply_text: string,
  known_text = "",
  opts: { order_matched?: boolean } = {},
): ClaimHit[] {
  const reply = foldText(reply_text);
  const claim = opts.order_matched
    ? undefined
    : (COMPLETED_ACTION_RE.exec(reply_text) ?? COMPLETED_ACTION_RE.exec(reply));
  const number = TRACKING_VOCAB_RE.test(reply) ? inventedNumber(reply, known_text) : undefined;
  return [
    ...(claim ? [{ code: "completed_action_claim", chars: claim[0].length } as const] : []),
    ...(number ? [{ code: "invented_tracking_number", chars: number.length } as const] : []),
  ];
}

/** Whether a reply speaks of what no customer is to hear of: the knowledge base, its sources, the model that writes. */
export function hasInternalWords(reply_text: string): boolean {
  return INTERNAL_WORDS_RE.test(foldText(reply_text));
}

/** Blanks and hyphens don't count: carriers group their numbers, and customers copy them either way. */
function inventedNumber(reply: string, known_text: string): string | undefined {
  const known = foldText(known_text).replace(/[\s-]+/g, "");
  return [...reply.matchAll(TRACKING_TOKEN_RE)].map(([token]) => token).find((token) => !known.includes(token));
}
