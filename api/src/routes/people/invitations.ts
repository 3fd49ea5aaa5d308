/*
 * Lets owners list, send and revoke invitations to their brand, and lets an invited person redeem
 * one without being signed in. The owner routes find their port through the actor, while redeeming
 * finds it through the workspace that the token belongs to. Redeeming runs in a fixed order: open
 * the token, accept it on that brand's port, issue a session for the person accepted, then set the
 * cookie.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { authenticateCaller } from "../../gateway/authentication.ts";
import { ok } from "../../gateway/envelopes.ts";
import type { GatewayDeps } from "../../gateway/gateway-deps.ts";
import { body } from "../../gateway/request-body.ts";
import { route, type Route, type RouteContext } from "../../gateway/route.ts";
import { setSessionCookie } from "../../gateway/session-cookie.ts";
import { DEFAULT_SESSION_TTL } from "../../identity/credentials.ts";
import type { Invitation } from "../../identity/records.ts";
import { idText, nameText, orgRouteKinds, rangesBody } from "../org/org-requests.ts";
import type { AssignmentView } from "../org/org-views.ts";

export interface InvitationsPort {
  /** Newest first. */
  invitations(): InvitationView[];
  /** The link is shown this once: only its hash is kept. */
  invite(actor: Actor, input: InvitationRequest): InvitationView & { link: string };
  /**
   * Takes no actor: the port was already obtained for one, and forOwners has checked the role.
   */
  revokeInvitation(id: string): InvitationView;
  /** `signed_in_as` is whoever the caller has proved to be, if anybody. */
  accept(token: string, input: { name?: string | undefined; signed_in_as?: string | undefined }): Promise<AcceptedView>;
}

export interface InvitationView extends Invitation {
  state: "open" | "accepted" | "revoked" | "expired";
  invited_by_name: string;
}

export interface AcceptedView {
  workspace_id: string;
  workspace_name: string;
  email: string;
  person_id: string;
  assignments: AssignmentView[];
}

/**
 * Ownership can't be given by invitation, as role allows only member or manager. The address is
 * checked for length alone, so its form is left to the port.
 */
const invitationBody = z.object({
  email: z.string().max(254),
  name: nameText.optional(),
  role: z.enum(["member", "manager"]).optional(),
  position_id: idText.optional(),
  ranges: rangesBody.optional(),
});
/**
 * Accepts any string as a token, even an empty one; openInvitation has to judge it.
 */
const acceptanceBody = z.object({ token: z.string(), name: z.string().max(200).optional() });

export type InvitationRequest = z.infer<typeof invitationBody>;

/**
 * Has no braces of its own, so the invite route can add link inside the same object text.
 */
const INVITATION = "id, email, name?, role, ranges, position_id?, invited_by, expires_at, state";

export function invitationRoutes(portOf: (actor: Actor) => Promise<InvitationsPort>): Route[] {
  const { forOwners } = orgRouteKinds(portOf);
  return [
    forOwners(
      {
        method: "get",
        path: "/v1/org/invitations",
        operationId: "listInvitations",
        summary: "发出去的邀请，最新的在前",
        returns: `[{ ${INVITATION} }]`,
      },
      ({ port }) => port.invitations(),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/invitations",
        operationId: "invite",
        summary: "邀请一位同事，可以直接指定岗位",
        body: invitationBody,
        status: 201,
        returns: `{ ${INVITATION}, link }；链接只在这里给一次`,
        humanOnly: "邀请链接能让人登录",
      },
      async ({ port, actor, context }) => port.invite(actor, await body(context, invitationBody)),
    ),
    forOwners(
      {
        method: "delete",
        path: "/v1/org/invitations/:id",
        operationId: "revokeInvitation",
        summary: "收回一条还没被接受的邀请",
        returns: `{ ${INVITATION} }`,
      },
      ({ port, path }) => port.revokeInvitation(path("id")),
    ),
  ];
}

/** The token picks the brand, whichever one the caller may be signed in to. */
export function redeemInvitationRoute(portOf: (workspace_id: string) => Promise<InvitationsPort>): Route {
  return route(
    {
      method: "post",
      path: "/v1/invitations/accept",
      operationId: "acceptInvitation",
      summary: "接受邀请，并登录到那个品牌",
      tag: "identity",
      auth: "public",
      body: acceptanceBody,
      returns: "{ workspace_id, workspace_name, email, person_id, assignments }，并设置会话 cookie",
    },
    async (context, deps) => {
      const { token, name } = await body(context, acceptanceBody);
      // The workspace comes from the opened token and not from the request, so a client can't name
      // another brand. If opening throws, no port is fetched and nothing is accepted.
      const port = await portOf(deps.identity.openInvitation(token).workspace_id);
      // signedInPerson runs before accept starts, so the port learns who the caller was before
      // this request signs them in.
      const accepted = await port.accept(token, { name, signed_in_as: signedInPerson(context, deps) });
      // Issued for the person whom accept returned, who need not be the one signed in before.
      // Should accept fail, no session exists and the caller's present cookie is left alone.
      const session = deps.identity.issue("session", accepted.person_id, accepted.workspace_id, DEFAULT_SESSION_TTL);
      setSessionCookie(context, deps, session.token);
      // The session token travels only in the cookie; the body holds the accepted view without it.
      return ok(context, accepted);
    },
  );
}

/**
 * Finds out who is calling on a public route, where being nobody is a normal answer and not an
 * error.
 */
function signedInPerson(context: RouteContext, deps: GatewayDeps): string | undefined {
  // A closure keeps the call bound to context.req, so the lookup can be passed on as a plain
  // function.
  const header = (name: string) => context.req.header(name);
  try {
    const { principal } = authenticateCaller(deps, { bearer: header("authorization"), header, needsOwnOrigin: true });
    // A run's token proves no person here, so it counts the same as having no credential.
    return principal.kind === "runtime" ? undefined : principal.person_id;
  } catch (error) {
    // A missing or stale credential makes the caller a stranger, as most who are invited are.
    if (error instanceof ApiError) return undefined;
    // Other failures must surface: swallowing them would treat a signed-in person as a stranger
    // whenever authentication itself broke.
    throw error;
  }
}
