/*
 * Submits a data task and polls it for a short while, so that a quick one can come back with its
 * items in the same answer. The caller gets the last view that was read, the estimate from the
 * submission and, where the status allows, the items. A submission that fails is thrown, since
 * there is no task yet to come back to.
 */
import type { DataTaskView, ItemsPage } from "@plenvaro/api/routes/cloud/data";
import { DATA_TASK_TERMINAL_STATUSES } from "@plenvaro/contracts/cloud";
import { sleep as sleepFor } from "@quorvane-ai/kiv-util-values";
import type { DataScope, TaskRequest } from "./data-service.ts";
import type { DataTaskPort } from "./task-ports.ts";

export const DATA_INLINE_WAIT_MS = 20_000;
export const DATA_POLL_MS = 2_000;

/**
 * The items of a cancelled task are fetched too, not just those of one that succeeded.
 */
const HAS_ITEMS = ["succeeded", "cancelled"];

export interface WaitOptions {
  inline_wait_ms?: number;
  sleep?: (ms: number) => Promise<unknown>;
}

export interface WaitOutcome extends Partial<ItemsPage> {
  view: DataTaskView;
  estimate: number | undefined;
}

/** Submits a task, and waits a moment in case it is quick. Once it is submitted, no failure is thrown. */
export async function submitAndWait(
  port: DataTaskPort,
  request: TaskRequest,
  scope: DataScope,
  { inline_wait_ms = DATA_INLINE_WAIT_MS, sleep = (ms) => sleepFor(ms) }: WaitOptions = {},
): Promise<WaitOutcome> {
  let view = await port.submit(request, scope);
  const estimate = view.spend?.estimate_credits ?? view.reserved_credits;
  // The wait is counted in polls: 20,000 ms gives 10, 5,000 ms gives 3, and zero or less gives
  // none. The time that the calls themselves take comes on top.
  const polls = Math.ceil(Math.max(0, inline_wait_ms) / DATA_POLL_MS);
  try {
    for (let poll = 0; poll < polls && !isOver(view); poll++) {
      await sleep(DATA_POLL_MS);
      view = await port.task(view.id);
    }
    return hasItems(view) ? { view, estimate, ...(await port.items(view.id)) } : { view, estimate };
  } catch {
    // The task goes on at the cloud, and is collected later.
    return { view, estimate };
  }
}

export function isOver({ status }: DataTaskView): boolean {
  return DATA_TASK_TERMINAL_STATUSES.includes(status);
}

export function hasItems({ status }: DataTaskView): boolean {
  return HAS_ITEMS.includes(status);
}
