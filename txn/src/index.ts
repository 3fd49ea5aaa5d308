export { migrate, schemaVersion } from "@plenvaro/core";
export type { ApplyLock, ApplyLockRequest } from "./apply-locks.ts";
export { applyRegularly } from "./apply-timer.ts";
export { type ApprovalBusImpl, createApprovalBus } from "./approval-bus.ts";
export { counterKey, counterKindOf, localDay, reservationFor } from "./budget.ts";
export { businessHoursBetween, hoursBetween } from "./business-hours.ts";
export { holdUntilMs } from "./card-lifetime.ts";
export { isKnownKind } from "./cards.ts";
export { type ChangeLedgerImpl, createChangeLedger, dedupeKey } from "./change-ledger.ts";
export { createTxn, type Txn } from "./create-txn.ts";
export type { BatchResult } from "./deciding.ts";
export type { Reroute } from "./escalating.ts";
export {
  appendEscalationStep,
  deciderIsLegitimate,
  escalationDigest,
  escalationTierHeldBy,
  verifiedEscalatedRecipients,
  verifiedEscalationSteps,
} from "./escalation-trail.ts";
export { boundRecipients, finalPayload, mandateHash, snapshotPayload } from "./execution-snapshot.ts";
export { type ApplyEntry, Executor, type Reconciliation } from "./executor.ts";
export { MIGRATIONS } from "./migrations.ts";
export { isManualSendDraft } from "./payload.ts";
export { DAY_MS, DEFAULT_POLICY, expiryFor, type TxnPolicy } from "./policy.ts";
export type {
  ApplyOptions,
  ApprovalDirectory,
  CurrentFacts,
  ExecutionOptions,
  ExpiryTarget,
  OutwardChecker,
  TxnOptions,
} from "./ports.ts";
export { runPrecheck, scanSecrets, type Precheck } from "./precheck.ts";
export { normalizeCreateInput } from "./proposal.ts";
export type { QueueFilter } from "./queue.ts";
export type { Amendment } from "./revising.ts";
export { TxnRuntime, type Announce, type Announcement } from "./runtime.ts";
export { TxnError, type TxnErrorCode } from "./txn-error.ts";
export {
  type ApprovalFilter,
  type ChangeFilter,
  createSqliteTxnStore,
  MemoryTxnStore,
  type Reservation,
  SqliteTxnStore,
} from "./txn-store.ts";
export type { UndoVerdict } from "./undoing.ts";
