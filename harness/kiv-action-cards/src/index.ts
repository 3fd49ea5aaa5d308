export { ActionCards, ActionCards as default } from "./action-cards.ts";
export type { ActionCardKind, ActionOutcome, CardDecision, CardProposal, CardView, VerbPolicy } from "./card.ts";
