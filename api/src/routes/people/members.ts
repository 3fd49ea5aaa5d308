/*
 * Serves the routes on a brand's members: listing them, leaving, previewing and carrying out a
 * removal, and handing on ownership. Who may call is settled by the kind of route, and the port
 * then does the work and reports what it changed. Leaving acts on the actor alone, while removal
 * and transfer act on a person whom the owner names.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, orgRouteKinds } from "../org/org-requests.ts";
import type { AssignmentView } from "../org/org-views.ts";

export interface MembersPort {
  /** One for each membership, also for those that have ended. */
  members(): MemberView[];
  /**
   * There is no person_id to pass, so a caller can take only themselves out. disconnected is
   * optional, so treat its absence separately from 0.
   */
  leave(actor: Actor): Promise<Departure & { disconnected?: number }>;
  removeMember(actor: Actor, person_id: string): Promise<{ revoked_assignments: number; disconnected?: number }>;
  /**
   * Meant to be asked before removeMember. Nothing ties the two calls together, so the connections
   * may have changed by the time the removal runs.
   */
  removePreview(person_id: string): Promise<{ personal_connections: PersonalConnection[] }>;
  /** The actor stays an owner too. */
  transferOwner(
    actor: Actor,
    input: { person_id: string },
  ): { person_id: string; person_name: string; assignment_id: string; already: boolean };
}

export interface MemberView {
  person_id: string;
  name: string;
  email: string;
  role: string;
  joined_at: string;
  /**
   * The list keeps memberships that have ended, so whoever wants only present members has to
   * filter on this.
   */
  left_at?: string;
  positions: { id: string; name: string }[];
  assignments: AssignmentView[];
}

export interface Departure {
  revoked_assignments: number;
  /** The unfinished todos that went back to the claim pool. */
  returned: number;
}

/** An account that a person connected under their own name. */
export interface PersonalConnection {
  workspace_id: string;
  id: string;
  label: string;
}

/**
 * Checks only that the id is 1 to 300 characters after trimming; whether it names a member is for
 * the port to decide.
 */
const successorBody = z.object({ person_id: idText });

export function memberRoutes(portOf: (actor: Actor) => Promise<MembersPort>): Route[] {
  // The three kinds differ in who gets through: the list is open to runs as well, leaving needs a
  // person but not an owner, and the rest need an owner.
  const { forMembers, forPeople, forOwners } = orgRouteKinds(portOf);
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/org/members",
        operationId: "listMembers",
        summary: "品牌的成员和各自的岗位，已经离开的也在",
        returns: "[{ person_id, name, email, role, joined_at, left_at?, positions, assignments }]",
      },
      ({ port }) => port.members(),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/org/leave",
        operationId: "leaveBrand",
        summary: "自己退出这个品牌；公司模式里要走离职",
        returns: "{ revoked_assignments, returned, disconnected? }",
        humanOnly: "退出要本人来做",
      },
      ({ port, actor }) => port.leave(actor),
    ),
    forOwners(
      {
        method: "get",
        path: "/v1/org/members/:person_id/remove-preview",
        operationId: "previewMemberRemoval",
        summary: "请他离开会断开哪些个人连接",
        returns: "{ personal_connections: [{ workspace_id, id, label }] }",
      },
      ({ port, path }) => port.removePreview(path("person_id")),
    ),
    forOwners(
      {
        method: "delete",
        path: "/v1/org/members/:person_id",
        operationId: "removeMember",
        summary: "请一位成员离开：权限和凭据立刻失效",
        returns: "{ revoked_assignments, disconnected? }",
        humanOnly: "请人离开要负责人本人来做",
      },
      ({ port, actor, path }) => port.removeMember(actor, path("person_id")),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/org/owner-transfer",
        operationId: "transferOwner",
        summary: "把负责人身份交给一位成员，自己的那份留着",
        body: successorBody,
        returns: "{ person_id, person_name, assignment_id, already }",
        humanOnly: "转交负责人要本人来做",
      },
      async ({ port, actor, context }) => port.transferOwner(actor, await body(context, successorBody)),
    ),
  ];
}
