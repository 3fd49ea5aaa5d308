import type { Actor } from "@plenvaro/contracts";
import { UNCLAIMED_OWNER, WorkError, type Todo, type Work } from "@plenvaro/work";

/** One that the actor may not see is as missing as one that doesn't exist. */
export function visibleTodo(work: Work, actor: Actor, id: string): Todo {
  const todo = work.requireTodo(id);
  if (maySeeTodo(actor, todo)) return todo;
  throw new WorkError("not_found", "没有这条待办");
}

export function maySeeTodo({ person_id }: Actor, todo: Todo): boolean {
  const isOffered = todo.handoff?.state === "offered" && todo.handoff.to === person_id;
  return todo.owner === UNCLAIMED_OWNER || worksOn(todo, person_id) || isOffered;
}

/** For its owner, and those who work with them. */
export function changeableTodo(work: Work, actor: Actor, id: string): Todo {
  const todo = visibleTodo(work, actor, id);
  return worksOn(todo, actor.person_id) ? todo : notOwner(todo);
}

export function ownTodo(work: Work, actor: Actor, id: string): Todo {
  const todo = visibleTodo(work, actor, id);
  return todo.owner === actor.person_id ? todo : notOwner(todo);
}

function worksOn({ owner, claim }: Todo, person_id: string): boolean {
  return owner === person_id || claim?.collaborators.includes(person_id) === true;
}

function notOwner({ owner }: Todo): never {
  throw new WorkError("forbidden", "这条不是你的", { reason: "not_owner", owner });
}
