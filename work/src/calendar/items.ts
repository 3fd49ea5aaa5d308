/*
 * Converts records of seven kinds into one shape of calendar item. Each converter picks the time
 * that places its record, then spreads the common part from itemOf and adds its own fields. Most
 * return undefined when that time is missing or unreadable, and the caller has to filter those
 * out.
 */
import type { RecordRef } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { cutCharacters } from "@plenvaro/contracts/text";
import { isTime, utcTime } from "../local-time.ts";
import { given, type Loose } from "../records/fields.ts";
import type { Todo } from "../records/todo.ts";

/**
 * An all-day item still has a full start time, by which it is sorted and matched to a range.
 */
export interface CalendarItem {
  id: string;
  source: "todo" | "card_due" | "scheduled_task" | "social_post" | "kol_deliverable" | "standby" | "meeting";
  title: string;
  start: string;
  end?: string;
  all_day: boolean;
  ref: RecordRef;
  /** For a deliverable, its kind. */
  status?: string;
  /** "readonly": its time is owned elsewhere. */
  drag: "reschedule" | "readonly";
  position_id?: string;
  matter_id?: string;
  channel?: string;
  /** A post's publishing conflicts. */
  notes?: string[];
}

type Source<Members> = Loose<{ id: string; position_id?: string; matter_id?: string } & Members>;

export type MeetingSource = Source<{ title: string; start: string; end?: string; all_day?: boolean; status?: string }>;
export type CardSource = Source<{ title: string; state: string; expires_at?: string; due_at?: string }>;
export type TaskSource = Source<{ title?: string; state: string; next_fire_at?: string; assignment_id?: string }>;
export type PostSource = Source<{
  body: string;
  status: string;
  channel: string;
  scheduled_at?: string;
  conflicts?: string[];
}>;
export type DeliverableSource = Source<{ kind: string; title?: string; due_at?: string; submitted_at?: string }>;
export type StandbySource = Loose<{ workspace_id: string; status?: string; period_end?: string }>;

/**
 * A post has only a moment of publishing, so it is drawn as half an hour.
 */
const POST_MS = 30 * MINUTE_MS;
const POST_TITLE_LENGTH = 40;

export function todoItem(todo: Todo): CalendarItem | undefined {
  const { title, status, scheduled, due } = todo;
  const start = scheduled?.start ?? due;
  if (!isTime(start)) return undefined;
  const times = { start, ...given({ end: scheduled?.end }), all_day: !scheduled };
  // The spread comes first, so that "reschedule" replaces the "readonly" from itemOf.
  return { ...itemOf("todo", "todo", todo), source: "todo", title, status, ...times, drag: "reschedule" };
}

/**
 * The start is taken as it is, without a check, so this converter never returns undefined.
 */
export function meetingItem(meeting: MeetingSource): CalendarItem {
  const { title, start, end, status, all_day = false } = meeting;
  return {
    ...itemOf("meeting", "meeting", meeting),
    source: "meeting",
    title,
    start,
    all_day,
    ...given({ end, status }),
  };
}

export function cardItem(card: CardSource): CalendarItem | undefined {
  const { title, state } = card;
  // The due date is used only if there is no expiry at all. An unreadable expiry yields no item,
  // even when a due date exists.
  const start = card.expires_at ?? card.due_at;
  if (!isTime(start)) return undefined;
  return { ...itemOf("card", "approval_item", card), source: "card_due", title, start, all_day: true, status: state };
}

export function taskItem(task: TaskSource): CalendarItem | undefined {
  const { id, title = id, state, next_fire_at: start } = task;
  // Tasks in any other state have no place in the calendar, even with a next time set.
  if (!isTime(start) || (state !== "active" && state !== "pending")) return undefined;
  // The assignment takes the place of the position. It overwrites position_id even when it is
  // undefined.
  const item = itemOf("task", "scheduled_task", { ...task, position_id: task.assignment_id });
  return { ...item, source: "scheduled_task", title, start, all_day: false, status: state };
}

export function postItem(post: PostSource): CalendarItem | undefined {
  const { id, body, status, channel, scheduled_at: start, conflicts = [] } = post;
  if (!isTime(start)) return undefined;
  // The body is flattened to one line and cut to 40 characters for the title. A blank body gives
  // an empty string, which is why the id steps in through || and not ??. A published post can no
  // longer be moved.
  return {
    ...itemOf("social", "social_post", post),
    source: "social_post",
    title: cutCharacters(body.replaceAll(/\s+/g, " ").trim(), POST_TITLE_LENGTH) || id,
    start,
    end: utcTime(Date.parse(start) + POST_MS),
    all_day: false,
    status,
    drag: status === "published" ? "readonly" : "reschedule",
    channel,
    ...(conflicts.length > 0 && { notes: conflicts }),
  };
}

export function deliverableItem(deliverable: DeliverableSource): CalendarItem | undefined {
  const { kind, title = kind, due_at: start, submitted_at } = deliverable;
  // Once submitted, a deliverable leaves the calendar, whatever its due date.
  if (submitted_at || !isTime(start)) return undefined;
  const item = itemOf("deliverable", "deliverable", deliverable);
  return { ...item, source: "kol_deliverable", title, start, all_day: true, status: kind };
}

export function standbyItem({ workspace_id: id, status, period_end: start }: StandbySource): CalendarItem | undefined {
  if (!isTime(start)) return undefined;
  // Standby has no id of its own, so the workspace's id serves as id, reference and title.
  const item = itemOf("standby", "standby", { id });
  return { ...item, source: "standby", title: id, start, all_day: true, ...given({ status }) };
}

function itemOf(word: string, type: string, { id, position_id, matter_id }: Source<object>) {
  return {
    id: `cal_${word}_${id}`,
    ref: { type, id },
    drag: "readonly" as const,
    ...given({ position_id, matter_id }),
  };
}
