export { SessionId, SessionLogOffset, SessionSeq } from "@quorvane-ai/kiv-brand";
export { adoptSessionEvent, assertSessionEventEnvelope } from "./adopt-event.ts";
export { deriveEventMessage, type ProjectedMessages } from "./derive-message.ts";
export type { AppendOptions, SessionEventDraft } from "./draft-event.ts";
export { isOpaqueEvent, KNOWN_SESSION_EVENT_TYPES, validateSessionEventData } from "./event-members.ts";
export {
  eventSources,
  isAppendSurfaceEvent,
  isReplacementSurfaceEvent,
  isSurfaceEligibleType,
  isSurfaceEvent,
  type SessionEvent,
  type SessionEventOf,
  type SessionEventType,
  type SurfaceEvent,
  type SurfaceEventType,
  type SurfaceOp,
  type SurfaceReplacement,
} from "./event.ts";
export { SessionForkError } from "./fork-boundary.ts";
export { buildForkSeed } from "./fork-seed.ts";
export {
  type SessionHeader,
  type SessionMeta,
  snapshotSessionHeader,
  validateRestoredSessionHeader,
} from "./header.ts";
export { currentSessionMessageProjections, imageOffloadProjection, offloadMessageImages } from "./image-offload.ts";
export type { MessageProjection } from "./message-projection.ts";
export { isProducerSource, messageFault } from "./message-fault.ts";
export { interruptedTurnClosers, openTurnClosers } from "./open-turn.ts";
export {
  SessionAlreadyExistsError,
  SessionAlreadyOwnedError,
  SessionFormatUnsupportedError,
  SessionHandleClosedError,
  SessionOwnershipLostError,
  SessionPersistenceCorruptionError,
  SessionPersistenceNotFoundError,
  SessionReadOnlyError,
  type StoredLogLocation,
} from "./persistence-errors.ts";
export type {
  PersistenceOptions,
  SessionPersistence,
  SessionReadHandle,
  SessionWriteHandle,
  StoredSessionEvents,
  StoredSessionSnapshot,
} from "./persistence.ts";
export { appendPluginRecord, type PluginRecord, pluginRecordOf, type PluginRecordType } from "./plugin-record.ts";
export { type AdapterDefaults, canonicalHeader, headerEquals, type RequestHeader } from "./request-header.ts";
export { type CompactSeqs, decodeSeqRanges, encodeSeqRanges } from "./seq-ranges.ts";
export type {
  CancelCause,
  CompactionIdentity,
  ImageOffloadTarget,
  MessageFeedback,
  RequestContext,
  SessionEvents,
  Settlement,
  StepPosition,
  SurfaceSpan,
  TitleSource,
  ToolFailure,
  TurnEndReason,
} from "./session-events.ts";
export { SessionPreparation, type SessionPreparationOptions } from "./session-preparation.ts";
export { type PrepareOptions, SessionStore, SessionStore as default } from "./session-store.ts";
export { foldSessionTitle, type SessionTitle } from "./session-title.ts";
export { Session } from "./session.ts";
export { materializeCreateHeader, sessionFormatVersionRefusal, validateStoredEvents } from "./stored-events.ts";
export { surfaceOpOf, validateSurfaceMetadata } from "./surface-op.ts";
export {
  foldSurface,
  type Surface,
  type SurfaceFold,
  SurfaceManager,
  type SurfaceReplacementRecord,
} from "./surface.ts";
export { isNotStartedResult, missingToolResult, type OpenTurnCause, ToolCallRecovery } from "./tool-call-recovery.ts";
export { SESSION_FORMAT_VERSION } from "./version.ts";
