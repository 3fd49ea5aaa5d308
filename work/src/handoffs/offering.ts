import type { EventActor } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { utcTime } from "../local-time.ts";
import { revealQuick } from "../matters/asks.ts";
import { given } from "../records/fields.ts";
import { assertNotHandingOff, cleanReason, type Handoff } from "../records/handoff.ts";
import { claimOf, type Todo } from "../records/todo.ts";
import { emitAbout, requireTodo } from "../todos/todos.ts";
import type { WorkContext } from "../work-context.ts";
import { WorkError } from "../work-error.ts";
import { BY_ID, isMatter, lineAbout, markHandoff, recordStep, requireObject } from "./objects.ts";
import type { HandoffObject, HandoffRef, PersonLabel } from "./objects.ts";

export interface Offer {
  from: string;
  to: string;
  note?: string | undefined;
  /** How long it stays open. */
  days?: number | undefined;
  label?: PersonLabel | undefined;
}

export const DEFAULT_HANDOFF_DAYS = 3;

/** Nothing changes hands until the colleague accepts. Whether `from` may offer a matter is for the caller to know. */
export function offer(work: WorkContext, ref: HandoffRef, terms: Offer): HandoffObject {
  const { from, to, days = DEFAULT_HANDOFF_DAYS, label = BY_ID } = terms;
  const object = requireOfferable(work, ref, terms);
  const at = work.now();
  const note = cleanReason(terms.note);
  // A day is a span of 24 hours here. With the default of 3, an offer made on Monday at 10:00 UTC
  // expires on Thursday at 10:00 UTC.
  const expires_at = utcTime(Date.parse(at) + days * DAY_MS);
  const handoff: Handoff = { from, to, state: "offered", at, expires_at, ...given({ note }) };
  const actor: EventActor = { kind: "person", id: from };
  const line = lineAbout(object, `${label(from)} 想交给 ${label(to)}${note ? `：${note}` : ""}`);
  return work.atomically(() => {
    // A quick question is in no list, so the receiver would never find it.
    const offered: HandoffObject = isMatter(object)
      ? revealQuick(work, object.id, actor)
      : {
          ...object,
          claim: { ...claimOf(object), state: "offered", offered_to: to, offered_by: from, offered_at: at },
        };
    // `recordStep` writes the whole object, so it needs the matter that `revealQuick` gave back.
    // The `object` read earlier would store the `quick` mark again.
    return recordStep(work, offered, handoff, { line, actor, event: "handoff.offered" });
  });
}

export function transferTodo(
  work: WorkContext,
  id: string,
  { by, ...terms }: Omit<Offer, "from"> & { by: string },
): Todo {
  const todo = requireTodo(work, id);
  assertOwner(todo, by);
  if (terms.to === by) return todo;
  offer(work, { kind: "todo", id }, { ...terms, from: by });
  emitAbout(work, todo, "todo.transferred", { kind: "person", id: by }, { to: terms.to, from: by, reason: "transfer" });
  return requireTodo(work, id);
}

/** Changes nothing when the offer was settled while its card was being raised. */
export function attachHandoffCard(work: WorkContext, ref: HandoffRef, card_id: string): void {
  const object = requireObject(work, ref);
  if (object.handoff?.state === "offered") markHandoff(work, object, { ...object.handoff, card_id });
}

function requireOfferable(work: WorkContext, ref: HandoffRef, { from, to }: Offer): HandoffObject {
  const object = requireObject(work, ref);
  if (!isMatter(object)) assertOwner(object, from);
  if (from === to) throw new WorkError("invalid_input", "不能交给自己");
  assertNotHandingOff(object);
  if (object.status === "closed" || object.status === "done") {
    throw new WorkError("conflict", "这件事已经结束了，不用再交", { reason: "finished" });
  }
  return object;
}

function assertOwner({ owner }: Todo, person_id: string): void {
  if (owner !== person_id) throw new WorkError("forbidden", "只有主人能把这条转交出去", { reason: "not_owner", owner });
}
