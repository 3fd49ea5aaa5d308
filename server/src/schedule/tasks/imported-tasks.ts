import { SYSTEM_ASSIGNMENT, type ScheduledTask, type Scheduler } from "@plenvaro/schedule/scheduling";
import type { Brand } from "../../assembly/brand.ts";

const NOT_REPEATED = "导入之前就到点了，原来那边可能已经跑过，这里没有补跑";

/**
 * What fell due before the brand arrived may have run at its old place, so it isn't made up for: the task says so, and
 * its owner can run it by hand. Reminders and the server's own jobs do no harm when they are repeated.
 */
export function skipImportedFires({ id: workspace_id, clock }: Brand, scheduler: Scheduler): void {
  const now = clock.now();
  const isOwed = ({ state, next_fire_at: due }: ScheduledTask) =>
    state === "running" || (due !== undefined && due <= now);
  for (const task of scheduler.list({ workspace_id, state: ["active", "running"] })) {
    if (task.handler === undefined || task.assignment_id === SYSTEM_ASSIGNMENT || !isOwed(task)) continue;
    scheduler.store.file.transaction(() => skipFire(scheduler, task));
  }
}

function skipFire(scheduler: Scheduler, { id, lease }: ScheduledTask): void {
  scheduler.pause(id);
  if (lease?.manual_from === "paused") return;
  const task = scheduler.resume(id, { catch_up: false });
  const state = task.next_fire_at === undefined ? "failed" : "active";
  scheduler.store.putTask({ ...task, state, last_error: NOT_REPEATED });
}
