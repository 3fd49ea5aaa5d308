/*
 * Puts the schedule area's routes into one list: those for tasks, those for workflows, and two of
 * its own that read and switch a brand's background work. The same `portsOf` goes to every
 * builder, so handlers get their ports by the actor of the request. The two handlers here only
 * take the brand from the path, check the body where there is one, and leave the rest to
 * `port.background`.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";
import type { SchedulePorts } from "./ports.ts";
import { taskRoutes } from "./tasks.ts";
import { workflowRoutes } from "./workflows.ts";

export type { BackgroundPort, NewTask, SchedulePort, TaskChange, WorkflowPort, WorkflowView } from "./ports.ts";

/**
 * The reason is trimmed before its length is checked, so 498 characters with ten spaces around
 * them still pass.
 */
const BackgroundBody = z.object({ halted: z.boolean(), reason: z.string().trim().max(500).optional() });
const STATUS = "{ workspace_id, state, scheduled, last_run_at?, next_run_at?, errors, last_error? }";

export function scheduleRoutes(portsOf: (actor: Actor) => Promise<SchedulePorts>): Route[] {
  const { forMembers, forPeople } = orgRouteKinds(portsOf, "schedule");
  return [
    ...taskRoutes(portsOf),
    ...workflowRoutes(portsOf),
    forMembers(
      {
        method: "get",
        path: "/v1/background/:workspace_id",
        operationId: "getBrandBackground",
        summary: "一个品牌的后台在不在跑，有几条定时，最近出过什么错",
        returns: STATUS,
      },
      ({ port, actor, path }) => port.background.status(actor, path("workspace_id")),
    ),
    forPeople(
      {
        method: "put",
        path: "/v1/background/:workspace_id",
        operationId: "setBrandBackground",
        summary: "停下或放开一个品牌的后台",
        body: BackgroundBody,
        returns: STATUS,
      },
      async ({ port, actor, context, path }) =>
        port.background.set(actor, path("workspace_id"), await body(context, BackgroundBody)),
    ),
  ];
}
