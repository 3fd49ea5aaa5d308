import type { EventActor } from "@plenvaro/contracts";
import { cleanTitle, given, type Loose } from "../records/fields.ts";
import { claimOf, type Period, type Todo } from "../records/todo.ts";
import type { WorkContext } from "../work-context.ts";
import { WorkError } from "../work-error.ts";
import { checkedSlot, checkedTime } from "./dates.ts";
import { deriveHorizon } from "./horizon.ts";
import { emitAbout, noteInMatter, requireTodo, saveTodo } from "./todos.ts";

type Removable = "note" | "goal_id" | "due" | "scheduled";

/** Null removes a member. */
export type TodoPatch = Loose<
  Partial<Pick<Todo, "title" | "status" | "horizon">> & { [Name in Removable]?: Todo[Name] | null }
>;

/** `by` is the person who changes it. A new date moves the horizon with it, unless the patch names one. */
export function updateTodo(work: WorkContext, id: string, patch: TodoPatch, by: string): Todo {
  const before = requireTodo(work, id);
  if (patch.status === "done" && before.handoff?.state === "offered") {
    throw new WorkError("conflict", "这条正在交给同事，先撤回再完成", {
      reason: "handoff_pending",
      to: before.handoff.to,
    });
  }
  // Runs before the atomic step, so a date or title that is rejected throws with nothing written.
  const changed = patched(work, before, patch);
  const actor: EventActor = { kind: "person", id: by };
  return work.atomically(() => {
    const todo = saveActiveTodo(work, changed);
    if (todo.status === "done" && before.status !== "done") noteInMatter(work, todo, `「${todo.title}」做完了`, actor);
    emitUpdated(work, todo, actor);
    return todo;
  });
}

/** Null takes it off the calendar. */
export function schedule(work: WorkContext, id: string, scheduled: Period | null, by: string): Todo {
  return updateTodo(work, id, { scheduled }, by);
}

/** Records a card that was raised for the todo. */
export function linkTodoCard(work: WorkContext, id: string, card_id: string): Todo {
  const todo = requireTodo(work, id);
  return todo.cards.includes(card_id) ? todo : saveActiveTodo(work, { ...todo, cards: [...todo.cards, card_id] });
}

/** Stores a todo on which somebody has just worked. The idle sweep begins to count again. */
export function saveActiveTodo(work: WorkContext, todo: Todo): Todo {
  if (todo.claim?.claimed_at === undefined) return saveTodo(work, todo);
  const { reminded_at: _reminded, ...claim } = todo.claim;
  return saveTodo(work, { ...todo, claim: { ...claim, active_at: work.now() } });
}

export function emitUpdated(work: WorkContext, todo: Todo, actor: EventActor): void {
  const { owner, status } = todo;
  emitAbout(work, todo, "todo.updated", actor, { owner, status, collaborators: claimOf(todo).collaborators.length });
}

function patched(work: WorkContext, { note, goal_id, due, scheduled, ...todo }: Todo, patch: TodoPatch): Todo {
  const local = work.localNow();
  const dates = given({
    due: replaced(due, patch.due, (time) => checkedTime(time, work.offsetAt)),
    scheduled: replaced(scheduled, patch.scheduled, (slot) => checkedSlot(slot, work.offsetAt)),
  });
  // Only a new date derives a horizon. Null is falsy, so taking a date away keeps the old horizon
  // and its `horizon_at`. The derivation sees both dates, including one that the patch didn't
  // touch.
  const horizon = patch.horizon ?? (patch.due || patch.scheduled ? deriveHorizon(dates, local) : undefined);
  return {
    ...todo,
    ...given({ note: replaced(note, patch.note), goal_id: replaced(goal_id, patch.goal_id) }),
    ...dates,
    ...(horizon && { horizon, horizon_at: local.now }),
    title: cleanTitle(patch.title ?? todo.title),
    status: patch.status ?? todo.status,
  };
}

/**
 * For an old value A, undefined keeps A without checking it again, null yields undefined, and B is
 * checked and takes its place.
 */
function replaced<Value>(old: Value | undefined, next: Value | null | undefined, check = (value: Value) => value) {
  if (next === null) return undefined;
  return next === undefined ? old : check(next);
}
