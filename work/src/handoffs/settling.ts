import type { EventActor } from "@plenvaro/contracts";
import { unarchive } from "../matters/archiving.ts";
import { withContext } from "../matters/matters.ts";
import { given, type Loose } from "../records/fields.ts";
import { cleanReason, type Handoff } from "../records/handoff.ts";
import type { Matter } from "../records/matter.ts";
import { claimOf, type Todo } from "../records/todo.ts";
import { emitUpdated } from "../todos/changes.ts";
import { claimedBy, joinMatterOf } from "../todos/claim-pool.ts";
import { requireTodo, saveTodo } from "../todos/todos.ts";
import type { WorkContext } from "../work-context.ts";
import { WorkError } from "../work-error.ts";
import { BY_ID, isMatter, lineAbout, recordStep, refOf, requireObject } from "./objects.ts";
import type { HandoffObject, HandoffRef, HandoffStep, PersonLabel } from "./objects.ts";

type Settlement = Loose<Pick<Handoff, "state" | "reason" | "position_id" | "cards_moved" | "dispatched">>;

interface Answer {
  person: string;
  label?: PersonLabel | undefined;
}

/** `position_id` is the receiver's assignment. The role and template of that assignment refile a matter. */
export type Acceptance = Answer &
  Loose<Pick<Handoff, "position_id" | "dispatched"> & Pick<Matter, "role_id" | "position_template_id">> & {
    /** The cards that go along. Moving them is for the caller, who finds them in the store's `cardMoves`. */
    card_ids?: readonly string[] | undefined;
  };

/**
 * Stands as the actor when an offer lapses, since no person took that step.
 */
const HANDOFF: EventActor = { kind: "system", id: "work.handoff" };

/**
 * Guards both accepting and declining. The state is tested before the person, so a settled offer
 * gives `conflict` even to somebody it was never meant for.
 */
export function pendingFor(work: WorkContext, ref: HandoffRef, person: string): Handoff {
  const { handoff } = requireObject(work, ref);
  if (handoff?.state !== "offered") {
    const details = { reason: "not_offered", ...given({ state: handoff?.state }) };
    throw new WorkError("conflict", "这件事已经不在等你接了", details);
  }
  if (handoff.to !== person) throw new WorkError("forbidden", "这件事不是交给你的", { reason: "not_offered_to_you" });
  return handoff;
}

export function acceptHandoff(work: WorkContext, ref: HandoffRef, acceptance: Acceptance): HandoffObject {
  const { person, label = BY_ID, position_id, card_ids, dispatched } = acceptance;
  const cards_moved = card_ids?.length;
  const pending = pendingFor(work, ref, person);
  const handoff = settleHandoff(pending, work.now(), { state: "accepted", position_id, cards_moved, dispatched });
  const object = requireObject(work, ref);
  const line = lineAbout(
    object,
    dispatched ? `${label(pending.from)} 派给了 ${label(person)}` : `${label(person)} 接下了`,
  );
  // A dispatch is recorded as the offerer's act: the line and the actor both name `pending.from`.
  // Otherwise both name the receiver.
  const actor: EventActor = { kind: "person", id: dispatched ? pending.from : person };
  // The card moves, the unarchiving, the new holder and the settled handoff belong in one unit, as
  // they would contradict each other if only some were stored.
  return work.atomically(() => {
    for (const card_id of card_ids ?? []) {
      work.store.cardMoves.add(work.workspace_id, { card_id, from: pending.from, to: person });
    }
    // The matter that `unarchive` gives back has to be used. `object` was read before it, and
    // storing that copy would bring `archived_at` back.
    const taken = isMatter(object)
      ? takeMatter(unarchive(work, object.id, "handoff", person), acceptance)
      : takeTodo(work, object, person, position_id);
    // Neither `takeMatter` nor `takeTodo` stores the object that it builds; that happens here.
    return recordStep(work, taken, handoff, { line, actor, event: "handoff.accepted" });
  });
}

export function declineHandoff(
  work: WorkContext,
  ref: HandoffRef,
  { person, reason, label = BY_ID }: Answer & { reason?: string | undefined },
): HandoffObject {
  const handoff = settleHandoff(pendingFor(work, ref, person), work.now(), { state: "declined", reason });
  // Uses `handoff.reason`, which has been through `cleanReason`, so the timeline and the record
  // give the same words.
  const line = `${label(person)} 没接${handoff.reason ? `：${handoff.reason}` : ""}`;
  const actor: EventActor = { kind: "person", id: person };
  return endHandoff(work, requireObject(work, ref), handoff, { line, actor, event: "handoff.declined" });
}

/** Closing the receiver's card is for the caller. */
export function withdrawHandoff(work: WorkContext, ref: HandoffRef, by: string): HandoffObject {
  const object = requireObject(work, ref);
  // `pendingFor` does not fit here, because it lets only the receiver through, and withdrawing is
  // for the offerer.
  const pending = object.handoff;
  if (pending?.state !== "offered")
    throw new WorkError("conflict", "这件事没在交，不用撤回", { reason: "not_offered" });
  if (pending.from !== by) throw new WorkError("forbidden", "只有交出去的人能撤回", { reason: "not_offerer" });
  const handoff = settleHandoff(pending, work.now(), { state: "withdrawn" });
  const actor: EventActor = { kind: "person", id: by };
  return endHandoff(work, object, handoff, { line: "撤回了，没交出去", actor, event: "handoff.withdrawn" });
}

/** Returns overdue offers. Gives them as they were while pending, so that the caller can close their cards. */
export function expireHandoffs(work: WorkContext, label = BY_ID): { ref: HandoffRef; handoff: Handoff }[] {
  const { store, workspace_id } = work;
  const pending = { workspace_id, state: "offered" } as const;
  // One time for the whole sweep, so all offers returned by it share the same `decided_at`.
  const now = work.now();
  return [...store.listHandedMatters(pending), ...store.listHandedTodos(pending)].flatMap((object) => {
    const { handoff, status } = object;
    // The moment of expiry already counts: an offer that expires at 10:00 is returned by a sweep
    // at 10:00, but not by one at 9:59.
    const isOverdue = Date.parse(handoff?.expires_at ?? "") <= Date.parse(now);
    // An overdue offer on finished work is left as it is.
    if (!handoff || !isOverdue || status === "closed" || status === "done") return [];
    const line = lineAbout(object, `${label(handoff.to)} 一直没接，自动退回给 ${label(handoff.from)}`);
    const returned = settleHandoff(handoff, now, { state: "returned" });
    endHandoff(work, object, returned, { line, actor: HANDOFF, event: "handoff.returned" });
    return [{ ref: refOf(object), handoff }];
  });
}

/** Gives a todo to a successor without asking them, as when its owner leaves. A pending offer is withdrawn first. */
export function reassignTodo(
  work: WorkContext,
  id: string,
  { to, position_id, by }: { to: string; position_id?: string | undefined; by: string },
): Todo {
  const { handoff } = requireTodo(work, id);
  return work.atomically(() => {
    // Withdrawn in the name of `handoff.from`, because `withdrawHandoff` refuses everyone but the
    // offerer, and `by` may be someone else.
    if (handoff?.state === "offered") withdrawHandoff(work, { kind: "todo", id }, handoff.from);
    const todo = saveTodo(work, takeTodo(work, requireTodo(work, id), to, position_id));
    emitUpdated(work, todo, { kind: "person", id: by });
    return todo;
  });
}

function settleHandoff(pending: Handoff, decided_at: string, { reason, dispatched, ...outcome }: Settlement): Handoff {
  const settled = { ...pending, ...given({ ...outcome, reason: cleanReason(reason) }), decided_at };
  // `seen` is the offerer's mark, so a dispatch is no news to them. The receiver's `seen_to` is
  // not set here.
  return dispatched ? { ...settled, dispatched, seen: true } : settled;
}

/** The object stays with the offerer. */
function endHandoff(work: WorkContext, object: HandoffObject, handoff: Handoff, step: HandoffStep): HandoffObject {
  if (isMatter(object)) return recordStep(work, object, handoff, step);
  const { offered_to: _to, offered_by: _by, offered_at: _at, ...claim } = claimOf(object);
  return recordStep(work, { ...object, claim: { ...claim, state: "claimed" } }, handoff, step);
}

/** The old assignment is the offerer's, so it goes even when the receiver names none. */
function takeMatter({ position_id: _offerers, ...matter }: Matter, acceptance: Acceptance): Matter {
  const { person, position_id, role_id, position_template_id } = acceptance;
  // The receiver may already take part, so duplicates are dropped: [a, b] with b stays [a, b], and
  // with c becomes [a, b, c]. The offerer is not removed.
  const participants = [...new Set([...matter.context.participants, person])];
  return withContext({ ...matter, ...given({ position_id, role_id, position_template_id }) }, { participants });
}

function takeTodo(work: WorkContext, todo: Todo, owner: string, position_id: string | undefined): Todo {
  const { position_id: _offerers, ...rest } = todo;
  joinMatterOf(work, todo, owner);
  return { ...rest, ...given({ position_id }), owner, claim: claimedBy(todo, owner, work.now()) };
}
