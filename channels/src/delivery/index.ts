export { ChannelError, type ChannelErrorCode, NotSentError } from "./channel-error.ts";
export {
  type ChannelHealth,
  type InboundActor,
  type InboundDraft,
  type InboundEvent,
  type InboundPart,
  type PipelineAdapter,
  textOfEvent,
} from "./inbound/inbound-event.ts";
export {
  canTransition,
  outboxId,
  type OutboxPayload,
  outboxPayloadHash,
  type OutboxResolution,
  type OutboxRow,
  type OutboxStatus,
  type ReconcileEvidence,
  type SendFailure,
} from "./outbox/outbox-row.ts";
export { MemoryOutboxStore, type OutboxStore, SqliteOutboxStore } from "./outbox/outbox-store.ts";
export {
  ACCEPTED_RECONCILE_GRACE_MS,
  isDueForDrain,
  isDueForReconcile,
  MAX_RECONCILE_ATTEMPTS,
  OUTBOX_LEASE_TTL_MS,
  OUTBOX_MAX_ATTEMPTS,
  OUTBOX_ORPHAN_PREPARED_GRACE_MS,
  outboxBackoffMs,
  reconcileDelayMs,
} from "./outbox/outbox-timing.ts";
export {
  Outbox,
  OutboxClaimLostError,
  type OutboxOptions,
  type Prepared,
  type PrepareInput,
  type Reconciled,
  type Resolved,
  type ResolveInput,
} from "./outbox/outbox.ts";
export {
  type FolderFault,
  type MailboxCursor,
  type MailboxStateStore,
  MemoryMailboxStateStore,
  SqliteMailboxStateStore,
} from "./stores/mailbox-state.ts";
export {
  MemoryRawStore,
  type RawInput,
  type RawRecord,
  type RawSecretPolicy,
  type RawStore,
  SqliteRawStore,
} from "./stores/raw-store.ts";
export {
  AUTOMATED_SENDER,
  CUSTOMER_CHANNELS,
  type DeadLetter,
  type DeadLetterRetry,
  isCustomerLetter,
  nextAutoRequeueAt,
  type RequeuePolicy,
} from "./inbound/dead-letters.ts";
export type { PipelineEventType, PipelineOptions, RetryPolicy } from "./inbound/pipeline-options.ts";
export { ChannelInboundPipeline, type IngestOutcome, type SweepResult } from "./inbound/pipeline.ts";
export {
  reasonOf,
  RETRY_EXHAUSTED_SUFFIX,
  SEND_CANCELLED_REASON,
  sendStateOfOutbox,
  type SendStatus,
  sendStatusOfOutbox,
} from "./outbox/send-status.ts";
export { type ChannelStores, createSqliteChannelStores } from "./stores/channel-stores.ts";
export {
  type DedupeEntry,
  type DedupeStore,
  MemoryDedupeStore,
  SqliteDedupeStore,
  SqliteSupportIntakeLedger,
} from "./stores/dedupe-store.ts";
export { MemoryQueueStore, type QueueItem, type QueueStore, SqliteQueueStore } from "./stores/queue-store.ts";
export { intakeKeyOf } from "./inbound/pipeline.ts";
