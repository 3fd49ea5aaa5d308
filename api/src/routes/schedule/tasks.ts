/*
 * Serves scheduled tasks over HTTP: listing, setting up, changing, cancelling and running one at
 * once. Each handler takes what it needs from the checked request and passes it to `port.tasks`.
 * Creation has an order to keep: the check for similar tasks comes first, then the task is made,
 * and then the catalogue note, which needs both the answer of that check and the id of the new
 * task.
 */
import type { Actor } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { listQuery, queryChoice, queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import { assignmentOf } from "../../gateway/request-context.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, nameText, orgRouteKinds } from "../org/org-requests.ts";
import { recordCatalogNote, triggerKeyOf } from "../shared/catalog.ts";
import { duplicateAck, guardSimilar } from "../shared/guard-similar.ts";
import type { SchedulePorts } from "./ports.ts";

const SCOPES = ["mine", "position", "workspace"] as const;
const STATES = ["active", "pending", "paused", "running", "done", "failed", "cancelled"] as const;
/**
 * The upper bound of `every_ms`, 3,660 days, which is a little over ten years.
 */
const LONGEST_INTERVAL_MS = 3_660 * DAY_MS;

const jsonObject = z.record(z.string(), z.json());
const misfire_policy = z.enum(["skip", "run_once_now"]).optional();
/**
 * `kind` picks the one shape that is checked, so the fields of another kind don't count: a `cron`
 * without `tz` is refused even if it carries `every_ms`.
 */
const trigger = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("once"), at: idText }),
  z.object({ kind: z.literal("interval"), every_ms: z.number().max(LONGEST_INTERVAL_MS), from: idText.optional() }),
  z.object({ kind: z.literal("cron"), expr: idText, tz: idText }),
  z.object({ kind: z.literal("after_event"), event: idText }),
]);
// A task's effect is what its handler declares: an `effect` in the body is not read.
const CreateBody = z.object({
  title: nameText,
  trigger,
  misfire_policy,
  handler: idText.optional(),
  params: jsonObject.optional(),
  assignment_id: idText.optional(),
  conversation_id: idText.optional(),
  duplicate_ack: duplicateAck,
});
/**
 * Unknown keys are dropped before the refinement counts what is left. A body of `{}` is refused,
 * and so is `{ "effect": "x" }`, because it is empty by then. `{ "title": "Stock check" }` leaves
 * one key and passes.
 */
const ChangeBody = z
  .object({
    action: z.enum(["pause", "resume"]).optional(),
    rule: jsonObject.optional(),
    trigger: trigger.optional(),
    title: nameText.optional(),
    params: jsonObject.optional(),
    misfire_policy,
  })
  .refine((change) => Object.keys(change).length > 0, "要改什么？");

/** Only a person in person sets up or steers a task here. An agent has its tools, under the rules for agents. */
export function taskRoutes(portsOf: (actor: Actor) => Promise<SchedulePorts>): Route[] {
  // Listing is built with `forMembers`, and whatever changes or runs a task with `forPeople`. A
  // new route that writes belongs with the second kind.
  const { forMembers, forPeople } = orgRouteKinds(portsOf, "schedule");
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/schedules",
        operationId: "listSchedules",
        summary: "我的定时任务，我这个岗位的，或者整个品牌的",
        assignment: true,
        query: { scope: SCOPES.join("、"), conversation_id: "只看在这件事里设的", state: "状态，用逗号分开" },
        returns: "ScheduledTask[]",
      },
      ({ port, actor, context, isOwner }) => {
        // Without a scope the narrowest view is taken, so leaving it out can't lead to the owner
        // check below.
        const scope = queryChoice(context, "scope", SCOPES) ?? "mine";
        // Ownership is only asked for when the whole brand is wanted. The check stands before the
        // port call because the port gets no word of whether the actor is an owner.
        if (scope === "workspace" && !isOwner()) throw new ApiError("forbidden", "只有品牌负责人能看全部定时任务");
        return port.tasks.list({
          scope,
          person_id: actor.person_id,
          assignment_id: assignmentOf(context).id,
          conversation_id: queryText(context, "conversation_id"),
          state: listQuery(context, "state", STATES),
        });
      },
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/schedules",
        operationId: "createSchedule",
        summary: "设一条定时任务；给别人的岗位设的，要那边点头",
        assignment: true,
        body: CreateBody,
        status: 201,
        returns: "ScheduledTask",
      },
      async ({ port, actor, context }) => {
        // The body's `assignment_id` is the position that the task is for, while `NewTask` uses
        // that name for the position that the person acts for. The rename keeps the two apart. The
        // acknowledgement is taken out here as well, so it doesn't travel on into the task.
        const { duplicate_ack: ack, assignment_id: target_assignment_id, ...input } = await body(context, CreateBody);
        const { workspace_id } = actor;
        // The trigger is reduced to a text key for comparison: a `cron` of `0 9 * * 1` in
        // `Asia/Shanghai` becomes `cron:0 9 * * 1@Asia/Shanghai`.
        const likeness = { kind: "schedule", title: input.title, trigger: triggerKeyOf(input.trigger) };
        // This throws `similar_exists` when there is a hit and no acknowledgement, so it has to
        // come before `create`, or the refused task would already exist.
        const guard = await guardSimilar(port, { workspace_id, ...likeness, ack });
        const assignment_id = assignmentOf(context).id;
        // The order of the spreads matters. The actor's fields win over the body's, and the acting
        // assignment, which comes from the request context, wins over both.
        const task = await port.tasks.create({ ...input, ...actor, assignment_id, target_assignment_id });
        // Does nothing unless the guard returned a note, which it does when there was a hit and
        // the person gave a reason. If it fails, the request fails although the task has been
        // made.
        await recordCatalogNote(port, { workspace_id, entry_id: `schedule:${task.id}`, guard });
        return task;
      },
    ),
    forPeople(
      {
        method: "patch",
        path: "/v1/schedules/:id",
        operationId: "updateSchedule",
        summary: "暂停、恢复、改时间或改名",
        body: ChangeBody,
        returns: "ScheduledTask",
      },
      async ({ port, actor, context, path }) => port.tasks.update(actor, path("id"), await body(context, ChangeBody)),
    ),
    forPeople(
      {
        method: "delete",
        path: "/v1/schedules/:id",
        operationId: "cancelSchedule",
        summary: "取消一条定时任务",
        returns: "ScheduledTask",
      },
      ({ port, actor, path }) => port.tasks.cancel(actor, path("id")),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/schedules/:id/run",
        operationId: "runScheduleNow",
        summary: "现在跑一次，不动它原来的时间",
        returns: "{ task, ok, result?, error? }",
      },
      ({ port, actor, path }) => port.tasks.runNow(actor, path("id")),
    ),
  ];
}
