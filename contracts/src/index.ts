export type { Actor } from "./actor.ts";
export {
  type ApplyAttempt,
  type ApplyRecord,
  type ApprovalInput,
  type ApprovalItem,
  type ApprovalLinks,
  type ApprovalOption,
  type ApprovalPriority,
  type ApprovalState,
  type ApprovalSubject,
  APPROVED_APPROVAL_STATES,
  type Automation,
  type CreationContext,
  type Delivery,
  type Escalation,
  type EscalationStep,
  type Evidence,
  type GateVerdict,
  isApprovedApproval,
  isOpenApproval,
  OPEN_APPROVAL_STATES,
  type Proposer,
  type Recipient,
  type RecipientVia,
  type Routing,
} from "./approval.ts";
export type { AutonomyGate, AutonomyLevel, AutonomyTag } from "./autonomy.ts";
export { canonicalJson } from "./canonical-json.ts";
export { CARD_EXPIRY_BUILTIN, hasRealDeadline } from "./cards/card-expiry.ts";
export type {
  ChangeApply,
  ChangeApprovalInput,
  ChangeInput,
  ChangeRecord,
  ChangeReservation,
  ChangeStatus,
  ExecutionError,
  ExecutionResult,
  Guardrail,
  Money,
  RiskClass,
  StageResult,
} from "./change.ts";
export { normalizeCompanyName, stripOneSuffix } from "./company-name.ts";
export {
  type ApprovalDecision,
  type DecisionAction,
  type DecisionInput,
  type DecisionToken,
  type DecisionTokenUse,
  MANDATE_DECIDER,
} from "./decision.ts";
export type { OutboundDraft, ReviseChain } from "./draft.ts";
export type { EventActor, EventActorKind, Correlation, EventEnvelope, EventInput } from "./event.ts";
export type { ExecutionSnapshot, SnapshotComponents, SnapshotProvenance } from "./execution.ts";
export { buildFailureSignature, type FailureFacts } from "./failure-signature.ts";
export type { JsonObject, JsonValue } from "./json.ts";
export {
  HARD_CEILING_RULE,
  type Mandate,
  type MandateCheck,
  type MandateWindow,
  type PerChangeLimits,
  resolveMandate,
  tighter,
} from "./mandate.ts";
export {
  luhnValid,
  type MaskResult,
  maskSensitive,
  scrubInbound,
  scrubSecrets,
  SENSITIVE_KINDS,
  type SensitiveKind,
} from "./mask-sensitive.ts";
export type { OutwardCheck, OutwardHit } from "./outward-check.ts";
export { type RecordRef, referenceKey } from "./record-ref.ts";
export {
  createLogRedactor,
  defaultLogRedactor,
  type OutboundChannel,
  REDACTED,
  redactOutbound,
  redactOutboundText,
  redactUrl,
  scrubEmailAddresses,
} from "./redaction.ts";
export { looksLikeSecretValue } from "./secret-patterns.ts";
