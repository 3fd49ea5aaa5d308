/*
 * Reports the live tasks of every brand to the pause around an update, and afterwards makes those
 * due that the pause cost a run. It runs nothing itself: `catchUp` rewrites the stored lease and
 * time, and leaves the firing to the scheduler.
 */
import { SYSTEM_ASSIGNMENT, type ScheduledTask } from "@plenvaro/schedule/scheduling";
import type { Server } from "../../assembly/server.ts";
import type { ScheduledWork } from "../../upkeep/scheduled-work.ts";
import { isBackgroundStopped } from "../background-stop.ts";
import type { Timekeeper } from "../timekeeper.ts";

export function scheduledWork(server: Server, { scheduler }: Timekeeper): Omit<ScheduledWork, "hold"> {
  const live = (): ScheduledTask[] =>
    server.brands.ids().flatMap((workspace_id) => {
      // With its background stopped, a brand shows only what is already running, so `catchUp`
      // doesn't wake its active tasks.
      const isStopped = isBackgroundStopped(server, workspace_id);
      return scheduler.list({ workspace_id, state: isStopped ? ["running"] : ["active", "running"] });
    });
  return {
    tasks: () =>
      live().map(({ id, title, handler, assignment_id, state, next_fire_at }) => {
        const isBackground = assignment_id === SYSTEM_ASSIGNMENT;
        return { id, title, handler, next_fire_at, isBackground, isRunning: state === "running" };
      }),
    /** It makes them due at this instant: what an update cost isn't a miss, which a task's policy might skip. */
    async catchUp({ paused_at, interrupted }) {
      const now = server.clock.now();
      // Paused at 10:00 and back at 10:05, a task due at 10:03 counts; one due at 9:58 was late
      // before the pause and doesn't.
      const fellDue = ({ state, next_fire_at: due }: ScheduledTask) =>
        state === "active" && due !== undefined && due >= paused_at && due <= now;
      const wasCutOff = ({ id, lease, next_fire_at: due }: ScheduledTask) =>
        interrupted.includes(id) && (lease !== undefined || (due !== undefined && due <= now));
      const owed = live().filter((task) => wasCutOff(task) || fellDue(task));
      for (const task of owed) {
        // The process that held the lease is gone.
        const lease = task.lease && { ...task.lease, until: now };
        // A run started by hand keeps its planned time.
        const isByTime = lease?.manual_from === undefined && task.next_fire_at !== undefined;
        scheduler.store.putTask({ ...task, lease, next_fire_at: isByTime ? now : task.next_fire_at });
      }
      // A task that meets both tests counts as rerun only: of five owed with two cut off, three
      // are caught up.
      const reran = owed.filter(wasCutOff).length;
      return { reran, caught_up: owed.length - reran };
    },
  };
}
