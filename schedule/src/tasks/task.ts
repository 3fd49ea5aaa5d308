import type { JsonObject } from "@plenvaro/contracts";

export type Trigger =
  | { kind: "once"; at: string }
  | { kind: "interval"; every_ms: number; from?: string | undefined }
  | { kind: "cron"; expr: string; tz: string }
  /** `rule` is a schedule record of the harness. */
  | { kind: "rule"; rule: JsonObject }
  | { kind: "after_event"; event: string };

/** "pending" waits for an approval. "paused" keeps its next fire time. */
export type TaskState = "active" | "pending" | "paused" | "running" | "done" | "failed" | "cancelled";

export type MisfirePolicy = "skip" | "run_once_now";

export interface ScheduledTask {
  id: string;
  workspace_id: string;
  owner: string;
  role_id: string;
  /** `SYSTEM_ASSIGNMENT` for the server's own. */
  assignment_id: string;
  title?: string | undefined;
  /** A task without one is a reminder. */
  handler?: string | undefined;
  params?: JsonObject | undefined;
  trigger: Trigger;
  /** "run_once_now" when there is none. */
  misfire_policy?: MisfirePolicy | undefined;
  created_by: "agent" | "user";
  origin?: { conversation_id: string } | undefined;
  /** The card that it waits for, or last waited for. */
  approval?: string | undefined;
  state: TaskState;
  fire_count: number;
  next_fire_at?: string | undefined;
  last_fire_at?: string | undefined;
  /** Gone after the next fire that succeeds. */
  last_error?: string | undefined;
  lease?: Lease | undefined;
  created_at: string;
  updated_at: string;
}

/** Besides holding the task, it has what is needed to repeat the fire after a crash. */
export interface Lease {
  until: string;
  /** For a fire by hand: the state that the task was in. */
  manual_from?: TaskState | undefined;
  /** For a fire by an event. */
  payload?: JsonObject | undefined;
}

type Given = "id" | "state" | "fire_count";
type Kept = "next_fire_at" | "last_fire_at" | "last_error" | "lease" | "created_at" | "updated_at";

export type TaskInput = Omit<ScheduledTask, Given | Kept> & Partial<Pick<ScheduledTask, Given>>;

type Changeable =
  | "trigger"
  | "title"
  | "params"
  | "misfire_policy"
  | "approval"
  | "owner"
  | "role_id"
  | "assignment_id";

/** `params` is replaced whole. */
export type TaskPatch = { [Name in Changeable]?: ScheduledTask[Name] | undefined };

export const SYSTEM_ASSIGNMENT = "system";

export const UNFINISHED_TASK: readonly TaskState[] = ["active", "pending", "paused", "running"];

export function titleOf({ title, handler, id }: ScheduledTask): string {
  return title ?? handler ?? id;
}
