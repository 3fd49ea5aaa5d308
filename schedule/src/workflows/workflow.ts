import type { JsonObject, JsonValue, RecordRef } from "@plenvaro/contracts";
import type { Failure } from "../schedule-error.ts";

export interface WorkflowDefinition {
  id: string;
  version: string;
  name: string;
  role_id?: string;
  steps: readonly WorkflowStep[];
  /** Event types that end an instance, whatever it waits for. */
  stop_on?: readonly string[];
  sla?: { total_days: number };
}

export interface WorkflowStep {
  id: string;
  kind: "sleep" | "wait_event" | "approval" | "human_task";
  /** A sleep takes `until`, `days` or `ms`. The other kinds may have `timeout_ms` or `timeout_days`. */
  params: JsonObject;
  /** Without it the first failure ends the instance. */
  retry?: { max_attempts: number; delay_ms: number };
}

export type InstanceState = "running" | "waiting" | "paused" | "done" | "failed" | "cancelled";

/** At `until` a sleep or a retry goes on, and any other wait has timed out. */
export type Wait = { until?: string | undefined } & (
  | { reason: "sleep" | "retry" }
  | { reason: "event"; event: string }
  | { reason: "approval"; approval_id: string }
  | { reason: "human_task"; human_task_id: string }
);

export interface StartContext {
  workspace_id: string;
  role_id?: string | undefined;
  conversation_id?: string | undefined;
  /** The person who gets its cards and tasks. */
  started_by?: string | undefined;
}

export interface WorkflowInstance extends StartContext {
  id: string;
  def: Pick<WorkflowDefinition, "id" | "version">;
  /** As it was at the start: a later version doesn't change what is under way. */
  definition: WorkflowDefinition;
  subject: RecordRef;
  state: InstanceState;
  /** The id of the current step. */
  cursor: string;
  history: { step_id: string; at: string; result: JsonValue }[];
  /** The failed ones, by step id. */
  attempts: Record<string, number>;
  waiting?: Wait | undefined;
  error?: Failure | undefined;
  /** The type of the event that stopped it. */
  stopped_by?: string | undefined;
  started_at: string;
  updated_at: string;
  due_at?: string | undefined;
}

export interface WorkflowEvent {
  workspace_id: string;
  type: string;
  subject?: RecordRef | undefined;
  payload: JsonObject;
}

export const UNFINISHED_INSTANCE: readonly InstanceState[] = ["running", "waiting", "paused"];
