import { ApiError } from "@plenvaro/api";
import type { DataTaskView, ItemsPage } from "@plenvaro/api/routes/cloud/data";
import { listOf } from "@plenvaro/contracts/lenient";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { hasItems, isOver } from "./submit-and-wait.ts";
import type { DataTaskPort } from "./task-ports.ts";

export interface PendingTask {
  task_id: string;
  /** What the feature that submitted the task needs to settle its result. */
  meta: unknown;
}

/** The tasks of one feature that still run at the cloud. */
export interface PendingLedger {
  list(): PendingTask[];
  /** In place of an entry for the same task. */
  add(entry: PendingTask): void;
  remove(task_id: string): void;
}

/** "gone": the cloud no longer knows the task. */
export interface TaskOutcome extends ItemsPage {
  status: string;
  view: DataTaskView | undefined;
}

export interface Collection<Settled> {
  collected: { task: PendingTask; status: string; credits: number; result: Settled }[];
  waiting: number;
}

/** Kept as one value of a feature's settings. */
export function settingsPendingLedger(read: () => unknown, write: (entries: PendingTask[]) => void): PendingLedger {
  const list = () => listOf(read()).filter(isPendingTask);
  return {
    list,
    add: (entry) => write([...list().filter(({ task_id }) => task_id !== entry.task_id), entry]),
    remove(task_id) {
      const entries = list();
      const others = entries.filter((entry) => entry.task_id !== task_id);
      if (others.length < entries.length) write(others);
    },
  };
}

/** Settles what is over and leaves the rest for the next time. Two collections of one ledger must not run at once. */
export async function collectPendingTasks<Settled>(
  port: DataTaskPort,
  ledger: PendingLedger,
  settle: (task: PendingTask, outcome: TaskOutcome) => Settled | Promise<Settled>,
): Promise<Collection<Settled>> {
  const collected: Collection<Settled>["collected"] = [];
  let waiting = 0;
  for (const task of ledger.list()) {
    try {
      const outcome = await outcomeOf(port, task.task_id);
      if (outcome) {
        const result = await settle(task, outcome);
        ledger.remove(task.task_id);
        collected.push({ task, status: outcome.status, credits: outcome.view?.credits ?? 0, result });
        continue;
      }
    } catch {
      // It stays in the ledger, and the next collection tries again.
    }
    waiting += 1;
  }
  return { collected, waiting };
}

/** Nothing while the task runs. */
async function outcomeOf(port: DataTaskPort, id: string): Promise<TaskOutcome | undefined> {
  const view = await unlessGone(port.task(id));
  if (!view) return { status: "gone", view, items: [] };
  if (!isOver(view)) return undefined;
  const page = hasItems(view) ? await unlessGone(port.items(id)) : undefined;
  return { status: view.status, view, items: [], ...page };
}

async function unlessGone<Value>(answer: Promise<Value>): Promise<Value | undefined> {
  return answer.catch((error: unknown) => {
    if (error instanceof ApiError && error.code === "not_found") return undefined;
    throw error;
  });
}

function isPendingTask(value: unknown): value is PendingTask {
  return isRecord(value) && typeof value.task_id === "string" && value.meta !== undefined;
}
