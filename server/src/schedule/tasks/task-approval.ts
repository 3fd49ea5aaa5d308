import { ApiError } from "@plenvaro/api";
import { isOpenApproval, type ApprovalItem, type ApprovalState, type JsonObject } from "@plenvaro/contracts";
import type { Assignment } from "@plenvaro/roles";
import {
  titleOf,
  UNFINISHED_TASK,
  type ScheduledTask,
  type Scheduler,
  type TaskEffect,
} from "@plenvaro/schedule/scheduling";
import type { Brand } from "../../assembly/brand.ts";
import type { Server } from "../../assembly/server.ts";
import { addressedToHolder, withdrawUnanswered } from "../holder-card.ts";

const TASK_CARD = "scheduled_task";
const APPROVED: readonly ApprovalState[] = ["approved", "approved_edited"];
const REFUSED: readonly ApprovalState[] = ["rejected", "withdrawn", "expired"];

export interface ConsentRequest {
  /** Who asks. */
  person_id: string;
  target: Assignment;
  effect: TaskEffect;
  reason: string;
}

export function isAwaitingApproval({ params }: ScheduledTask): boolean {
  return params?.awaiting_approval === true;
}

/**
 * Puts a task that waits on a card for the holder of its position. A card is known by position and title, so another
 * task of that title which still waits has to go first: one approval would start both.
 */
export async function askConsent(brand: Brand, scheduler: Scheduler, task: ScheduledTask, request: ConsentRequest) {
  const { id, workspace_id, assignment_id } = task;
  const waiting = waitingTasks(scheduler, workspace_id).filter((other) => other.assignment_id === assignment_id);
  for (const twin of waiting.filter((other) => other.id !== id && titleOf(other) === titleOf(task))) {
    scheduler.cancel(twin.id);
    await withdrawUnanswered(brand, twin.approval, twin.owner);
  }
  const card = await createTaskApproval(brand, task, request);
  return scheduler.update(id, { approval: card.id });
}

/** For a task that was changed. It lets go of its card first: that one's approval must never start it again. */
export async function askAgain(brand: Brand, scheduler: Scheduler, task: ScheduledTask, request: ConsentRequest) {
  const detached = { ...suspend(scheduler, task), approval: undefined };
  scheduler.store.putTask(detached);
  await withdrawUnanswered(brand, task.approval, task.owner);
  return askConsent(brand, scheduler, detached, request);
}

/** Makes a task that was approved wait again. */
function suspend(scheduler: Scheduler, { id, params }: ScheduledTask): ScheduledTask {
  scheduler.update(id, { params: { ...params, awaiting_approval: true } });
  return scheduler.pause(id);
}

export function followCard(brand: Brand, scheduler: Scheduler, card_id: string): void {
  const card = brand.cards.get(card_id);
  if (card?.kind !== TASK_CARD) return;
  settleScheduleApproval(scheduler, card);
  if (!isOpenApproval(card)) return;
  // The approval was taken back.
  for (const task of tasksOf(scheduler, card)) if (!isAwaitingApproval(task)) suspend(scheduler, task);
}

/** Gives how many tasks name the card. What was missed while a task waited is not made up for. */
export function settleScheduleApproval(scheduler: Scheduler, card: ApprovalItem): number {
  const isApproved = APPROVED.includes(card.state);
  if (!isApproved && !REFUSED.includes(card.state)) return 0;
  const tasks = tasksOf(scheduler, card);
  for (const task of tasks) {
    if (!isApproved) scheduler.cancel(task.id);
    else if (isAwaitingApproval(task)) activate(scheduler, task);
  }
  return tasks.length;
}

export function parkPendingApprovals(scheduler: Scheduler): number {
  const pending = scheduler.store
    .workspaces()
    .flatMap((id) => scheduler.list({ workspace_id: id, state: ["pending"] }));
  const withCard = pending.filter(({ approval }) => approval !== undefined);
  for (const { id } of withCard) scheduler.pause(id);
  return withCard.length;
}

/** For a decision whose listener failed. */
export function settleDecidedCards(server: Server, scheduler: Scheduler): void {
  for (const workspace_id of server.brands.ids()) {
    for (const { approval } of waitingTasks(scheduler, workspace_id)) {
      if (approval !== undefined) followCard(server.brands.forWorkspace(workspace_id), scheduler, approval);
    }
  }
}

async function createTaskApproval(brand: Brand, task: ScheduledTask, request: ConsentRequest): Promise<ApprovalItem> {
  const { person_id, target, effect, reason } = request;
  const title = titleOf(task);
  const key = `${target.id}:${title}`;
  const card = await brand.cards.propose({
    ...addressedToHolder(target.person_id),
    kind: TASK_CARD,
    role_id: target.role_id,
    subject: { object: { type: "scheduled_task", id: key } },
    dedupe_key: `${brand.id}:scheduled_task:${key}`,
    title: `要不要设这条定时：${title}`,
    summary: reason,
    payload: { title, trigger: task.trigger as JsonObject, effect },
    proposer: { kind: "person", id: person_id },
  });
  if (card.state === "blocked") throw new ApiError("invalid_input", "这条定时的确认卡没过预检，发不出去");
  return card;
}

/** In one step: a task that no longer waits and is still paused would look as if a person had paused it. */
function activate(scheduler: Scheduler, { id, state, params }: ScheduledTask): void {
  scheduler.store.file.transaction(() => {
    scheduler.update(id, { params: { ...params, awaiting_approval: false, approved: true } });
    if (state !== "paused") scheduler.pause(id);
    scheduler.resume(id, { catch_up: false });
  });
}

function tasksOf(scheduler: Scheduler, { id, workspace_id }: ApprovalItem): ScheduledTask[] {
  return scheduler.list({ workspace_id, approval: id, state: UNFINISHED_TASK }).filter(isSettledHere);
}

function waitingTasks(scheduler: Scheduler, workspace_id: string): ScheduledTask[] {
  const standing = scheduler.list({ workspace_id, state: ["pending", "paused"] });
  return standing.filter((task) => isAwaitingApproval(task) && isSettledHere(task));
}

/** An automation, which carries its schedule record, follows its card by itself. */
function isSettledHere({ params }: ScheduledTask): boolean {
  return params?.official === undefined;
}
