import { UNFINISHED_TASK, type ScheduledTask, type Scheduler } from "@plenvaro/schedule/scheduling";
import type { Server } from "../../assembly/server.ts";
import { declaredJobs, jobTaskOf } from "./jobs.ts";

/** A task whose id begins with this and "_" works for its assignment, and stands still once that is revoked. */
export const POSITION_TASK_PREFIX = "pos";
const POSITION_TASK = new RegExp(`^${POSITION_TASK_PREFIX}_`);

/** Gives the look for brands in which somebody took or left a role. It precedes a beat's fires, so none slips through. */
export function roleGateKeeper(server: Server, scheduler: Scheduler): () => void {
  const lastSeen = new Map<string, string>();
  return () => {
    for (const workspace_id of server.brands.ids()) {
      const live = server.roles.assignments.listByWorkspace(workspace_id);
      const held = live.map(({ id, role_id }) => `${id} ${role_id}`).join();
      if (lastSeen.get(workspace_id) === held) continue;
      applyRoleGates(server, scheduler, workspace_id);
      lastSeen.set(workspace_id, held);
    }
  };
}

export function applyRoleGates(server: Server, scheduler: Scheduler, workspace_id: string): void {
  const { assignments } = server.roles;
  const isHeld = (role_id: string): boolean => assignments.listByBaseRole(role_id, { workspace_id }).length > 0;
  for (const { handler, job } of declaredJobs(server)) {
    const task = job.forRoles && jobTaskOf(scheduler, workspace_id, handler);
    if (task) switchTask(scheduler, task, job.forRoles?.some(isHeld) === true);
  }
  for (const task of scheduler.list({ workspace_id, state: UNFINISHED_TASK })) {
    if (POSITION_TASK.test(task.id)) switchTask(scheduler, task, !assignments.get(task.assignment_id)?.revoked_at);
  }
}

/** It resumes only what it paused itself: a person's pause and a wait for a card stay. */
function switchTask(scheduler: Scheduler, { id, state, params = {} }: ScheduledTask, on: boolean): void {
  const { gated_off, ...others } = params;
  scheduler.store.file.transaction(() => {
    if (on && gated_off && UNFINISHED_TASK.includes(state)) {
      scheduler.update(id, { params: others });
      if (state === "paused" && others.awaiting_approval !== true) scheduler.resume(id, { catch_up: false });
    } else if (!on && (state === "active" || state === "running")) {
      scheduler.update(id, { params: { ...others, gated_off: true } });
      scheduler.pause(id);
    }
  });
}
