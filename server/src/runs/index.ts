// What other features may import, besides `feature.ts`.
export { cardAskedFor } from "./direct-ask/reading/card-asks.ts";
export { previousAgentTurn } from "./direct-ask/reading/turns.ts";
export { isStoppedLine } from "./ending/failure-texts.ts";
export { BRIEF_ENTRY } from "./request/matter-history.ts";
export { RUN_ENDS } from "./run-log.ts";
export { humanTurnIn, inboundTextsOf } from "./direct-ask/reading/turns.ts";
export { boundDraftPayload } from "./reply-actions/revise-binding.ts";
export { ownTextsOf } from "./direct-ask/reading/turns.ts";
export { actionOf, recipientsFor } from "./tools/card-routing.ts";
export { checkDraftMandate } from "./tools/draft-mandate.ts";
export { runPort } from "./run-parts.ts";
export { MODEL_FALLBACK_SETTING } from "./ending/blocked-run.ts";
