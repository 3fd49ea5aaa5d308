// What other features may import, besides `feature.ts`.
export { actingFor } from "./acting.ts";
export { pastCardsOf, queueOf } from "./desk/card-lists.ts";
export { lineKeyOf, sourceOf } from "./desk/card-history.ts";
export { assertPerson } from "./desk/card-rights.ts";
export { type DraftBasis, type FinishedDraft, groundDraft, NO_BASIS } from "./draft-grounder.ts";
export { computeApprovedDraftHash } from "./execution/draft-integrity.ts";
export { shapeTodoOf } from "./execution/card-shapes.ts";
export { shapeWiringOf } from "./execution/wiring.ts";
export { expiringGroups, expiringText } from "./expiry/expiry-reminders.ts";
export { isDraftCard, restageHoldReason } from "./outward/draft-coverage.ts";
export { outwardPartsOf } from "./outward/outward-check.ts";
export {
  OUTWARD_KNOWN_FIELD,
  OUTWARD_RETRIED_FIELD,
  outwardContextOf,
  outwardFields,
} from "./outward/outward-context.ts";
export { outwardRetryOf } from "./outward/outward-retry.ts";
export {
  type CardTools,
  createCardToolExecutor,
  LIVE_CARD_STATES,
  mandateOf,
  type MandateView,
  OUR_FACT_TOOLS,
} from "./run-support.ts";
export { AUTOMATIC_FEEDBACK, firstRefusedDraftOf } from "./revision/earlier-drafts.ts";
export { revisionRulesText } from "./revision/revise-notes.ts";
export { reportSendState, SEND_STATE_EVENT, type SendReport } from "./send-state.ts";
export { APPROVED_FOR_YOU, settleOwnCard, wasApprovedUnseen } from "./settle-own-card.ts";
