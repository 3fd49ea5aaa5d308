/*
 * Creates goals and reports how far they have come, within what one person may see: the company's
 * goals and their own. Reports start from the active goals that are visible, fetch orders once for
 * all of them, and measure each goal over its own period. The tree and the current progress differ
 * only in which goals go in and in what shape the result comes out.
 */
import { holdsOwnerRole, type NewGoal } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { goalProgress, goalTree, WorkError, type Goal, type GoalNode, type GoalProgress } from "@plenvaro/work";
import type { DeskContext } from "../desk-context.ts";
import { openCards } from "../own-cards.ts";
import { needsOrders, periodQueryRunner } from "./goal-metrics.ts";

export function createGoal(desk: DeskContext, actor: Actor, goal: NewGoal): Goal {
  if (goal.level === "company" && !holdsOwnerRole(desk.brand.server, actor)) {
    throw new WorkError("forbidden", "公司的目标只有品牌所有者能定");
  }
  // Called for its check alone: a goal can't be hung under one that its author may not see.
  if (goal.parent_id !== undefined) visibleGoal(desk, actor, goal.parent_id);
  const position_id = goal.level === "position" ? actor.assignment_id : undefined;
  // Owner and position come after the spread, so they replace whatever the input carries under
  // those names.
  return desk.work.createGoal({ ...goal, owner: actor.person_id, position_id });
}

export function visibleGoal({ work }: DeskContext, actor: Actor, id: string): Goal {
  const goal = work.requireGoal(id);
  if (isVisible(goal, actor)) return goal;
  // A goal that belongs to someone else is reported as missing, not as forbidden.
  throw new WorkError("not_found", "没有这个目标");
}

export async function goalTreeOf(desk: DeskContext, actor: Actor): Promise<GoalNode[]> {
  const goals = activeGoals(desk, actor);
  return goalTree(goals, await progressOf(desk, actor, goals));
}

/** Of the goals whose period has not ended: no plan can do anything about the others. */
export function currentProgress(desk: DeskContext, actor: Actor): Promise<GoalProgress[]> {
  const now = Date.parse(desk.work.now());
  // A period that ends at this very moment is already over.
  const current = activeGoals(desk, actor).filter(({ period }) => Date.parse(period.end) > now);
  return progressOf(desk, actor, current);
}

function activeGoals({ work }: DeskContext, actor: Actor): Goal[] {
  return work.listGoals({ status: ["active"] }).filter((goal) => isVisible(goal, actor));
}

function isVisible({ level, owner }: Goal, { person_id }: Actor): boolean {
  return level === "company" || owner === person_id;
}

async function progressOf({ brand, work, slots }: DeskContext, actor: Actor, goals: Goal[]): Promise<GoalProgress[]> {
  const bounds = goals.filter(needsOrders).flatMap(({ period }) => [Date.parse(period.start), Date.parse(period.end)]);
  const timeOf = (ms: number) => new Date(ms).toISOString();
  // One range from the earliest start to the latest end. A goal for January and one for March
  // fetch February as well, and the measure then cuts each goal back to its own period. With no
  // bounds there is no range, since `Math.min()` of nothing is Infinity and makes no valid date.
  const created = bounds.length > 0 && { from: timeOf(Math.min(...bounds)), to: timeOf(Math.max(...bounds)) };
  // Undefined, unlike an empty list, leaves goals that count orders without a value.
  const orders = created ? await slots.orders?.(brand, actor, created) : undefined;
  const currency = brand.server.identity.getWorkspace(brand.id)?.base_currency;
  // The cards are passed as a function, so they are read only if a goal is measured by them.
  const measure = periodQueryRunner(orders, () => openCards(brand), currency);
  return goals.map((goal) => goalProgress(goal, measure, work.now()));
}
