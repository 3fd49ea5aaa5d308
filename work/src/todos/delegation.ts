import { createMatter } from "../matters/matters.ts";
import { run } from "../matters/runs.ts";
import { given } from "../records/fields.ts";
import { assertNotHandingOff } from "../records/handoff.ts";
import type { Todo } from "../records/todo.ts";
import type { WorkContext } from "../work-context.ts";
import { WorkError } from "../work-error.ts";
import { linkTodoCard, saveActiveTodo } from "./changes.ts";
import { requireTodo, saveTodo } from "./todos.ts";

export interface Delegation {
  assignment_id: string;
  /** The person for whom the run acts. */
  by: string;
  /** The todo's title and note, when absent. */
  brief?: string | undefined;
}

export interface MatterRun {
  matter_id: string;
  run_id: string;
}

type Outcome = Exclude<NonNullable<Todo["delegate"]>["state"], "running">;

/** Starts a run on the todo's matter. A todo without one gets one, and keeps it even if the start fails. */
export async function delegate(work: WorkContext, id: string, delegation: Delegation): Promise<Todo> {
  const { assignment_id, by } = delegation;
  const todo = requireDelegable(work, id);
  const brief = delegation.brief?.trim() || [todo.title, todo.note].filter(Boolean).join("\n");
  work.delegating.add(id);
  try {
    const matter_id = todo.matter_id ?? openMatterFor(work, todo, delegation);
    const started = await run(work, matter_id, { person_id: by, assignment_id, brief });
    const current = requireTodo(work, id);
    const status = current.status === "done" ? "done" : "doing";
    return saveActiveTodo(work, { ...current, status, delegate: { assignment_id, ...started, state: "running" } });
  } finally {
    work.delegating.delete(id);
  }
}

/** Stopping the run is for the caller. */
export function undelegate(work: WorkContext, id: string): Todo {
  return ended(work, requireTodo(work, id), "cancelled");
}

/** For every end of a run, also one that a kill brought about. Hearing of it again changes nothing. */
export function endDelegations(work: WorkContext, matterRun: MatterRun, outcome: Outcome): void {
  for (const todo of delegatedTo(work, matterRun)) ended(work, todo, outcome);
}

/** A card that a run raises is a card of the todo that was delegated to it. */
export function linkRunCard(work: WorkContext, matterRun: MatterRun, card_id: string): void {
  for (const { id } of delegatedTo(work, matterRun)) linkTodoCard(work, id, card_id);
}

function delegatedTo({ store, workspace_id }: WorkContext, { matter_id, run_id }: MatterRun): Todo[] {
  return store
    .listTodos({ workspace_id, matter_id })
    .filter((todo) => todo.delegate?.run_id === run_id && todo.delegate.state === "running");
}

/** After a run that completed, it is for the owner to say whether the todo is done. */
function ended(work: WorkContext, todo: Todo, state: Outcome): Todo {
  if (!todo.delegate) return todo;
  const status = todo.status === "doing" && state !== "done" ? "open" : todo.status;
  return saveTodo(work, { ...todo, status, delegate: { ...todo.delegate, state } });
}

function requireDelegable(work: WorkContext, id: string): Todo {
  const todo = requireTodo(work, id);
  assertNotHandingOff(todo);
  if (!work.startRun) throw new WorkError("conflict", "这里还不能让 AI 干活", { reason: "no_runtime" });
  if (todo.status === "done") throw new WorkError("conflict", "这条已经做完了", { reason: "finished" });
  if (todo.delegate?.state === "running" || work.delegating.has(id)) {
    throw new WorkError("conflict", "这条已经交给 AI 了，要重来先收回", { reason: "already_delegated" });
  }
  return todo;
}

function openMatterFor(work: WorkContext, todo: Todo, { assignment_id, by }: Delegation): string {
  const { title, goal_id } = todo;
  return work.atomically(() => {
    const placement = given({ position_id: assignment_id, goal_id });
    const { id } = createMatter(work, { kind: "todo", title, participants: [by], ...placement });
    saveTodo(work, { ...todo, matter_id: id });
    return id;
  });
}
