import { offer, type Offer } from "../handoffs/offering.ts";
import { claimOf, type Todo } from "../records/todo.ts";
import type { WorkContext } from "../work-context.ts";
import { requireDistinct } from "./in-progress.ts";
import { createTodo, putTodo, requireTodo, type TodoInput } from "./todos.ts";

export interface TodoAuthor extends Pick<Offer, "days" | "label"> {
  by: string;
  /** Why it is not the work that a colleague is already doing. */
  distinct_reason?: string | undefined;
}

/**
 * A todo that a person writes by hand. Unlike `createTodo` it is refused when a colleague is doing the like. One that
 * is meant for somebody else stays the author's, and is offered to them.
 */
export function addTodo(work: WorkContext, input: TodoInput, { by, distinct_reason, ...terms }: TodoAuthor): Todo {
  const distinct = requireDistinct(work, input, distinct_reason);
  return work.atomically(() => {
    const todo = createTodo(work, { ...input, owner: by });
    if (distinct.distinct_reason) putTodo(work, { ...todo, claim: { ...claimOf(todo), ...distinct } });
    if (input.owner !== by) offer(work, { kind: "todo", id: todo.id }, { from: by, to: input.owner, ...terms });
    return requireTodo(work, todo.id);
  });
}
