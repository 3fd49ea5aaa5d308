import { SYSTEM_ASSIGNMENT, titleOf, type ScheduledTask, type Scheduler } from "@plenvaro/schedule/scheduling";
import type { Brand } from "../../assembly/brand.ts";
import { notifications } from "../../notifications/feature.ts";

const NOT_REPEATED = "导入之前就到点了，原来那边可能已经跑过，这里没有补跑";

/**
 * What fell due before the brand arrived may have run at its old place, so it isn't made up for: its owner is told,
 * and can run it by hand. Reminders and the server's own jobs do no harm when they are repeated.
 */
export function skipImportedFires({ id: workspace_id, clock, server }: Brand, scheduler: Scheduler): void {
  const now = clock.now();
  const isOwed = ({ state, next_fire_at: due }: ScheduledTask) =>
    state === "running" || (due !== undefined && due <= now);
  for (const task of scheduler.list({ workspace_id, state: ["active", "running"] })) {
    if (task.handler === undefined || task.assignment_id === SYSTEM_ASSIGNMENT || !isOwed(task)) continue;
    server.shared(notifications).notify({
      workspace_id,
      person_id: task.owner,
      category: "task",
      text: `定时「${titleOf(task)}」${NOT_REPEATED}`,
      key: `schedule:${task.id}:${task.fire_count}:imported`,
    });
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
