import { referenceKey, type JsonObject, type RecordRef } from "@plenvaro/contracts";
import type { Attachment, MatterEvent } from "../records/matter-event.ts";
import type { Matter } from "../records/matter.ts";
import type { Todo } from "../records/todo.ts";
import type { TimelineFilter } from "../store/filters.ts";
import type { WorkContext } from "../work-context.ts";
import { saveActive } from "./archiving.ts";
import { requireMatter } from "./matters.ts";

export type MatterEventInput = Omit<MatterEvent, "id" | "matter_id" | "at"> & { at?: string };

export interface TimelinePage {
  /** The newest entries, the oldest of them first. */
  timeline: MatterEvent[];
  /** There are earlier ones. */
  has_more: boolean;
}

/** All that the screen of a matter shows. */
export interface MatterView extends TimelinePage {
  matter: Matter;
  todos: Todo[];
  /** The cards of its todos. */
  open_card_ids: string[];
  pinned_labels: { ref: RecordRef; label: string }[];
}

export interface MatterViewOptions {
  limit?: number | undefined;
  /**
   * May give undefined for a reference it has no name for; the view then shows the reference's
   * key.
   */
  label?: (ref: RecordRef) => string | undefined;
}

const PAGE_SIZE = 50;

/** It counts as activity, except for a status line on an archived matter: housekeeping brings nothing back. */
export function appendEvent(work: WorkContext, matter_id: string, input: MatterEventInput): MatterEvent {
  const matter = requireMatter(work, matter_id);
  // The id and matter_id come after the input, so they win over anything it carries. A caller that
  // gives `at` can date the entry itself.
  const entry = { ...input, id: work.newId("mev"), matter_id, at: input.at ?? work.now() };
  work.atomically(() => {
    work.store.appendMatterEvent(entry);
    if (matter.archived_at === undefined || entry.kind !== "status") saveActive(work, matter);
  });
  return entry;
}

export function timelinePage(work: WorkContext, id: string, filter: TimelineFilter = {}): TimelinePage {
  return pageOf(work, requireMatter(work, id), filter);
}

export function matterView(work: WorkContext, id: string, { limit, label }: MatterViewOptions = {}): MatterView {
  const matter = requireMatter(work, id);
  const todos = work.store.listTodos({ workspace_id: work.workspace_id, matter_id: id });
  return {
    matter,
    ...pageOf(work, matter, { limit }),
    todos,
    open_card_ids: [...new Set(todos.flatMap(({ cards }) => cards))],
    pinned_labels: matter.context.pinned.map((ref) => ({ ref, label: label?.(ref) ?? referenceKey(ref) })),
  };
}

/** So that a step takes one line, however often it is retried. Gives nothing for any other entry. */
export function reviseRetrying(
  work: WorkContext,
  matter_id: string,
  entry_id: string,
  { text, retrying }: { text: string; retrying: JsonObject },
): MatterEvent | undefined {
  requireMatter(work, matter_id);
  const entry = work.store.getMatterEvent(entry_id);
  // The first test covers a missing entry as well as one from another matter, so an id can't reach
  // across matters.
  if (entry?.matter_id !== matter_id || !entry.retrying) return undefined;
  // The id and time stay, so the line keeps its identity. The clone cuts the tie to the caller's
  // object, which may change with the next retry.
  const revised = { ...entry, text, retrying: structuredClone(retrying) };
  work.store.appendMatterEvent(revised);
  return revised;
}

/** Changes it in the oldest entry that holds it. */
export function reviseAttachment(
  work: WorkContext,
  matter_id: string,
  attachment_id: string,
  patch: Partial<Omit<Attachment, "id">>,
): { entry: MatterEvent; attachment: Attachment } | undefined {
  requireMatter(work, matter_id);
  for (const { attachments = [], ...rest } of work.store.listMatterEvents(matter_id)) {
    const found = attachments.find(({ id }) => id === attachment_id);
    if (!found) continue;
    const attachment = { ...found, ...patch };
    // Puts the patched attachment in the same position and leaves its neighbours as they were.
    const entry = { ...rest, attachments: attachments.map((each) => (each === found ? attachment : each)) };
    work.store.appendMatterEvent(entry);
    return { entry, attachment };
  }
  return undefined;
}

function pageOf({ store }: WorkContext, { id }: Matter, { limit = PAGE_SIZE, ...range }: TimelineFilter): TimelinePage {
  // Asks for one more than the page holds, to learn whether earlier entries exist without counting
  // them. With a limit of 50, 51 entries mean there are more, and the first, being the oldest, is
  // dropped; 50 or fewer are the whole range.
  const entries = store.listMatterEvents(id, { ...range, limit: limit + 1 });
  const has_more = entries.length > limit;
  return { timeline: has_more ? entries.slice(1) : entries, has_more };
}
