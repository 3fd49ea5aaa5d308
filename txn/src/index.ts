export { migrate, schemaVersion } from "@plenvaro/core";
export type { ApplyLock, ApplyLockRequest } from "./store/apply-locks.ts";
export { applyRegularly } from "./execution/apply-timer.ts";
export { type ApprovalBusImpl, createApprovalBus } from "./cards/approval-bus.ts";
export { counterKey, counterKindOf, localDay, reservationFor } from "./changes/budget.ts";
export { businessHoursBetween, hoursBetween } from "./cards/business-hours.ts";
export { holdUntilMs } from "./cards/card-lifetime.ts";
export { isKnownKind } from "./cards/cards.ts";
export { type ChangeLedgerImpl, createChangeLedger, dedupeKey } from "./changes/change-ledger.ts";
export { createTxn, type Txn } from "./create-txn.ts";
export type { BatchResult } from "./cards/deciding.ts";
export type { Reroute } from "./cards/escalating.ts";
export {
  appendEscalationStep,
  deciderIsLegitimate,
  escalationDigest,
  escalationTierHeldBy,
  verifiedEscalatedRecipients,
  verifiedEscalationSteps,
} from "./cards/escalation-trail.ts";
export { boundRecipients, finalPayload, mandateHash, snapshotPayload } from "./execution/execution-snapshot.ts";
export { type ApplyEntry, Executor, type Reconciliation } from "./execution/executor.ts";
export type { CardPageFilter, CardPlace } from "./store/card-index.ts";
export { MIGRATIONS } from "./store/migrations.ts";
export { isManualSendDraft } from "./cards/payload.ts";
export { DEFAULT_POLICY, expiryFor, type TxnPolicy } from "./policy.ts";
export type {
  ApplyOptions,
  ApprovalDirectory,
  CurrentFacts,
  ExecutionOptions,
  ExpiryTarget,
  GateCase,
  HeldBack,
  OutwardChecker,
  ProposalGate,
  TxnOptions,
} from "./ports.ts";
export { runPrecheck, scanSecrets, type Precheck } from "./cards/precheck.ts";
export { normalizeCreateInput } from "./cards/proposal.ts";
export type { QueueFilter } from "./cards/queue.ts";
export type { Amendment } from "./cards/revising.ts";
export { TxnRuntime, type Announce, type Announcement } from "./runtime.ts";
export { TxnError, type TxnErrorCode } from "./txn-error.ts";
export {
  type ApprovalFilter,
  type ChangeFilter,
  createSqliteTxnStore,
  MemoryTxnStore,
  type Reservation,
  SqliteTxnStore,
} from "./store/txn-store.ts";
export type { UndoVerdict } from "./cards/undoing.ts";
export { createIdFactory } from "./txn-id.ts";
