import type { EventActor } from "@plenvaro/contracts";
import { requireMatter, save, update } from "../matters/matters.ts";
import { appendEvent } from "../matters/timeline.ts";
import type { Handoff } from "../records/handoff.ts";
import type { Matter } from "../records/matter.ts";
import type { Todo } from "../records/todo.ts";
import { noteInMatter, putTodo, requireTodo, saveTodo } from "../todos/todos.ts";
import type { WorkContext } from "../work-context.ts";

/** What can be handed to a colleague. */
export type HandoffObject = Matter | Todo;

export interface HandoffRef {
  kind: "matter" | "todo";
  id: string;
}

/** A person's name, for the lines of a timeline. */
export type PersonLabel = (person_id: string) => string;

/** One step of a handoff, as people and the event log are told of it. */
export interface HandoffStep {
  line: string;
  actor: EventActor;
  event: `handoff.${Handoff["state"]}`;
}

export const BY_ID: PersonLabel = (person_id) => person_id;

export function isMatter(object: HandoffObject): object is Matter {
  return "context" in object;
}

export function refOf(object: HandoffObject): HandoffRef {
  return { kind: isMatter(object) ? "matter" : "todo", id: object.id };
}

export function requireObject(work: WorkContext, { kind, id }: HandoffRef): HandoffObject {
  return kind === "matter" ? requireMatter(work, id) : requireTodo(work, id);
}

/** A todo's line stands in the timeline of its matter, and so has to say which todo it is about. */
export function lineAbout(object: HandoffObject, line: string): string {
  return isMatter(object) ? line : `「${object.title}」${line}`;
}

/** Stores the object with its line, and gives it as it then is. */
export function recordStep(
  work: WorkContext,
  object: HandoffObject,
  handoff: Handoff,
  step: HandoffStep,
): HandoffObject {
  const { line, actor, event } = step;
  const ref = refOf(object);
  return work.atomically(() => {
    if (isMatter(object)) {
      update(work, { ...object, handoff });
      appendEvent(work, object.id, { kind: "status", text: line, actor });
    } else {
      noteInMatter(work, saveTodo(work, { ...object, handoff }), line, actor);
    }
    const payload = { object: ref.kind, from: handoff.from, to: handoff.to };
    work.emit({ type: event, subject: { type: ref.kind, id: ref.id }, actor, payload });
    return requireObject(work, ref);
  });
}

/** For bookkeeping that is no change of the work: `updated_at` stays. */
export function markHandoff(work: WorkContext, object: HandoffObject, handoff: Handoff): void {
  if (isMatter(object)) save(work, { ...object, handoff });
  else putTodo(work, { ...object, handoff });
}
