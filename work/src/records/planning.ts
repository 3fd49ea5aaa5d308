import type { ApprovalOption } from "@plenvaro/contracts";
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
    goals: { goal_id: string; status: "no_data" | "behind" | "ok" }[];
  };
  options: ApprovalOption[];
  approval_item_id?: string;
  /** Written when it was adopted. */
  created_todo_ids: string[];
  updated_at: string;
}

export type ReviewKind = "day" | "week" | "month";

export interface Review {
  id: string;
  schema_version: 1;
  workspace_id: string;
  person_id: string;
  period: Period & { kind: ReviewKind };
  /** The battle report. */
  cards: { ai_handled: number; you_handled: number; auto_sent: number; blocked: number };
  next_plan_draft: Pick<DailyPlan, "suggestions">;
  approval_item_id?: string;
  created_at: string;
}
