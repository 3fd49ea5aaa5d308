/*
 * Builds the HTTP routes by which someone asks to join a company on another server and by which
 * that company answers. One group serves people on this server: orgRouteKinds gives each handler a
 * port for the acting person, and the handler returns the port's plain result. The other group is
 * called by other servers without a signed-in user, so it works through a separate door and wraps
 * its own replies with ok. In both, a body schema is used twice, once to describe the route and
 * once to parse the request, so the two cannot drift apart.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { ok } from "../../gateway/envelopes.ts";
import { body } from "../../gateway/request-body.ts";
import { param } from "../../gateway/request-context.ts";
import { route, type Route, type RouteParameter } from "../../gateway/route.ts";
import { idText, orgRouteKinds } from "../org/org-requests.ts";
import { application, membershipRequestBody, type MembershipsPort, type PeerDoor } from "./memberships-port.ts";

/**
 * When `uses` is left out, create receives undefined and the number is the port's to choose. When
 * given, it must be a whole number: 1 and 100 pass, while 0, 101 and 2.5 fail.
 */
const codeBody = z.object({ uses: z.int().min(1).max(100).optional() });
const decisionBody = z.object({ action: z.enum(["approve", "reject"]) });
/**
 * The schema settles only the shape of the ticket. Whether it belongs to the request in the path
 * is for claim to decide, which gets both.
 */
const claimBody = z.object({ ticket: z.string(), login: z.boolean().optional() });
const supersedeBody = z.object({ ticket: z.string(), company_key: idText });

/**
 * These response shapes are plain text for the route descriptions. The compiler does not compare
 * them with what the port returns, so a changed field has to be edited here by hand.
 */
const CODE = "{ code, created_by, expires_at, uses_left, usable }";
const REQUEST = "{ id, person, via, status, direction, created_at, decided_at?, remote? }";

/**
 * A function is passed in rather than a port, because a port belongs to an actor, who is known
 * only once a request arrives.
 */
export function membershipRoutes(portOf: (actor: Actor) => Promise<MembershipsPort>): Route[] {
  // Codes and incoming requests go through forOwners. Finding, applying to and entering another
  // company go through forPeople.
  const { forPeople, forOwners } = orgRouteKinds(portOf);
  return [
    forOwners(
      {
        method: "get",
        path: "/v1/memberships/invites",
        operationId: "listInviteCodes",
        summary: "这个品牌的邀请码",
        returns: `[${CODE}]`,
        humanOnly: "邀请码只给负责人本人看",
      },
      ({ port }) => port.codes(),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/memberships/invites",
        operationId: "createInviteCode",
        summary: "出一个邀请码：同事在自己那台上凭它申请加入",
        body: codeBody,
        status: 201,
        returns: CODE,
      },
      async ({ port, actor, context }) => port.create(actor, (await body(context, codeBody)).uses),
    ),
    forOwners(
      {
        method: "get",
        path: "/v1/memberships/requests",
        operationId: "listMembershipRequests",
        summary: "别人发来的加入申请",
        returns: `[${REQUEST}]`,
      },
      ({ port }) => port.requests(),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/memberships/requests/:id/decide",
        operationId: "decideMembershipRequest",
        summary: "同意或拒绝一条加入申请；它的卡随之收回",
        body: decisionBody,
        returns: REQUEST,
        humanOnly: "让谁加入要负责人本人来定",
      },
      async ({ port, actor, path, context }) =>
        port.decide(actor, path("id"), (await body(context, decisionBody)).action),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/memberships/peers",
        operationId: "listLocalPeers",
        summary: "局域网里找得到的公司",
        returns: "[{ peer_id, label, company_key, url }]",
      },
      ({ port }) => port.peers(),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/memberships/joins",
        operationId: "applyForMembership",
        summary: "申请加入同事那台：凭它的地址和邀请码，或者局域网里找到的 peer_id",
        body: application,
        status: 201,
        returns: REQUEST,
        humanOnly: "申请加入要本人来做",
      },
      async ({ port, actor, context }) => port.apply(actor, await body(context, application)),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/memberships/joins",
        operationId: "listOwnMembershipRequests",
        summary: "我发出去的申请，现在各是什么状态",
        returns: `[${REQUEST}]`,
      },
      ({ port, actor }) => port.joins(actor),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/memberships/joins/:id/enter",
        operationId: "enterPeer",
        summary: "对方同意之后，取一条进它工作台的一次性链接",
        returns: "{ url }",
        humanOnly: "这条链接能让人登录",
      },
      ({ port, actor, path }) => port.enter(actor, path("id")),
    ),
  ];
}

/**
 * `as const` keeps "post" and "public" as literal types when this is spread into a description;
 * otherwise both would widen to string.
 */
const FROM_PEER = { method: "post", tag: "memberships", auth: "public" } as const;
const REQUEST_ID: RouteParameter = { name: "id", in: "path", required: true, description: "申请的 id" };

/** Called by the applicant's own server. */
export function peerRoutes(doorOf: () => Promise<PeerDoor>): Route[] {
  // The door is fetched inside each handler, so building the routes opens nothing. It is also
  // awaited before the body is read: if doorOf fails, that error is reported even when the body is
  // malformed too.
  return [
    route(
      {
        ...FROM_PEER,
        path: "/v1/memberships/requests",
        operationId: "receiveMembershipRequest",
        summary: "收下另一台发来的加入申请",
        body: membershipRequestBody,
        returns: `${REQUEST}，另有 company_key`,
      },
      async (context) => ok(context, await (await doorOf()).receive(await body(context, membershipRequestBody)), 201),
    ),
    route(
      {
        ...FROM_PEER,
        path: "/v1/memberships/requests/:id/claim",
        operationId: "claimMembershipRequest",
        summary: "凭票据问申请的结果；同意了的可以换一次性的进门 token",
        params: [REQUEST_ID],
        body: claimBody,
        returns: "{ status, workspace_label?, login_token?, expires_at? }",
      },
      async (context) =>
        ok(context, await (await doorOf()).claim(param(context, "id"), await body(context, claimBody))),
    ),
    route(
      {
        ...FROM_PEER,
        path: "/v1/memberships/requests/:id/supersede",
        operationId: "supersedeMembershipRequest",
        summary: "凭票据告知：同一家公司的另一台已经先批了",
        params: [REQUEST_ID],
        body: supersedeBody,
        returns: "{ voided }",
      },
      async (context) =>
        ok(context, await (await doorOf()).supersede(param(context, "id"), await body(context, supersedeBody))),
    ),
  ];
}
