import type { ApprovalItem, CreationContext, LiveProposer, Proposer, Recipient } from "./approval.ts";
import type { AutonomyLevel } from "./autonomy.ts";
import type { EventActor } from "./event.ts";
import type { ExecutionSnapshot } from "./execution.ts";
import type { JsonValue } from "./json.ts";
import type { Mandate } from "./mandate.ts";
import type { RecordRef } from "./record-ref.ts";

export type ChangeStatus =
  | "staged"
  | "approved"
  | "auto_approved"
  | "applying"
  | "applied"
  | "failed"
  /** Nobody knows whether it was applied: it has to be reconciled. */
  | "unknown"
  | "withdrawn"
  | "expired"
  | "superseded";

/** Only a change of low risk can be approved without a person. */
export type RiskClass = "low" | "medium" | "high";

/** What the proposer says of a change, and its record keeps. */
interface ProposedChange {
  workspace_id: string;
  role_id?: string;
  assignment_id?: string;
  run_id?: string;
  /** The changes that were staged together. */
  change_set_id?: string;
  kind: string;
  target: RecordRef;
  field?: string;
  before: JsonValue;
  after: JsonValue;
  notes?: string[];
  created_by: Pick<EventActor, "kind" | "id">;
  money?: Money;
}

/** A change of a record or of something on a platform, which waits for its card. */
export interface ChangeRecord extends ProposedChange {
  id: string;
  /** The card on which the change is decided. */
  approval_item_id?: string;
  status: ChangeStatus;
  risk_class: RiskClass;
  guardrail: Guardrail;
  reservation?: ChangeReservation;
  approval?: { item_id: string; by: string; at: string };
  /** That of the card, as it was approved. */
  execution_snapshot?: ExecutionSnapshot;
  apply?: ChangeApply;
  created_at: string;
  updated_at: string;
}

export interface Guardrail {
  /** "require_review" where a person has to accept that a soft limit is passed. */
  verdict: string;
  /** A person did accept it. */
  approved_exception?: boolean;
  /** How far the target may move in total, in percent, before a person has to see it. */
  cumulative_limit_pct?: number;
  /** What the changes of this kind may cost in a day. An edit can't raise the amount past it. */
  daily_spend_limit?: number;
}

export interface ChangeReservation {
  /** The budget that the amount is held against. */
  counter: string;
  amount: number;
  released?: boolean;
}

export interface ChangeApply {
  at: string;
  by_executor: string;
  idempotency_key: string;
  execution_id?: string;
}

export interface Money {
  amount: number;
  currency: string;
}

/** What the executor of a change, or the delivery of a draft, answers. */
export type ExecutionResult =
  | { status: "ok"; execution_id?: string; outcome_ref?: RecordRef; readback?: string }
  | { status: "failed" | "unknown"; execution_id?: string; not_wired?: boolean; error?: ExecutionError };

export interface ExecutionError {
  message: string;
  retryable?: boolean;
}

/** A change, as it is handed in to be staged. */
export interface ChangeInput extends ProposedChange {
  /** The version of the target that the proposer had read. */
  record_version?: string;
  /** When nothing is said, a person decides: it is high where money moves, else medium. */
  risk_class?: RiskClass;
  mandate: Mandate;
  level: AutonomyLevel;
  /** How the change was classified, and what earlier decisions say about such changes. */
  autonomy?: Pick<CreationContext, "autonomy_tag" | "autonomy_gate" | "autopilot_scope">;
  provenance: { seen: RecordRef[] };
  approval: ChangeApprovalInput;
  live?: LiveProposer;
}

/** What the card of a staged change is to say, and who is to see it. */
export interface ChangeApprovalInput {
  title: string;
  summary: string;
  /** The matter in which it was proposed. */
  matter_id?: string;
  recipients: Recipient[];
  proposer: Proposer;
  rule: string;
  separation_of_duties?: boolean;
  source_events?: string[];
}

export type StageResult = { ok: true; change: ChangeRecord; approval: ApprovalItem } | { ok: false; message: string };
