import type { RecordRef } from "@plenvaro/contracts";
import { listMatters } from "../matters/matters.ts";
import { given } from "../records/fields.ts";
import { cleanReason } from "../records/handoff.ts";
import type { Matter } from "../records/matter.ts";
import { type Claim, type Todo, UNCLAIMED_OWNER, UNFINISHED } from "../records/todo.ts";
import type { WorkContext } from "../work-context.ts";
import { WorkError } from "../work-error.ts";
import { collisionReason, findInProgressSimilar, type InProgressItem, type SimilarCandidate } from "./collisions.ts";
import type { TodoInput } from "./todos.ts";

export type InProgressScope = { scope?: "workspace" } | { scope: "person"; person_id: string };

/** Whoever is refused may have no right to see it. So it has no title, and no similarity to guess the title by. */
export type RefusedCandidate = Pick<SimilarCandidate, "id" | "owner" | "item_kind" | "keys"> & { reason: string };

/** Only the most recently active matters count, so that the test for a collision doesn't grow with the years. */
const MATTERS_COUNTED = 500;
const CANDIDATES_SHOWN = 5;

/** The unfinished todos that have an owner, then the matters that somebody has in hand. */
export function inProgress(work: WorkContext, scope: InProgressScope = {}): InProgressItem[] {
  const person = scope.scope === "person" ? scope.person_id : undefined;
  const todos = work.store.listTodos({ workspace_id: work.workspace_id, owner: person, status: UNFINISHED });
  const matters = listMatters(work, {
    status: ["open", "waiting"],
    archived: false,
    asks: false,
    participant: person,
    limit: MATTERS_COUNTED,
  });
  return [...todos.map(itemOfTodo), ...matters.flatMap((matter) => itemOfMatter(matter) ?? [])].filter(
    ({ owner }) => owner !== UNCLAIMED_OWNER && (person === undefined || owner === person),
  );
}

/**
 * Refuses a todo that resembles the work of somebody other than its owner, unless a reason says why it is distinct.
 * Gives what its claim has to record of that.
 */
export function requireDistinct(
  work: WorkContext,
  todo: TodoInput,
  reason: string | undefined,
): Pick<Claim, "distinct_reason"> {
  const distinct_reason = cleanReason(reason);
  if (distinct_reason !== undefined) return { distinct_reason };
  const { title, note, position_id, matter_id, parent_id } = todo;
  const similar = findInProgressSimilar({
    subject: { title, note, position_id, refs: refsOf(todo), item_kind: "todo", at: work.now() },
    pool: inProgress(work).filter(({ owner }) => owner !== todo.owner),
    exclude_ids: [matter_id, parent_id].filter((id) => id !== undefined),
    tz_offset_minutes: work.tz_offset_minutes,
  });
  if (similar.length === 0) return {};
  throw new WorkError("conflict", "同事已经在做类似的事了；确实不是同一件，就写一句区别在哪", {
    reason: "similar_in_progress",
    candidates: similar.slice(0, CANDIDATES_SHOWN).map(shownCandidate),
  });
}

function shownCandidate(candidate: SimilarCandidate): RefusedCandidate {
  const { id, owner, item_kind, keys } = candidate;
  return { id, owner, ...given({ item_kind }), keys, reason: collisionReason(candidate) };
}

/** Its matter is no such reference: the todos of one matter are different steps, not duplicates. */
function refsOf({ origin }: Pick<TodoInput, "origin">): RecordRef[] {
  return origin?.card_id === undefined ? [] : [{ type: "approval_item", id: origin.card_id }];
}

function itemOfTodo(todo: Todo): InProgressItem {
  const { id, title, owner, position_id } = todo;
  const times = { started_at: todo.claim?.claimed_at ?? todo.created_at, last_activity: todo.updated_at };
  return { id, title, owner, refs: refsOf(todo), ...times, ...given({ position_id }), item_kind: "todo" };
}

/** A matter is in the hands of whoever its last handoff left it with, else of its first participant. */
function itemOfMatter({ id, title, handoff, context, position_id, created_at }: Matter): InProgressItem | undefined {
  const owner = handoff?.state === "accepted" ? handoff.to : (handoff?.from ?? context.participants[0]);
  if (owner === undefined) return undefined;
  const times = { started_at: created_at, last_activity: context.last_activity };
  return { id, title, owner, refs: context.pinned, ...times, ...given({ position_id }), item_kind: "matter" };
}
