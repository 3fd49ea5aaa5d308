import type { DailyPlan, PlanSuggestion } from "../records/planning.ts";
import type { Todo } from "../records/todo.ts";
import { schedule, updateTodo } from "../todos/changes.ts";
import { delegate } from "../todos/delegation.ts";
import { createTodo, getTodo } from "../todos/todos.ts";
import type { WorkContext } from "../work-context.ts";
import { isAdopted, requirePlan, savePlan } from "./plans.ts";

export interface Adoption {
  /** The owner of the new todos. */
  by?: string | undefined;
  /** Given, it is an adjustment: these are applied in place of the ticked ones. */
  selected_ids?: readonly string[] | undefined;
}

export interface AdoptedPlan {
  plan: DailyPlan;
  todos: Todo[];
}

/** A call during the adoption shares its result. After a failure or a crash, the next call applies only the rest. */
export async function adoptPlan(work: WorkContext, id: string, adoption: Adoption = {}): Promise<AdoptedPlan> {
  if (!isAdopted(requirePlan(work, id))) {
    const underWay = work.adoptions.get(id) ?? adopt(work, id, adoption).finally(() => work.adoptions.delete(id));
    work.adoptions.set(id, underWay);
    await underWay;
  }
  const plan = requirePlan(work, id);
  return { plan, todos: plan.created_todo_ids.flatMap((todo_id) => getTodo(work, todo_id) ?? []) };
}

/** Gives nothing for one that was applied before, or whose todo has since gone, been finished or changed hands. */
export async function applySuggestion(
  work: WorkContext,
  suggestion: PlanSuggestion,
  by: string,
  plan_id: string,
): Promise<Todo | undefined> {
  const {
    id,
    kind,
    title,
    todo_id,
    goal_id,
    matter_id,
    horizon = "today",
    scheduled,
    assignment_id,
    brief,
  } = suggestion;
  const plan = requirePlan(work, plan_id);
  if (plan.applied_ids?.includes(id)) return undefined;
  const once = (write: () => Todo) => work.atomically(() => markApplied(work, plan_id, id, write()));

  if (kind === "create" || todo_id === undefined) {
    return once(() => createTodo(work, { title, owner: by, source: "plan", horizon, goal_id, matter_id, scheduled }));
  }
  const todo = getTodo(work, todo_id);
  if (todo?.owner !== plan.person_id || todo.status === "done") return undefined;
  if (kind === "promote") return once(() => updateTodo(work, todo_id, { horizon }, by));
  if (kind === "schedule") return scheduled && once(() => schedule(work, todo_id, scheduled, by));
  if (assignment_id === undefined || !work.startRun) return undefined;
  // No transaction can span the start of a run, so the todo itself tells whether that has happened.
  const isDelegated = todo.delegate !== undefined && todo.delegate.state !== "cancelled";
  const delegated = isDelegated ? todo : await delegate(work, todo_id, { assignment_id, by, brief });
  return markApplied(work, plan_id, id, delegated);
}

async function adopt(work: WorkContext, id: string, { by = "system", selected_ids }: Adoption): Promise<void> {
  for (const suggestion of requirePlan(work, id).suggestions) {
    if (selected_ids?.includes(suggestion.id) ?? suggestion.selected) await applySuggestion(work, suggestion, by, id);
  }
  savePlan(work, { ...requirePlan(work, id), state: selected_ids ? "adjusted" : "adopted" });
}

function markApplied(work: WorkContext, plan_id: string, suggestion_id: string, todo: Todo): Todo {
  const { applied_ids = [], created_todo_ids, ...plan } = requirePlan(work, plan_id);
  savePlan(work, {
    ...plan,
    applied_ids: [...applied_ids, suggestion_id],
    created_todo_ids: [...new Set([...created_todo_ids, todo.id])],
  });
  return todo;
}
