/*
 * Adds people to a company and takes them out again, across the brands that belong to it. Inviting
 * parses a body and answers with the tokens for the chosen brands; offboarding needs only the two
 * ids in the path and reports what was withdrawn. Both handlers pass the actor on, so the port
 * knows who is asking.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import type { OrganizationRole } from "../../identity/records.ts";
import { idText, nameText, orgRouteKinds } from "../org/org-requests.ts";

/** For a company's administrators, across all its brands. */
export interface CompanyMembersPort {
  /**
   * `typeof inviteBody` is used only as a type and is erased at run time, so the schema may be
   * declared further down.
   */
  invite(actor: Actor, org_id: string, input: z.infer<typeof inviteBody>): CompanyInvitation;
  offboard(
    actor: Actor,
    org_id: string,
    person_id: string,
  ): Promise<{ person_id: string; brands: string[]; revoked_assignments: number }>;
}

export interface CompanyInvitation {
  email: string;
  /** In the company, after the call: whoever was a member already keeps theirs. */
  role: OrganizationRole;
  brands: string[];
  /**
   * Each token belongs to one workspace and has its own expiry, so a person invited to several
   * brands can't use one token for them all.
   */
  tokens: { workspace_id: string; token: string; expires_at: string }[];
}

/**
 * `brands` must be sent but may be empty, which asks for company membership without any brand.
 * `role` can't name an owner, and when it is left out the port sees undefined. The email is
 * trimmed and limited in length, but its form isn't checked here.
 */
const inviteBody = z.object({
  email: z.string().trim().max(254),
  name: nameText.optional(),
  role: z.enum(["admin", "member"]).optional(),
  brands: z.array(idText).max(100),
});

export function companyMemberRoutes(portOf: (actor: Actor) => Promise<CompanyMembersPort>): Route[] {
  const { forPeople } = orgRouteKinds(portOf, "organization");
  return [
    forPeople(
      {
        method: "post",
        path: "/v1/organizations/:id/members",
        operationId: "inviteToOrganization",
        summary: "把一个人加进公司，并给每个选中的品牌发一份邀请",
        body: inviteBody,
        status: 201,
        returns: "{ email, role, brands, tokens: [{ workspace_id, token, expires_at }] }",
        humanOnly: "拿到邀请的人能登录",
      },
      async ({ port, actor, path, context }) => port.invite(actor, path("id"), await body(context, inviteBody)),
    ),
    forPeople(
      {
        method: "delete",
        path: "/v1/organizations/:id/members/:person_id",
        operationId: "offboardFromOrganization",
        summary: "让一个人离开公司和它的所有品牌，撤掉他的全部分配",
        returns: "{ person_id, brands, revoked_assignments }",
      },
      ({ port, actor, path }) => port.offboard(actor, path("id"), path("person_id")),
    ),
  ];
}
