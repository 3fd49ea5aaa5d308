import { isApprovedApproval, isOpenApproval, type ApprovalItem, type ApprovalState } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { decideScheduleApproval, titleOf, UNFINISHED_TASK, type ScheduledTask } from "@plenvaro/schedule/scheduling";
import { zoneOf } from "../assembly/brand-zone.ts";
import { addressedToHolder, isAwaitingApproval, withdrawUnanswered } from "../schedule/index.ts";
import { changeParams, recordOf, tellOrigin, type AutomationHost } from "./automation-task.ts";
import { AUTOMATION_HANDLER } from "./settings.ts";
import { shortestGapSeconds } from "./timing/occurrences.ts";
import { OfficialScheduleError } from "./timing/records.ts";
import { whenText } from "./timing/when-text.ts";
import { effectOf } from "./words.ts";

export const TASK_CARD = "scheduled_task";
export const PATROL_PAUSED = "patrol_paused";

const REFUSED: readonly ApprovalState[] = ["rejected", "withdrawn", "expired"];

/** For a task that waits. It lets go of its earlier card first: that one's approval must never start it as it is now. */
export async function askApproval(host: AutomationHost, task: ScheduledTask, run_id?: string): Promise<ScheduledTask> {
  const { brand, scheduler } = host;
  await dropCard(host, task);
  const { id, role_id, assignment_id, origin } = task;
  const [record, title] = [recordOf(task), titleOf(task)];
  const [effect, when, gap] = [effectOf(record.prompt), whenText(record, zoneOf(brand)), shortestGapSeconds(record)];
  const addressed = addressedToHolder(task.owner);
  const card = await brand.cards.propose({
    ...addressed,
    kind: TASK_CARD,
    role_id,
    subject: { object: { type: TASK_CARD, id }, ...(origin && { matter_id: origin.conversation_id }) },
    dedupe_key: `${brand.id}:automation:${id}`,
    title: `要不要设这条定时：${title}`,
    summary: `${when}。${decideScheduleApproval({ created_by: "agent", effect }).reason}`,
    payload: { title, when, prompt: record.prompt, effect, ...(gap && { shortest_gap_seconds: gap }) },
    proposer: { kind: "agent", id: assignment_id, assignment_id },
    evidence: { ...addressed.evidence, ...(run_id && { run_id }) },
  });
  if (card.state !== "blocked") return scheduler.update(id, { approval: card.id });
  scheduler.cancel(id);
  throw new OfficialScheduleError("invalid_prompt", "The approval card failed its checks, so the task was cancelled.");
}

/** The task forgets the card before that is withdrawn, or the withdrawal would cancel it. */
export async function dropCard(
  { brand, scheduler }: AutomationHost,
  { id, approval, owner }: ScheduledTask,
): Promise<void> {
  const stored = scheduler.get(id);
  if (stored?.approval !== undefined) scheduler.store.putTask({ ...stored, approval: undefined });
  await withdrawUnanswered(brand, approval, owner);
}

export async function cancelAutomation(host: AutomationHost, task: ScheduledTask): Promise<void> {
  host.scheduler.cancel(task.id);
  await withdrawUnanswered(host.brand, task.approval, task.owner);
}

/** Starts a task that waited, without its card. */
export async function adoptTask(host: AutomationHost, task: ScheduledTask): Promise<void> {
  activate(host, task);
  await dropCard(host, task);
}

/** `mark` is the param that says what it waits for. */
export function suspend({ scheduler }: AutomationHost, id: string, mark: "awaiting_approval" | typeof PATROL_PAUSED) {
  return scheduler.store.file.transaction(() => {
    changeParams(scheduler, id, { [mark]: true });
    return scheduler.pause(id);
  });
}

/** What was missed is not made up for, so a task whose last time has passed ends here. */
export function resume(host: AutomationHost, { id }: ScheduledTask): void {
  const { scheduler, fireLog } = host;
  fireLog.reset(id);
  const task = scheduler.store.file.transaction(() => {
    changeParams(scheduler, id, { [PATROL_PAUSED]: undefined });
    const resumed = scheduler.resume(id, { catch_up: false });
    return resumed.next_fire_at === undefined ? scheduler.cancel(id) : resumed;
  });
  if (task.state === "cancelled") tellOrigin(host, task, "的时间已经过了，没有运行");
}

/** Brings the automation that names this card into line with it, however often it is called. */
export function followCard(host: AutomationHost, card_id: string): void {
  const { brand, scheduler } = host;
  const [task] = scheduler.list({
    workspace_id: brand.id,
    handler: AUTOMATION_HANDLER,
    approval: card_id,
    state: UNFINISHED_TASK,
  });
  const card = task && brand.cards.get(card_id);
  if (!task || !card) return;
  if (membersOf(card.payload).form === PATROL_PAUSED) followResumeCard(host, task, card);
  else followApproval(host, task, card);
}

function followApproval(host: AutomationHost, task: ScheduledTask, card: ApprovalItem): void {
  if (REFUSED.includes(card.state)) host.scheduler.cancel(task.id);
  else if (isApprovedApproval(card) && isAwaitingApproval(task)) activate(host, task);
  // The approval was taken back.
  else if (isOpenApproval(card) && !isAwaitingApproval(task)) suspend(host, task.id, "awaiting_approval");
}

/** "先不恢复" leaves the task paused. */
function followResumeCard(host: AutomationHost, task: ScheduledTask, card: ApprovalItem): void {
  const isPaused = task.params?.[PATROL_PAUSED] === true;
  if (isApprovedApproval(card) && isPaused && task.state === "paused") resume(host, task);
  else if (isOpenApproval(card) && !isPaused) suspend(host, task.id, PATROL_PAUSED);
}

/** In one step: a task that no longer waits and is still paused would look as if a person had paused it. */
function activate(host: AutomationHost, task: ScheduledTask): void {
  host.scheduler.store.file.transaction(() => {
    const { state } = changeParams(host.scheduler, task.id, { awaiting_approval: false, approved: true });
    if (state === "paused") resume(host, task);
  });
}
