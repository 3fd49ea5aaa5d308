import type { AutonomyGate, AutonomyLevel, AutonomyTag } from "./autonomy.ts";
import type { ApprovalDecision } from "./decision.ts";
import type { EventActorKind } from "./event.ts";
import type { ExecutionSnapshot, SnapshotProvenance } from "./execution.ts";
import type { JsonValue } from "./json.ts";
import type { MandateCheck } from "./mandate.ts";
import type { OutwardCheck } from "./outward-check.ts";
import type { RecordRef } from "./record-ref.ts";

export type ApprovalState =
  | "proposed"
  /** The precheck refused the proposal. */
  | "blocked"
  | "pending"
  | "in_review"
  | "approved"
  | "approved_edited"
  | "auto_approved"
  | "deferred"
  | "rejected"
  | "withdrawn"
  | "expired"
  | "applying"
  | "applied"
  | "apply_failed";

/** Nobody has decided yet. */
export const OPEN_APPROVAL_STATES = ["pending", "in_review"] as const satisfies ApprovalState[];

/** Decided in favour, and not being applied yet. */
export const APPROVED_APPROVAL_STATES = [
  "approved",
  "approved_edited",
  "auto_approved",
] as const satisfies ApprovalState[];

export function isOpenApproval({ state }: Pick<ApprovalItem, "state">): boolean {
  return (OPEN_APPROVAL_STATES as readonly ApprovalState[]).includes(state);
}

export function isApprovedApproval({ state }: Pick<ApprovalItem, "state">): boolean {
  return (APPROVED_APPROVAL_STATES as readonly ApprovalState[]).includes(state);
}

/** What the proposer says, and the card keeps. */
interface Proposal {
  /** "outbound_draft", "staged_change", or a kind that a feature brings. */
  kind: string;
  workspace_id: string;
  role_id?: string;
  /** Proposals with the same key are one card as long as it is open. */
  dedupe_key?: string;
  title: string;
  summary: string;
  payload: JsonValue;
  proposer: Proposer;
  subject: ApprovalSubject;
  routing: Routing;
  priority: ApprovalPriority;
  due_at?: string;
  options?: ApprovalOption[];
  autonomy_tag?: AutonomyTag;
}

/** The card on which a proposal waits for a decision. */
export interface ApprovalItem extends Proposal {
  id: string;
  schema_version: number;
  /** 1 at first, and one more with each new version of the proposal. */
  revision: number;
  state: ApprovalState;
  evidence: Evidence;
  automation: Automation;
  /** Absent on a card that never expires. */
  expires_at?: string;
  deliveries: Delivery[];
  links: ApprovalLinks;
  decision?: ApprovalDecision;
  /** How often a person has put it off. Absent until the first time. */
  snooze_count?: number;
  apply?: ApplyRecord;
  outward_check?: OutwardCheck;
  execution_snapshot: ExecutionSnapshot;
  execution_context: SnapshotProvenance;
  created_at: string;
  updated_at: string;
}

export type ApprovalPriority = "immediate" | "queue" | "digest";

export interface Proposer {
  kind: EventActorKind;
  id: string;
  assignment_id?: string;
}

export interface ApprovalSubject {
  /** What the card acts on. */
  object: RecordRef;
  matter_id?: string;
  work_item_id?: string;
  todo_id?: string;
  conversation_id?: string;
}

export interface Evidence {
  source_events: string[];
  /** What the proposer had read. */
  provenance: { seen: RecordRef[] };
  /** The outcome of each check, by the name of the check. */
  precheck: Record<string, string>;
  run_id?: string;
  diff?: { before?: JsonValue; after?: JsonValue; summary?: string };
  citations?: { fact_card_id: string }[];
  lessons?: JsonValue[];
}

export interface Automation {
  level_at_creation: AutonomyLevel;
  auto_approved: boolean;
  mandate_check: MandateCheck;
  sampling: { selected: boolean; [member: string]: JsonValue };
}

export type RecipientVia = "role_holder" | "scope_manager" | "owner" | "explicit" | "escalation";

export interface Recipient {
  person: string;
  via: RecipientVia;
  assignment_id?: string;
  /** Why the card came to this person. */
  reason?: string;
  /** The person has to confirm again, since the proposal went over what they granted. */
  reconfirm?: boolean;
}

export interface Routing {
  recipients: Recipient[];
  /** The rule that chose the recipients. */
  rule: string;
  escalation: Escalation;
  /** The proposer can't be the one who approves. */
  separation_of_duties: boolean;
  /** The recipient who claimed the card. */
  assignee?: string;
  /** The person whom the proposer named. */
  explicit?: string;
}

export interface Escalation {
  after_hours: number;
  business_hours: boolean;
  /** The tiers to turn to, one after another: "owner". */
  chain: string[];
  escalated_at: string[];
  trail?: EscalationStep[];
}

export interface EscalationStep {
  tier: string;
  /** Who holds the tier from now on. */
  to: string;
  /** Who held it before, when it is handed over. */
  handover_from?: string;
  /** `to` became a recipient by this step. */
  added?: boolean;
  at?: string;
  revision: number;
  digest: string;
}

export interface ApprovalOption {
  id: string;
  label: string;
}

export interface Delivery {
  channel: "workstation";
  to: string;
  sent_at: string;
  view: "full";
  decision_token: string;
  /** "expired" once a later routing or revision took its place. */
  status: "sent" | "expired";
}

export interface ApprovalLinks {
  children: string[];
  supersedes?: string;
  superseded_by?: string;
  [link: string]: JsonValue | undefined;
}

/** What became of applying the card. */
export interface ApplyRecord {
  attempts: ApplyAttempt[];
  execution_id?: string;
  outcome_ref?: RecordRef;
  /** How the outcome was confirmed: "verified", "demo". */
  readback?: string;
  /** Nothing that could carry this out is connected. */
  not_wired?: boolean;
}

export interface ApplyAttempt {
  at: string;
  /** An executor, or "person:" and the person who closed the attempt. */
  by_executor: string;
  idempotency_key: string;
  result: "ok" | "failed" | "unknown";
  error?: string;
  execution_id?: string;
}

/** The facts under which a proposal was made. They are kept beside the card, to compute its snapshot again. */
export interface CreationContext extends SnapshotProvenance {
  autonomy_gate?: AutonomyGate;
  /** The scope on autopilot under which a change was staged. */
  autopilot_scope?: string;
  confident_reply?: boolean;
  /** The gates that the proposal passed. */
  gates?: string[];
  /** What the gates said together. One that isn't autonomous is decided by a person, whatever else speaks for it. */
  gate_verdict?: GateVerdict;
}

export interface GateVerdict {
  autonomous: boolean;
  /** The first gate that didn't pass. */
  blocking_gate?: string;
  /** By which version of the rules. */
  ruleset_hash?: string;
}

/** Making a card can take many seconds. This lets the bus learn what has become of the proposer meanwhile. */
export interface LiveProposer {
  /** Once it has fired, a person decides the card. */
  signal?: AbortSignal | undefined;
  /** Asked in the step that writes the card. It can lower the proposal's level, and never raises it. */
  termsNow?: (() => { level: AutonomyLevel; mandate_check?: MandateCheck }) | undefined;
}

/** A proposal, as it is handed in. */
export interface ApprovalInput extends Proposal {
  schema_version?: number;
  evidence: Omit<Evidence, "precheck"> & Partial<Pick<Evidence, "precheck">>;
  automation?: Pick<Automation, "level_at_creation"> & Partial<Automation>;
  expires_at?: string;
  links?: Partial<ApprovalLinks>;
  context?: CreationContext;
  live?: LiveProposer | undefined;
}
