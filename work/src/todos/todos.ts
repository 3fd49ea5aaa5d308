import type { EventActor, JsonObject } from "@plenvaro/contracts";
import { getMatter, requireMatter } from "../matters/matters.ts";
import { appendEvent } from "../matters/timeline.ts";
import { cleanTitle, given, type Loose } from "../records/fields.ts";
import { type Todo, UNFINISHED } from "../records/todo.ts";
import type { TodoFilter } from "../store/filters.ts";
import type { WorkContext } from "../work-context.ts";
import { WorkError } from "../work-error.ts";
import { checkedSlot, checkedTime } from "./dates.ts";
import { deriveHorizon, type Inbox, inboxOf, type TodoView, todoViewOf } from "./horizon.ts";

type Details = "note" | "position_id" | "goal_id" | "parent_id" | "matter_id" | "anchor" | "due" | "scheduled";

export type TodoInput = Loose<
  Pick<Todo, "title" | "owner" | "origin" | Details> & Partial<Pick<Todo, "horizon" | "source">>
>;

/**
 * A child without an owner gets the parent's.
 */
export type ChildTodoInput = Omit<TodoInput, "owner" | "parent_id"> & { owner?: string | undefined };

export function createTodo(work: WorkContext, input: TodoInput): Todo {
  const { owner, note, position_id, goal_id, parent_id, matter_id, anchor, origin, due, scheduled } = input;
  if (matter_id !== undefined) requireMatter(work, matter_id);
  if (parent_id !== undefined) requireTodo(work, parent_id);
  const local = work.localNow();
  const dates = given({
    due: due === undefined ? undefined : checkedTime(due, work.offsetAt),
    scheduled: scheduled && checkedSlot(scheduled, work.offsetAt),
  });
  // The horizon comes from the checked dates. A bare date of today is already its local midnight
  // here, which lies before the end of the day, so it gives "today".
  return putTodo(work, {
    id: work.newId("todo"),
    workspace_id: work.workspace_id,
    title: cleanTitle(input.title),
    owner,
    ...given({ note, position_id, goal_id, parent_id, matter_id, origin }),
    ...(anchor !== undefined && { anchor }),
    ...dates,
    horizon: input.horizon ?? deriveHorizon(dates, local),
    horizon_at: local.now,
    status: "open",
    source: input.source ?? "manual",
    cards: [],
    created_at: local.now,
    updated_at: local.now,
  });
}

export function getTodo({ store, workspace_id }: WorkContext, id: string): Todo | undefined {
  const todo = store.getTodo(id);
  return todo?.workspace_id === workspace_id ? todo : undefined;
}

export function requireTodo(work: WorkContext, id: string): Todo {
  const todo = getTodo(work, id);
  if (!todo) throw new WorkError("not_found", "没有这条待办");
  return todo;
}

/** `horizon` means the effective one, which the store doesn't know. */
export function listTodos(work: WorkContext, filter: Omit<TodoFilter, "workspace_id"> = {}): TodoView[] {
  const { horizon, limit, ...stored } = filter;
  const local = work.localNow();
  return work.store
    .listTodos({ ...stored, workspace_id: work.workspace_id, limit: horizon ? undefined : limit })
    .map((todo) => todoViewOf(todo, local))
    .filter((view) => horizon?.includes(view.horizon) ?? true)
    .slice(0, limit);
}

export function inbox(work: WorkContext, owner?: string): Inbox {
  return inboxOf(work.store.listTodos({ workspace_id: work.workspace_id, owner, status: UNFINISHED }), work.localNow());
}

/** Makes all children or none. The parent stays as it is. */
export function splitTodo(
  work: WorkContext,
  parent_id: string,
  inputs: readonly ChildTodoInput[],
): { parent: Todo; children: Todo[] } {
  const parent = requireTodo(work, parent_id);
  if (inputs.length === 0) throw new WorkError("invalid_input", "拆分至少要给一条子待办");
  const { owner, goal_id, position_id, matter_id } = parent;
  const inherited = { owner, source: "plan", goal_id, position_id, matter_id };
  // A child's own fields win over the inherited ones, but `parent_id` comes last and can't be
  // overridden. If the third child has a bad date, the first two are rolled back.
  const children = work.atomically(() =>
    inputs.map((child) => createTodo(work, { ...inherited, ...given(child), parent_id })),
  );
  return { parent, children };
}

export function putTodo({ store }: WorkContext, todo: Todo): Todo {
  store.putTodo(todo);
  return todo;
}

/** Stores the todo as changed now. Its horizon keeps its age, for which `updated_at` may have stood in. */
export function saveTodo(work: WorkContext, todo: Todo): Todo {
  // A "today" set on Monday without `horizon_at` and saved on Wednesday gets Monday's time, so it
  // doesn't become today's again. Whoever changes the horizon has to set `horizon_at` too.
  return putTodo(work, { ...todo, horizon_at: todo.horizon_at ?? todo.updated_at, updated_at: work.now() });
}

/** Writes a line about the todo into its matter, if it has one that still exists. */
export function noteInMatter(work: WorkContext, { id, matter_id }: Todo, text: string, actor: EventActor): void {
  if (matter_id === undefined || !getMatter(work, matter_id)) return;
  appendEvent(work, matter_id, { kind: "todo", text, actor, todo_id: id });
}

export function emitAbout(work: WorkContext, todo: Todo, type: string, actor: EventActor, payload: JsonObject): void {
  // Inside `work.atomically` the event waits for the end of the transaction, elsewhere it goes out
  // at once.
  work.emit({ type, subject: { type: "todo", id: todo.id }, actor, payload: { title: todo.title, ...payload } });
}
