export { evaluateAutonomyGates, mapChatIntentToL3 } from "./autonomy-gates.ts";
export type { AutonomyVerdict, GateId, GateInput, GateOrderContext, GateResult } from "./autonomy-verdict.ts";
export {
  canonicalOf,
  type L3Category,
  type L3DenylistPack,
  type L3Tables,
  tablesFromPack,
} from "./denylist/denylist-pack.ts";
export type { PatternHit } from "./denylist/pattern-hits.ts";
export { GOODS_L3_DENYLIST, l3TablesOf } from "./denylist/tables.ts";
export { judgeOrderContext, type OrderContextVerdict } from "./order-context.ts";
export { type ClaimHit, hasInternalWords, scanDraftClaims } from "./scans/draft-claims.ts";
export { type CommitmentScan, scanOutboundCommitment, splitSentences } from "./scans/outbound-commitment.ts";
