import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, orgRouteKinds } from "../org/org-requests.ts";

/** A join folds the range groups, product lines and shops of a person's own workspace into the company's brand. */
export interface JoinsPort {
  /** The actor's own; for an owner, all. */
  list(actor: Actor): JoinView[];
  /** Raises the card on which the join is decided. */
  start(actor: Actor, input: { source_workspace_id: string }): Promise<JoinView>;
  /** For the person who joined, or an owner. A second call changes nothing. */
  leave(actor: Actor, join_id: string): JoinLeft;
}

export interface JoinView {
  id: string;
  status: "pending" | "rejected" | "completed" | "left";
  person_id: string;
  source_workspace_id: string;
  summary: string;
  created_at: string;
  approval_id?: string;
  /** Once it is completed: which of the company's objects stands for which of the person's. */
  aliases?: { kind: string; from: string; to: string }[];
}

export interface JoinLeft {
  /** The person's objects that are their own again. */
  restored: number;
  /** The assignments that gave back what the join had added to them. */
  rewrites: number;
}

const joinBody = z.object({ source_workspace_id: idText });

const JOIN = "{ id, status, person_id, source_workspace_id, summary, created_at, approval_id?, aliases? }";

export function joinRoutes(portOf: (actor: Actor) => Promise<JoinsPort>): Route[] {
  const { forMembers, forPeople } = orgRouteKinds(portOf);
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/org/joins",
        operationId: "listJoins",
        summary: "把个人工作区并进这个品牌的记录",
        returns: `[${JOIN}]`,
      },
      ({ port, actor }) => port.list(actor),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/org/joins",
        operationId: "startJoin",
        summary: "申请把自己的工作区并进这个品牌：逐条对照，出一张卡",
        body: joinBody,
        status: 201,
        returns: JOIN,
      },
      async ({ port, actor, context }) => port.start(actor, await body(context, joinBody)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/org/joins/:id/leave",
        operationId: "leaveJoin",
        summary: "断开一次合并：个人的那份重新归自己",
        returns: "{ restored, rewrites }",
      },
      ({ port, actor, path }) => port.leave(actor, path("id")),
    ),
  ];
}
