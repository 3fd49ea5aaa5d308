import { given } from "../records/fields.ts";
import { type Handoff, isDispatchNews, isOutcomeNews } from "../records/handoff.ts";
import type { HandoffFilter } from "../store/filters.ts";
import type { WorkContext } from "../work-context.ts";
import { type HandoffObject, type HandoffRef, isMatter, markHandoff, refOf, requireObject } from "./objects.ts";

export interface HandoffItem {
  ref: HandoffRef;
  title: string;
  handoff: Handoff;
  status: HandoffObject["status"];
  matter_id?: string;
  /** A matter's summary, or a todo's note. */
  summary?: string;
  due?: string;
}

/** Nothing for an object that was never offered. */
export function handoffItemOf(object: HandoffObject): HandoffItem | undefined {
  const { title, handoff, status } = object;
  if (!handoff) return undefined;
  const details = isMatter(object)
    ? { matter_id: object.id, summary: object.context.summary }
    : given({ matter_id: object.matter_id, summary: object.note, due: object.due });
  return { ref: refOf(object), title, handoff, status, ...details };
}

/** The newest offer first. */
export function handoffItems(work: WorkContext, parties: Omit<HandoffFilter, "workspace_id"> = {}): HandoffItem[] {
  // `workspace_id` comes last, so nothing in `parties` can point the query at another workspace.
  const filter = { ...parties, workspace_id: work.workspace_id };
  return [...work.store.listHandedMatters(filter), ...work.store.listHandedTodos(filter)]
    .flatMap((object) => handoffItemOf(object) ?? [])
    .sort((a, b) => Date.parse(b.handoff.at) - Date.parse(a.handoff.at));
}

/** What waits for this person's answer. */
export function handoffsTo(work: WorkContext, person: string): HandoffItem[] {
  return handoffItems(work, { to: person, state: "offered" });
}

/** Pending offers and outcomes not yet dismissed. */
export function handoffsFrom(
  work: WorkContext,
  person: string,
  { all }: { all?: boolean | undefined } = {},
): HandoffItem[] {
  // Without a state or news filter, pending, settled and already seen offers all stay in.
  if (all) return handoffItems(work, { from: person });
  return handoffItems(work, { from: person, is_news: true }).filter(({ handoff }) => isOutcomeNews(handoff));
}

export function handoffsDispatchedTo(work: WorkContext, person: string): HandoffItem[] {
  return handoffItems(work, { to: person, is_news: true }).filter(({ handoff }) => isDispatchNews(handoff));
}

/**
 * Each side has its own mark: `seen_to` for the receiver of a dispatch, `seen` for the offerer
 * once the offer is no longer pending. For anyone else the call changes nothing and throws
 * nothing.
 */
export function markHandoffSeen(work: WorkContext, ref: HandoffRef, person: string): void {
  const object = requireObject(work, ref);
  const { handoff } = object;
  if (!handoff) return;
  if (handoff.to === person && isDispatchNews(handoff)) markHandoff(work, object, { ...handoff, seen_to: true });
  else if (handoff.from === person && handoff.state !== "offered")
    markHandoff(work, object, { ...handoff, seen: true });
}
