import type { ApprovalOption, JsonObject } from "@plenvaro/contracts";
import type { Horizon, Period } from "./todo.ts";

export interface Goal {
  id: string;
  schema_version: 1;
  workspace_id: string;
  /** Its tier in the goal tree. */
  level: string;
  owner: string;
  title: string;
  /** `query` names what is measured, such as "sales.total". */
  metric: { query: string; format: string };
  target: number;
  period: Period;
  /** "active" at first. */
  status: string;
  parent_id?: string;
  position_id?: string;
  created_at: string;
  updated_at: string;
}

export type GoalStatus = "no_data" | "behind" | "ok";

export interface PlanSuggestion {
  id: string;
  kind: "create" | "promote" | "schedule" | "delegate";
  title: string;
  reason: string;
  selected: boolean;
  todo_id?: string;
  goal_id?: string;
  matter_id?: string;
  horizon?: Horizon;
  scheduled?: Period;
  assignment_id?: string;
  brief?: string;
}

export interface DailyPlan {
  id: string;
  workspace_id: string;
  person_id: string;
  /** The person's local date. */
  date: string;
  state: "drafted" | "adopted" | "adjusted" | "deferred";
  suggestions: PlanSuggestion[];
  /** What the suggestions were made from. */
  basis: {
    meetings: number;
    due_todos: number;
    cards_waiting: number;
    goals: { goal_id: string; status: GoalStatus }[];
  };
  options: ApprovalOption[];
  approval_item_id?: string;
  /** The todos that its adoption made or changed. */
  created_todo_ids: string[];
  /** The suggestions that are applied. Each is stored together with its todo, so that none is applied twice. */
  applied_ids?: string[];
  updated_at: string;
}

export type PlanDraft = Pick<DailyPlan, "person_id" | "date" | "suggestions" | "basis" | "options">;

export interface BattleReport {
  ai_handled: number;
  you_handled: number;
  /** Those of `ai_handled` that were applied. */
  auto_sent: number;
  blocked: number;
}

export type ReviewKind = "day" | "week" | "month";

export interface Review {
  id: string;
  schema_version: 1;
  workspace_id: string;
  person_id: string;
  period: Period & { kind: ReviewKind };
  cards: BattleReport;
  goals?: { goal_id: string; title: string; status: GoalStatus; progress_pct?: number }[];
  /** Of those that were due. */
  todos?: { total: number; done: number };
  meetings?: number;
  /** Findings of other features, stored as they gave them. */
  duplicates?: JsonObject[];
  lessons?: JsonObject[];
  digests?: JsonObject;
  next_plan_draft: Pick<PlanDraft, "suggestions"> & Partial<PlanDraft>;
  approval_item_id?: string;
  created_at: string;
}

export type ReviewDraft = Omit<Review, "id" | "schema_version" | "workspace_id" | "approval_item_id">;
