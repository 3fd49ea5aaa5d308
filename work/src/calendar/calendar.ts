import { isTime, type TimeRange, utcTime } from "../local-time.ts";
import type { Loose } from "../records/fields.ts";
import { UNFINISHED } from "../records/todo.ts";
import { LONGEST_SLOT_MS } from "../todos/dates.ts";
import type { WorkContext } from "../work-context.ts";
import { WorkError } from "../work-error.ts";
import { cardItem, deliverableItem, meetingItem, postItem, standbyItem, taskItem, todoItem } from "./items.ts";
import type {
  CalendarItem,
  CardSource,
  DeliverableSource,
  MeetingSource,
  PostSource,
  StandbySource,
  TaskSource,
} from "./items.ts";

export interface CalendarRange extends TimeRange {
  include_done?: boolean | undefined;
}

/** The records of other features, which the caller has already limited to what the person may see. */
export type CalendarSources = Loose<{
  meetings?: readonly MeetingSource[];
  tasks?: readonly TaskSource[];
  cards?: readonly CardSource[];
  social_posts?: readonly PostSource[];
  deliverables?: readonly DeliverableSource[];
  standby?: StandbySource;
}>;

/** All that touches the range, the earliest first. Without a person it holds everybody's todos. */
export function calendar(
  work: WorkContext,
  range: CalendarRange,
  actor: { person_id?: string | undefined } = {},
  sources: CalendarSources = {},
): CalendarItem[] {
  // Checked first, because the date arithmetic below needs times that can be parsed.
  if (!isTime(range.from) || !isTime(range.to)) throw new WorkError("invalid_input", "认不出这个时间");
  const todos = work.store.listTodos({
    workspace_id: work.workspace_id,
    owner: actor.person_id,
    status: range.include_done ? undefined : UNFINISHED,
    from: utcTime(Date.parse(range.from) - LONGEST_SLOT_MS),
    to: range.to,
  });
  const { meetings = [], tasks = [], cards = [], social_posts = [], deliverables = [], standby } = sources;
  // Converters return undefined for records without a usable time, and these must go before
  // touches reads their start. For equal starts the all-day item comes first.
  return [
    ...todos.map(todoItem),
    ...meetings.map(meetingItem),
    ...tasks.map(taskItem),
    ...cards.map(cardItem),
    ...social_posts.map(postItem),
    ...deliverables.map(deliverableItem),
    standby && standbyItem(standby),
  ]
    .filter((item) => item !== undefined)
    .filter((item) => touches(item, range))
    .sort((a, b) => Date.parse(a.start) - Date.parse(b.start) || Number(b.all_day) - Number(a.all_day));
}

function touches({ start, end = start }: CalendarItem, range: TimeRange): boolean {
  const from = Date.parse(range.from);
  // For a range from 10:00 to 12:00, an item from 9:00 to 10:00 is out and one from 9:00 to 10:01
  // is in. An item without an end counts at its start: in at 10:00, out at 12:00. An unreadable
  // start compares as false and is out.
  return Date.parse(start) < Date.parse(range.to) && (Date.parse(start) >= from || Date.parse(end) > from);
}
