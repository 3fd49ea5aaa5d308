import { DAY_MS, HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { startOfDay, utcTime } from "../local-time.ts";
import type { Period, Todo } from "../records/todo.ts";
import { WorkError } from "../work-error.ts";
import { busySpans, estimateTodoMinutes, overlaps, type SlotSearch, slotStarts, type Span } from "./free-time.ts";
import type { CalendarItem } from "./items.ts";
import { DEFAULT_WORK_HOURS } from "./work-hours.ts";

export interface SlotRequest extends SlotSearch {
  todos: readonly Pick<Todo, "id" | "title">[];
  /** The person's calendar over the range. */
  items: readonly CalendarItem[];
}

export interface SlotProposal {
  todo_id: string;
  title: string;
  minutes: number;
  /** The earliest first; empty when it fits nowhere. */
  candidates: Period[];
}

const MOST_CANDIDATES = 3;
const LONGEST_RANGE_DAYS = 92;

/** No candidate touches the first one of an earlier todo, so taking the first of each never books a time twice. */
export function proposeSlots(request: SlotRequest): SlotProposal[] {
  const { todos, items, hours = DEFAULT_WORK_HOURS } = request;
  if (Date.parse(request.to) - Date.parse(request.from) > LONGEST_RANGE_DAYS * DAY_MS) {
    throw new WorkError("invalid_input", `一次最多在 ${LONGEST_RANGE_DAYS} 天里找空档`);
  }
  const starts = slotStarts(request);
  const promised: Span[] = [];
  return todos.map(({ id, title }) => {
    const minutes = estimateTodoMinutes(title);
    const others = items.filter(({ source, ref }) => source !== "todo" || ref.id !== id);
    const busy = [...busySpans(others, hours.live_buffer_min), ...promised];
    const candidates: Span[] = [];
    for (const start of starts) {
      const slot = { start, end: start + minutes * MINUTE_MS };
      if (!isWorkingTime(slot, request) || [...busy, ...candidates].some((span) => overlaps(span, slot))) continue;
      if (candidates.push(slot) === MOST_CANDIDATES) break;
    }
    promised.push(...candidates.slice(0, 1));
    const periods = candidates.map(({ start, end }) => ({ start: utcTime(start), end: utcTime(end) }));
    return { todo_id: id, title, minutes, candidates: periods };
  });
}

function isWorkingTime(slot: Span, { to, tz_offset_minutes, hours = DEFAULT_WORK_HOURS }: SlotSearch): boolean {
  const midnight = startOfDay(slot.start, tz_offset_minutes);
  const lunch = { start: midnight + 12 * HOUR_MS, end: midnight + 13 * HOUR_MS };
  if (hours.avoid_lunch && overlaps(slot, lunch)) return false;
  // With `end_min` 1080, a 60-minute slot at 17:00 passes and one at 17:30 fails, unless the range
  // ends sooner.
  return slot.end <= Math.min(midnight + hours.end_min * MINUTE_MS, Date.parse(to));
}
