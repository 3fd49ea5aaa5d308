import type { ApprovalState } from "../approval.ts";

/** What a card that waits for nobody's decision can have come to, and the states that count as each. */
export const CARD_OUTCOME_STATES = {
  approved: ["approved", "approved_edited", "auto_approved", "applying", "applied"],
  applied: ["applied"],
  failed: ["apply_failed"],
  rejected: ["rejected"],
  deferred: ["deferred"],
  withdrawn: ["withdrawn"],
  expired: ["expired"],
} as const satisfies Record<string, readonly ApprovalState[]>;

export type CardOutcome = keyof typeof CARD_OUTCOME_STATES;

export function isCardOutcome(value: string): value is CardOutcome {
  return Object.hasOwn(CARD_OUTCOME_STATES, value);
}
