/*
 * Sums up what an update would interrupt, as counts by kind and a list of titles. It is computed
 * from its input alone, with the time passed in as `nowMs`.
 */
import type { UpdateBusyItem, UpdateReadinessView } from "@plenvaro/api/routes/upkeep/update-pause";
import type { ScheduledTaskState } from "./scheduled-work.ts";

const MAX_ITEMS = 20;
/** About as long as an update takes. */
const DUE_SOON_MS = 5 * 60_000;

export interface BusyInput {
  runs: readonly { title: string }[];
  tasks: readonly ScheduledTaskState[];
  nowMs: number;
}

/** The server's own upkeep is always due soon, so it counts only while it runs. */
export function classifyBusy({ runs, tasks, nowMs }: BusyInput): Omit<UpdateReadinessView, "idle"> {
  // A task without a next time gives NaN, which compares as false, so it isn't due. An overdue one
  // gives a negative difference and counts. Four minutes ahead is 240000 <= 300000 and due; six
  // minutes isn't.
  const isDueSoon = ({ next_fire_at = "" }: ScheduledTaskState) => Date.parse(next_fire_at) - nowMs <= DUE_SOON_MS;
  const scheduled = tasks.filter((task) => !task.isBackground && (task.isRunning || isDueSoon(task)));
  const background = tasks.filter((task) => task.isBackground && task.isRunning);
  // The order decides what the cut at `MAX_ITEMS` drops: background work first, runs last. With 15
  // runs and 10 scheduled tasks the list shows 15 and 5, while the counts still say 15 and 10.
  const items: UpdateBusyItem[] = [
    ...runs.map(({ title }) => ({ kind: "output", title }) as const),
    ...scheduled.map((task) => ({ kind: "scheduled", title: titleOf(task) }) as const),
    ...background.map((task) => ({ kind: "background", title: titleOf(task) }) as const),
  ];
  return {
    counts: { output: runs.length, background: background.length, scheduled: scheduled.length },
    items: items.slice(0, MAX_ITEMS),
  };
}

/**
 * An empty title also falls through to the handler, and then to the id.
 */
function titleOf({ title, handler, id }: ScheduledTaskState): string {
  return title || handler || id;
}
