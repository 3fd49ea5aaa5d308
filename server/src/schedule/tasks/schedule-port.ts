/*
 * Lets a person create, list, change, cancel and run the scheduled tasks of one brand. Calls that
 * name a task first pass `ownOrShared`, which yields the stored task or throws. A task that needs
 * another person's consent is stored as waiting and gets a card; `awaiting_approval` in its params
 * then tells the later calls what they must refuse. Edits may send such a task back to its card,
 * even after it was approved.
 */
import { ApiError } from "@plenvaro/api";
import type { NewTask, SchedulePort, TaskChange } from "@plenvaro/api/routes/schedule";
import type { Actor, JsonObject } from "@plenvaro/contracts";
import type { Assignment } from "@plenvaro/roles";
import { decideScheduleApproval, type ScheduledTask, type Scheduler } from "@plenvaro/schedule/scheduling";
import type { Brand } from "../../assembly/brand.ts";
import { work } from "../../work/feature.ts";
import { withdrawUnanswered } from "../holder-card.ts";
import type { Scheduling } from "../slots.ts";
import { askAgain, askConsent, isAwaitingApproval, type ConsentRequest } from "./task-approval.ts";
import { effectOf, ownOrShared, withOwnParams } from "./task-rights.ts";

/** What a person may do with scheduled tasks. */
export function createSchedulePort(brand: Brand, scheduler: Scheduler, slots: Scheduling): SchedulePort {
  const { id: workspace_id, server } = brand;
  // An unknown id and a task of another workspace both end in the same `not_found`.
  const steerable = (actor: Actor, id: string) => ownOrShared(slots, scheduler.get(id), actor, id);

  function livePosition(id: string): Assignment {
    // A position of another brand or a revoked one is answered like an unknown id.
    const position = server.roles.assignments.get(id);
    if (position?.workspace_id === workspace_id && !position.revoked_at) return position;
    throw new ApiError("not_found", `没有这个岗位：${id}`);
  }

  /** Nothing for a position of the person's own. */
  function consentFor(
    { person_id }: Actor,
    target: Assignment,
    handler: string | undefined,
  ): ConsentRequest | undefined {
    // Throws for a handler that isn't open to people, so this check applies to a person's own
    // position too.
    const effect = effectOf(server, handler);
    const own_assignment = target.person_id === person_id;
    const { needs_approval, reason } = decideScheduleApproval({ created_by: "user", effect, own_assignment });
    return needs_approval ? { person_id, target, effect, reason } : undefined;
  }

  async function create(input: NewTask): Promise<ScheduledTask> {
    const { person_id, title, trigger, handler, misfire_policy, conversation_id } = input;
    if (conversation_id !== undefined) (await brand.use(work)).requireVisible(input, conversation_id);
    // Without an explicit target, the task goes to the position the caller acts from.
    const target = livePosition(input.target_assignment_id ?? input.assignment_id);
    const consent = consentFor(input, target, handler);
    // The state and the param go together: the passes that look for waiting tasks test both.
    // Reserved names in the caller's params are dropped, so `{ approved: true, x: 1 }` is stored
    // as `{ x: 1, awaiting_approval: true }` when consent is needed.
    const task = scheduler.schedule({
      workspace_id,
      title,
      trigger,
      handler,
      misfire_policy,
      owner: person_id,
      role_id: target.role_id,
      assignment_id: target.id,
      created_by: "user",
      state: consent ? "pending" : "active",
      params: withOwnParams(consent && { awaiting_approval: true }, input.params ?? {}),
      origin: conversation_id === undefined ? undefined : { conversation_id },
    });
    if (!consent) return task;
    // The task has to be stored before this, since the card's id is written onto it.
    return askConsent(brand, scheduler, task, consent).catch((error: unknown) => {
      // Without a card it would wait for ever.
      scheduler.cancel(task.id);
      throw error;
    });
  }

  async function retime(task: ScheduledTask, rule: JsonObject): Promise<void> {
    if (!slots.retime) throw new ApiError("not_implemented", "这个进程没接官方「自动化任务」的时间规则");
    // A plain `Error` from the rule's conversion becomes `invalid_input` with its message; an
    // `ApiError` keeps its own code.
    await slots.retime(brand, task, rule).catch((error: unknown) => {
      if (error instanceof ApiError || !(error instanceof Error)) throw error;
      throw new ApiError("invalid_input", error.message, { cause: error });
    });
  }

  /** The holder of another position agreed to the task as it was, and so is asked again. */
  async function edit(actor: Actor, task: ScheduledTask, change: TaskChange): Promise<ScheduledTask> {
    const { rule, title, trigger, misfire_policy } = change;
    if (change.params) refuseWhileAwaiting(task, "不能改参数");
    if (trigger && task.params?.official) throw new ApiError("invalid_input", "自动化任务的时间要用 rule 来改");
    // The param is true while a task waits and false once it is approved; undefined means that no
    // card was needed.
    const wasAgreedTo = task.params?.awaiting_approval !== undefined && task.params.official === undefined;
    // Worked out before anything is written, so a revoked position or a refused handler leaves the
    // task as it was.
    const consent = wasAgreedTo ? consentFor(actor, livePosition(task.assignment_id), task.handler) : undefined;
    const params = change.params && withOwnParams(task.params, change.params);
    if (rule) await retime(task, rule);
    // Beside a rule only the title is taken from the change, because `retime` has already dealt
    // with the time.
    const changed = scheduler.update(task.id, rule ? { title } : { title, trigger, params, misfire_policy });
    return consent ? askAgain(brand, scheduler, changed, consent) : changed;
  }

  return {
    create,
    list({ scope, person_id, assignment_id, conversation_id, state }) {
      const whose = { workspace: {}, mine: { owner: person_id }, position: { assignment_id } }[scope];
      return scheduler.list({ workspace_id, ...whose, conversation_id, state });
    },
    async update(actor, id, change) {
      const task = steerable(actor, id);
      // Pausing is open to a waiting task, but resuming would start it without the holder's
      // answer.
      if (change.action === undefined) return edit(actor, task, change);
      if (change.action === "pause") return scheduler.pause(id);
      refuseWhileAwaiting(task, "不能直接恢复");
      return scheduler.resume(id);
    },
    async cancel(actor, id) {
      const { approval, owner } = steerable(actor, id);
      // Cancelled before the card is withdrawn, so a withdrawal that fails can't leave the task
      // standing.
      const task = scheduler.cancel(id);
      await withdrawUnanswered(brand, approval, owner);
      return task;
    },
    async runNow(actor, id) {
      refuseWhileAwaiting(steerable(actor, id), "不能现在就跑");
      return scheduler.runNow(id);
    },
  };
}

function refuseWhileAwaiting(task: ScheduledTask, refusal: string): void {
  // A cancelled task may still carry the param, but it no longer waits for anyone, so the
  // scheduler answers for it.
  if (task.state === "cancelled" || !isAwaitingApproval(task)) return;
  throw new ApiError("invalid_input", `这条定时在等批准（已出卡），批了才开始，${refusal}。`);
}
