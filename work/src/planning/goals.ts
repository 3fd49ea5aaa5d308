/*
 * Keeps a workspace's goals and works out how each one stands. Progress is computed from the goal,
 * a measuring function and the current time, and isn't stored here. It sets the share of the
 * target reached against the share of the period gone, and calls a goal behind when the gap is too
 * wide. The tree then nests goals under their parents from a list of goals and the progress
 * computed for them.
 */
import { DAY_MS } from "@plenvaro/contracts/durations";
import { cleanTitle, given, type Loose } from "../records/fields.ts";
import type { Goal, GoalStatus } from "../records/planning.ts";
import type { GoalFilter } from "../store/filters.ts";
import { checkedPeriod } from "../todos/dates.ts";
import type { WorkContext } from "../work-context.ts";
import { WorkError } from "../work-error.ts";

export type GoalInput = Loose<
  Pick<Goal, "level" | "owner" | "title" | "metric" | "target" | "period" | "parent_id" | "position_id"> & {
    status?: string;
  }
>;

/** Gives nothing where the goal's quantity can't be measured. */
export type GoalMeasure = (goal: Goal) => { value: number; currency?: string | undefined } | undefined;

export interface GoalProgress extends Pick<Goal, "title" | "level" | "position_id" | "target"> {
  goal_id: string;
  format: string;
  days_left: number;
  /** How much of its period has passed. */
  elapsed_pct: number;
  status: GoalStatus;
  value?: number;
  currency?: string;
  progress_pct?: number;
}

export interface GoalNode {
  goal: Goal;
  progress: GoalProgress;
  children: GoalNode[];
}

/** By how many percentage points progress may trail the time that has passed. */
const BEHIND_THRESHOLD = 10;

export function createGoal(work: WorkContext, input: GoalInput): Goal {
  const { level, owner, metric, target, status = "active", parent_id, position_id } = input;
  // A parent must exist in the same workspace, and this is settled before anything is written.
  if (parent_id !== undefined) requireGoal(work, parent_id);
  const now = work.now();
  const goal: Goal = {
    id: work.newId("goal"),
    schema_version: 1,
    workspace_id: work.workspace_id,
    title: cleanTitle(input.title),
    period: checkedPeriod(input.period, work.offsetAt),
    ...given({ level, owner, metric, target, status, parent_id, position_id }),
    created_at: now,
    updated_at: now,
  };
  work.store.putGoal(goal);
  return goal;
}

export function requireGoal({ store, workspace_id }: WorkContext, id: string): Goal {
  const goal = store.getGoal(id);
  // A goal of another workspace gets the same error as a missing one, so the caller can't tell the
  // two apart.
  if (goal?.workspace_id !== workspace_id) throw new WorkError("not_found", "没有这个目标");
  return goal;
}

export function listGoals({ store, workspace_id }: WorkContext, filter: Omit<GoalFilter, "workspace_id"> = {}): Goal[] {
  return store.listGoals({ ...filter, workspace_id });
}

export function goalProgress(goal: Goal, measure: GoalMeasure, now: string): GoalProgress {
  const { id, title, level, position_id, metric, target, period } = goal;
  const [start, end, at] = [Date.parse(period.start), Date.parse(period.end), Date.parse(now)];
  // Before the start this is 0, and after the end 100. Twelve days into a period of thirty give
  // 40. A period without length counts as fully passed, which also avoids dividing by zero.
  const elapsed_pct = end > start ? Math.min(100, percentOf(at - start, end - start)) : 100;
  // A begun day counts in full: 1.2 days left show as 2. After the end it stays at 0.
  const days_left = Math.max(0, Math.ceil((end - at) / DAY_MS));
  const base = given({ goal_id: id, title, level, position_id, format: metric.format, target, days_left, elapsed_pct });
  const measured = measure(goal);
  if (!measured) return { ...base, status: "no_data" };
  const withValue = { ...base, ...given({ value: measured.value, currency: measured.currency }) };
  // No share can be taken of such a target, but the measured value is still reported.
  if (target <= 0) return { ...withValue, status: "no_data" };
  const progress_pct = percentOf(measured.value, target);
  // The gap must be more than the threshold: with 40% of the time gone, 30% progress is still ok
  // and 29% is behind. Progress isn't capped, so 150 of 100 gives 150.
  return { ...withValue, progress_pct, status: progress_pct + BEHIND_THRESHOLD < elapsed_pct ? "behind" : "ok" };
}

/** A goal without progress is left out, and its children become roots. */
export function goalTree(goals: readonly Goal[], progresses: readonly GoalProgress[]): GoalNode[] {
  const progressOf = new Map(progresses.map((progress) => [progress.goal_id, progress]));
  const nodes = new Map<string | undefined, GoalNode>();
  for (const goal of goals) {
    const progress = progressOf.get(goal.id);
    if (progress) nodes.set(goal.id, { goal, progress, children: [] });
  }
  const roots: GoalNode[] = [];
  // Runs after all nodes exist, so a child may come before its parent in the list. A goal with no
  // parent looks up undefined, finds nothing and becomes a root.
  for (const node of nodes.values()) (nodes.get(node.goal.parent_id)?.children ?? roots).push(node);
  return roots;
}

function percentOf(part: number, whole: number): number {
  // Keeps two decimals, so 1 of 3 gives 33.33, and turns a negative share into 0. The whole must
  // not be zero; both uses check that beforehand.
  return Math.max(0, Math.round((part / whole) * 10_000) / 100);
}
