import type { EventActor, JsonObject } from "@plenvaro/contracts";
import { addParticipant, getMatter } from "../matters/matters.ts";
import { given } from "../records/fields.ts";
import { type Claim, claimOf, type Todo, UNCLAIMED_OWNER, UNFINISHED } from "../records/todo.ts";
import type { WorkContext } from "../work-context.ts";
import { WorkError } from "../work-error.ts";
import { emitUpdated } from "./changes.ts";
import { requireDistinct } from "./in-progress.ts";
import { createTodo, emitAbout, noteInMatter, putTodo, requireTodo, saveTodo, type TodoInput } from "./todos.ts";

/**
 * There is no owner to name, since pooling decides it.
 */
export type PoolInput = Omit<TodoInput, "owner"> & { similar_to?: readonly string[] | undefined };

export interface PoolItem extends Pick<Todo, "title" | "source" | "note" | "position_id" | "matter_id" | "due"> {
  todo_id: string;
  pooled_at: string;
  recycled: number;
  similar_to: string[];
  /** On a todo that is not in the pool, but offered to the reader. */
  offered_by?: string;
}

export interface Claimant {
  person_id: string;
  /** The assignment under which they take it. */
  position_id?: string | undefined;
  /** Why it is not the work that a colleague is already doing. */
  distinct_reason?: string | undefined;
}

/**
 * The actor for what the pool does by itself. Claiming and joining are recorded under the person
 * instead.
 */
const CLAIM_POOL: EventActor = { kind: "system", id: "work.claim_pool" };

export function poolTodo(work: WorkContext, { similar_to, ...input }: PoolInput): Todo {
  const soleOwner = work.soleOwner?.();
  if (soleOwner !== undefined) return ownPooled(work, input, soleOwner, similar_to);
  return work.atomically(() => {
    const claim = pooledClaim(work.now(), 0, similar_to);
    const todo = putTodo(work, { ...createTodo(work, { ...input, owner: UNCLAIMED_OWNER }), claim });
    noteInMatter(work, todo, `「${todo.title}」进了待认领池，等人认`, CLAIM_POOL);
    emitPooled(work, todo, {});
    return todo;
  });
}

/** The claim still shows afterwards that the todo came by way of the pool. */
export function ownPooled(
  work: WorkContext,
  input: Omit<TodoInput, "owner">,
  owner: string,
  similar_to?: readonly string[],
): Todo {
  const now = work.now();
  return work.atomically(() => {
    const claim = claimedBy({ claim: pooledClaim(now, 0, similar_to) }, owner, now);
    const todo = putTodo(work, { ...createTodo(work, { ...input, owner }), claim });
    joinMatterOf(work, todo, owner);
    noteInMatter(work, todo, `「${todo.title}」记到了你的待办里`, CLAIM_POOL);
    emitPooled(work, todo, { sole_owner: true });
    return todo;
  });
}

/** What anybody may claim and, given a person, the todos that are offered to them. */
export function listPool({ store, workspace_id }: WorkContext, person_id?: string): PoolItem[] {
  const unclaimed = store.listTodos({ workspace_id, owner: UNCLAIMED_OWNER, status: UNFINISHED });
  const offered =
    person_id === undefined ? [] : store.listHandedTodos({ workspace_id, state: "offered", to: person_id });
  return [...unclaimed, ...offered].map(poolItemOf);
}

export function poolItemOf(todo: Todo): PoolItem {
  const { id, title, source, note, position_id, matter_id, due } = todo;
  const { pooled_at = todo.created_at, recycled, similar_to = [], offered_by } = claimOf(todo);
  const optional = given({ note, position_id, matter_id, due, offered_by });
  return { todo_id: id, title, source, pooled_at, recycled, similar_to, ...optional };
}

/** The first to ask gets it. A todo that is offered to somebody is taken with `acceptHandoff`. */
export function claimTodo(work: WorkContext, id: string, { person_id, position_id, distinct_reason }: Claimant): Todo {
  const todo = requireTodo(work, id);
  if (todo.owner === person_id) return todo;
  if (todo.owner !== UNCLAIMED_OWNER) {
    throw new WorkError("conflict", "这条已经有人认领了", { reason: "already_claimed", owner: todo.owner });
  }
  const distinct = requireDistinct(work, { ...todo, owner: person_id }, distinct_reason);
  // `distinct` is spread last, so a reason given now replaces one kept from the earlier claim.
  const claim = { ...claimedBy(todo, person_id, work.now()), ...distinct };
  const actor: EventActor = { kind: "person", id: person_id };
  return work.atomically(() => {
    const claimed = saveTodo(work, { ...todo, ...given({ position_id }), owner: person_id, claim });
    joinMatterOf(work, claimed, person_id);
    noteInMatter(work, claimed, `「${todo.title}」有人认了`, actor);
    emitAbout(work, claimed, "todo.claimed", actor, { owner: person_id });
    return claimed;
  });
}

export function addCollaborator(work: WorkContext, id: string, person_id: string): Todo {
  const todo = requireTodo(work, id);
  const claim = claimOf(todo);
  // The owner can't be a collaborator too, and nobody is listed twice. Either case returns without
  // a write.
  if (todo.owner === person_id || claim.collaborators.includes(person_id)) return todo;
  return work.atomically(() => {
    const joined = saveTodo(work, { ...todo, claim: { ...claim, collaborators: [...claim.collaborators, person_id] } });
    joinMatterOf(work, joined, person_id);
    emitUpdated(work, joined, { kind: "person", id: person_id });
    return joined;
  });
}

/** The claim after that person has taken the todo. */
export function claimedBy(todo: Pick<Todo, "claim">, person_id: string, at: string): Claim {
  const { collaborators, recycled, pooled_at, similar_to, distinct_reason } = claimOf(todo);
  return {
    state: "claimed",
    collaborators: collaborators.filter((id) => id !== person_id),
    recycled,
    claimed_at: at,
    claimed_by: person_id,
    ...given({ pooled_at, similar_to, distinct_reason }),
  };
}

export function pooledClaim(pooled_at: string, recycled: number, similar_to: readonly string[] = []): Claim {
  // False when there is nothing similar, and spreading false adds no member. Otherwise the ids are
  // copied, so the claim doesn't share the caller's array.
  const similar = similar_to.length > 0 && { similar_to: [...similar_to] };
  return { state: "unclaimed", collaborators: [], recycled, pooled_at, ...similar };
}

export function joinMatterOf(work: WorkContext, { matter_id }: Todo, person_id: string): void {
  if (matter_id !== undefined && getMatter(work, matter_id)) addParticipant(work, matter_id, person_id);
}

function emitPooled(work: WorkContext, todo: Todo, more: JsonObject): void {
  const { source, position_id } = todo;
  const similar_to = claimOf(todo).similar_to?.length ?? 0;
  // `more` comes last, so its members win over those of the same name.
  emitAbout(work, todo, "todo.pooled", CLAIM_POOL, { source, similar_to, ...given({ position_id }), ...more });
}
