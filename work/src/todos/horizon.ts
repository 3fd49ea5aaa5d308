import { DAY_MS } from "@plenvaro/contracts/durations";
import { isTime, type LocalNow, startOfDay, startOfWeek } from "../local-time.ts";
import type { Horizon, Todo } from "../records/todo.ts";

/** A todo as the lists show it: its `horizon` is the effective one. */
export interface TodoView extends Todo {
  /** It is unfinished, and left over from an earlier week. */
  carried_over: boolean;
}

/** The unfinished todos by their effective horizon. */
export type Inbox = Record<Horizon, TodoView[]>;

/** What is overdue belongs to today. */
export function deriveHorizon({ scheduled, due }: Pick<Todo, "scheduled" | "due">, local: LocalNow): Horizon {
  const time = Date.parse(scheduled?.start ?? due ?? "");
  const now = Date.parse(local.now);
  if (time < startOfDay(now, local.tz_offset_minutes) + DAY_MS) return "today";
  return time < startOfWeek(now, local.tz_offset_minutes) + 7 * DAY_MS ? "week" : "backlog";
}

/** A stored "today" holds only on the day on which it was set. */
export function effectiveHorizon(todo: Todo, local: LocalNow): Pick<TodoView, "horizon" | "carried_over"> {
  const now = Date.parse(local.now);
  const setAt = todo.horizon_at ?? todo.updated_at;
  const isSetSince = (start: number) => Date.parse(setAt) >= start;
  const current = (horizon: Horizon) => ({ horizon, carried_over: false });

  if (todo.horizon === "today" && isSetSince(startOfDay(now, local.tz_offset_minutes))) return current("today");
  if (todo.due !== undefined || todo.scheduled) return current(deriveHorizon(todo, local));
  if (todo.horizon === "backlog") return current("backlog");
  if (!isTime(setAt) || isSetSince(startOfWeek(now, local.tz_offset_minutes))) return current("week");
  return { horizon: "week", carried_over: todo.status !== "done" };
}

export function todoViewOf(todo: Todo, local: LocalNow): TodoView {
  return { ...todo, ...effectiveHorizon(todo, local) };
}

export function inboxOf(todos: readonly Todo[], local: LocalNow): Inbox {
  const inbox: Inbox = { backlog: [], week: [], today: [] };
  for (const view of todos.map((todo) => todoViewOf(todo, local))) inbox[view.horizon].push(view);
  return inbox;
}
