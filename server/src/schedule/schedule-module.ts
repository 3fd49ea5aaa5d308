/*
 * Assembles what one brand gets from the shared scheduler: ports for tasks, workflows and the
 * background switch, plus functions for cards, calendars and handovers. Creating the module opens
 * the timekeeper, so the scheduler is loaded by then. The scheduler serves many brands, so queries
 * here pass the workspace id to stay within one.
 */
import type { BackgroundPort, SchedulePort, WorkflowPort } from "@plenvaro/api/routes/schedule";
import type { Actor } from "@plenvaro/contracts";
import { SYSTEM_ASSIGNMENT, UNFINISHED_TASK, type ScheduledTask, type Scheduler } from "@plenvaro/schedule/scheduling";
import type { Brand } from "../assembly/brand.ts";
import type { Succession } from "../organizations/people/people-slots.ts";
import { createBackgroundPort } from "./background-stop.ts";
import type { Scheduling } from "./slots.ts";
import { applyRoleGates } from "./tasks/role-gates.ts";
import { createSchedulePort } from "./tasks/schedule-port.ts";
import { followCard } from "./tasks/task-approval.ts";
import { createWorkflowPort } from "./workflows/workflow-port.ts";

export interface ScheduleModule {
  tasks: SchedulePort;
  workflows: WorkflowPort;
  background: BackgroundPort;
  /** Brings the tasks that name this card into line with it. */
  followCard(card_id: string): void;
  /** For a person's calendar. */
  upcomingOf(actor: Actor): ScheduledTask[];
  /** Gives how many tasks the successor got, apart from the server's own. */
  handOver(succession: Succession): number;
}

export async function createScheduleModule(brand: Brand, slots: Scheduling): Promise<ScheduleModule> {
  const timekeeper = await slots.open();
  const { scheduler, workflows } = timekeeper;
  timekeeper.meetBrands();
  return {
    tasks: createSchedulePort(brand, scheduler, slots),
    workflows: createWorkflowPort(brand, workflows),
    background: createBackgroundPort(brand.server, scheduler),
    // The call reaches the imported followCard and not this property, as an object's keys are not
    // in scope inside its functions.
    followCard: (card_id) => followCard(brand, scheduler, card_id),
    // Paused or finished tasks don't show in the calendar, and neither do those of the server's
    // own assignment.
    upcomingOf: ({ person_id: owner }) =>
      scheduler.list({ workspace_id: brand.id, owner, state: ["active", "running"] }).filter(isPersonal),
    handOver: (succession) => handOver(brand, scheduler, succession),
  };
}

/** A task of the leaver's own position goes on in the successor's position of that role, where there is one. */
function handOver(
  { server }: Brand,
  scheduler: Scheduler,
  { workspace_id, person_id, handover_to }: Succession,
): number {
  const { assignments } = server.roles;
  // Empty when the successor holds no position in this brand; the tasks are handed over even so.
  const positions = assignments.listByPerson(handover_to, { workspace_id });
  const tasks = scheduler.list({ workspace_id, owner: person_id, state: UNFINISHED_TASK });
  for (const { id, role_id, assignment_id } of tasks) {
    // A task may be owned by the leaver but run under an assignment that isn't theirs. It gets the
    // new owner without a search for a matching position.
    const wasLeavers = assignments.get(assignment_id)?.person_id === person_id;
    // If the leaver's task has role "sales" and the successor holds "support" and "sales", the
    // "sales" position is taken. With "support" alone this is undefined.
    const position = wasLeavers ? positions.find((held) => held.role_id === role_id) : undefined;
    scheduler.update(id, { owner: handover_to, assignment_id: position?.id });
  }
  // After the loop, because the gates have to see the tasks with their new owners and positions.
  applyRoleGates(server, scheduler, workspace_id);
  // Counts fewer than were moved if some are the server's own: of five tasks, two under
  // SYSTEM_ASSIGNMENT, the result is 3.
  return tasks.filter(isPersonal).length;
}

function isPersonal({ assignment_id }: ScheduledTask): boolean {
  return assignment_id !== SYSTEM_ASSIGNMENT;
}
