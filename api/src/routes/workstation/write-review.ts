/*
 * Serves one on/off setting for each position, read with GET and changed with PUT on the same
 * path. Each request gets its port from `portOf` for the actor it resolves to, and the position is
 * the request's own assignment, so the body carries nothing but the switch.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { ok } from "../../gateway/envelopes.ts";
import { READ_OWN_CARDS, refuseRuntimeToken } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import { assignmentOf, resolveActor } from "../../gateway/request-context.ts";
import { route, type Route } from "../../gateway/route.ts";

export interface WriteReviewSetting {
  /** As on cards: the assignment by which a person holds it. */
  position_id: string;
  review_before_send: boolean;
}

export interface WriteReviewPort {
  get(position_id: string): WriteReviewSetting;
  set(position_id: string, on: boolean): WriteReviewSetting;
}

const SwitchBody = z.object({ on: z.boolean() });

export function writeReviewRoutes(portOf: (actor: Actor) => Promise<WriteReviewPort>): Route[] {
  // Spread into both routes, so that path, authorization and answer shape can't drift apart
  // between reading and writing.
  const shared = {
    path: "/v1/write-review",
    tag: "role",
    auth: "bearer",
    assignment: true,
    authz: READ_OWN_CARDS,
    returns: "{ position_id, review_before_send }",
  } as const;
  return [
    route(
      { ...shared, method: "get", operationId: "getWriteReview", summary: "我的岗位有没有开「发之前让我看一眼」" },
      async (context, deps) => ok(context, (await portOf(resolveActor(context, deps))).get(assignmentOf(context).id)),
    ),
    route(
      {
        ...shared,
        method: "put",
        operationId: "setWriteReview",
        summary: "开或关「发之前让我看一眼」",
        body: SwitchBody,
      },
      async (context, deps) => {
        // Has to come first: a caller refused here gets no port, and nothing is set. Reading the
        // setting has no such check.
        refuseRuntimeToken(context);
        const { on } = await body(context, SwitchBody);
        return ok(context, (await portOf(resolveActor(context, deps))).set(assignmentOf(context).id, on));
      },
    ),
  ];
}
