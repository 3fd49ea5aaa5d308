/*
 * Takes an invitation from its making to its acceptance. Inviting stores the position and ranges
 * and gives out a link with the token. Accepting checks the token against this brand and the
 * inviter's present rights, then creates the membership, grants the duties and admits the person
 * to the company in one transaction. The state shown is worked out anew for each view, so it can
 * change when the inviter's rights do.
 */
import {
  ApiError,
  brandNameOf,
  hasExpired,
  holdsOwnerRole,
  type Invitation,
  type InvitationsPort,
  type InvitationView,
} from "@plenvaro/api";
import { MEMBER_ROLE_ID, type Assignment, type RangeRef } from "@plenvaro/roles";
import type { Server } from "../../assembly/server.ts";
import { canAdministerOrganization, organizationOfBrand, peopleOf } from "../directory/standing.ts";
import { admitToCompany } from "./admission.ts";
import { hasLeft, releaseFormerAddress } from "./former-accounts.ts";
import type { PeopleContext } from "./people-context.ts";

export function invitationOperations({ brand, org, slots }: PeopleContext): InvitationsPort {
  const { server } = brand;
  const { identity, roles } = server;

  function viewOf(invitation: Invitation): InvitationView {
    return { ...invitation, state: stateOf(invitation), invited_by_name: org.personName(invitation.invited_by) };
  }

  // The order decides: an accepted invitation stays accepted even if the inviter later loses the
  // right or the date passes, and a revoked one never shows as expired.
  function stateOf(invitation: Invitation): InvitationView["state"] {
    if (invitation.accepted_at) return "accepted";
    if (invitation.revoked_at || !isStillBacked(server, invitation)) return "revoked";
    return hasExpired(brand.clock, invitation.expires_at) ? "expired" : "open";
  }

  // Only product lines are looked up, and one of another brand counts as missing. Ranges of other
  // kinds pass unchecked.
  const exists = ({ kind, id }: RangeRef) =>
    kind !== "product_line" || roles.productLines.get(id)?.workspace_id === brand.id;

  /** What has been deleted since the invitation was made is left out, so that the person still gets in. */
  function grantInvited({ position_id, ranges, invited_by }: Invitation, person_id: string): Assignment[] {
    // A position that is no longer found is no error here, unlike in `invite`. The person then
    // gets the member role and the remaining ranges.
    const position = position_id === undefined ? undefined : org.positionFor(position_id);
    // Only duties marked as default come with the position: with a as default and b not, the
    // person gets the member role and a.
    const duties = position?.roles.filter((duty) => duty.default === true).map(({ role }) => role) ?? [];
    return org.grant({
      person_id,
      granted_by: invited_by,
      roleIds: [MEMBER_ROLE_ID, ...duties].filter((role_id) => org.roleOf(role_id)),
      ranges: ranges.filter(exists),
      ...(position && { position_id: position.id }),
    });
  }

  return {
    invitations: () => identity.listInvitations(brand.id).toReversed().map(viewOf),

    invite(actor, { email, name, role = "member", position_id, ranges = [] }) {
      // The position and the product lines are checked before anything is stored, so a refusal
      // here leaves neither an invitation nor an event.
      const position = position_id === undefined ? undefined : org.requirePosition(position_id);
      for (const { kind, id } of ranges) if (kind === "product_line") roles.productLines.require(id, brand.id);
      const { invitation, token } = identity.createInvitation({
        workspace_id: brand.id,
        email,
        role,
        ranges,
        invited_by: actor.person_id,
        ...(name && { name }),
        ...(position && { position_id: position.id }),
      });
      const email_domain = domainOf(invitation.email);
      org.emit(actor, "invitation.created", { invitation_id: invitation.id, email_domain });
      // The link is added here and not in `viewOf`, so listing the invitations doesn't give it
      // again.
      return { ...viewOf(invitation), link: `${slots.entryUrlOf?.(brand) ?? server.baseUrl()}/invite/${token}` };
    },

    revokeInvitation(id) {
      const invitation = identity.revokeInvitation(brand.id, id);
      if (!invitation) throw new ApiError("not_found", "没有这条邀请");
      // Accepting has already made a member, which revoking the invitation wouldn't undo, so this
      // case ends in a conflict that points to removal.
      if (!invitation.accepted_at) return viewOf(invitation);
      throw new ApiError("conflict", "这条邀请已经被接受了。要请他离开，到成员里点「请他离开」。");
    },

    async accept(token, { name, signed_in_as }) {
      const invitation = identity.openInvitation(token);
      // The inviter may have lost the right since the invitation was made, so it is checked again.
      // Both cases get the same answer, which doesn't tell them apart.
      if (invitation.workspace_id !== brand.id || !isStillBacked(server, invitation)) {
        throw new ApiError("not_found", "邀请链接无效或已过期");
      }
      // Must come before the lookup below. Somebody who has left everything gives up the address
      // here, so the lookup no longer finds the old account.
      releaseFormerAddress(identity, invitation.email);
      const invitee = identity.personByEmail(invitation.email)?.id;
      // An unknown address passes, and so does an invitee who is signed in as themselves. Only an
      // existing account without that sign-in is weighed against the inviter.
      if (invitee !== undefined && invitee !== signed_in_as && isBeyondInviter(server, invitee, invitation)) {
        throw new ApiError("forbidden", "这个邮箱在这里已经有账号了。先用它登录，再打开这条邀请链接。");
      }
      // A grant that fails leaves the token unspent.
      const { person, workspace, granted } = identity.transaction(() => {
        // Comes first because the grant and the admission both need the person's id, which a
        // newcomer has only from here on.
        const accepted = identity.acceptInvitation(token, { name });
        const assignments = grantInvited(invitation, accepted.person.id);
        admitToCompany(brand, accepted.person.id);
        return { ...accepted, granted: assignments };
      });
      const person_id = person.id;
      // Logged after the transaction, so an acceptance that was rolled back leaves no event. The
      // actor is the person who accepted, not the inviter.
      org.emit({ person_id }, "invitation.accepted", { invitation_id: invitation.id, person_id });
      const assignments = granted.map((assignment) => org.viewOf(assignment));
      return {
        workspace_id: brand.id,
        workspace_name: brandNameOf(workspace),
        email: person.email,
        person_id,
        assignments,
      };
    },
  };
}

/** All of an address that the event log may hold. */
export function domainOf(email: string): string {
  // Cuts at the last "@", as a quoted local part may contain one too. Without any, the whole text
  // comes back, so callers must pass a full address.
  return email.slice(email.lastIndexOf("@") + 1);
}

/** Whether the inviter could make it again. A company's administrator lets people in, but gives no position. */
function isStillBacked(server: Server, { workspace_id, invited_by, position_id }: Invitation): boolean {
  // Someone with the owner role backs any invitation. For anyone else, one that names a position
  // fails, even if they administer the company.
  if (holdsOwnerRole(server, { person_id: invited_by, workspace_id })) return true;
  const company = organizationOfBrand(server.identity, workspace_id);
  return position_id === undefined && company !== undefined && canAdministerOrganization(company, invited_by);
}

/** The inviter has seen the link, and accepting it signs in. So it must not open more than the inviter has already. */
function isBeyondInviter(server: Server, person_id: string, invitation: Invitation): boolean {
  const { identity } = server;
  const { invited_by } = invitation;
  const owns = (holder: string, workspace_id: string) => holdsOwnerRole(server, { person_id: holder, workspace_id });
  // One brand is enough: if the invitee is a plain member of A and B and the inviter holds the
  // owner role only in A, then B makes this true.
  const inBrands = identity
    .workspacesOf(person_id)
    .some(({ id, owner_id }) => owner_id === person_id || owns(person_id, id) || !owns(invited_by, id));
  // The same test for companies: the invitee owns one, the inviter doesn't belong to it, or only
  // the invitee administers it.
  const inCompanies = identity
    .organizationsOf(person_id)
    .some(
      (company) =>
        company.owner_id === person_id ||
        !peopleOf(identity, company).includes(invited_by) ||
        (canAdministerOrganization(company, person_id) && !canAdministerOrganization(company, invited_by)),
    );
  // A former member of this brand counts too, even if all their present brands and companies are
  // within the inviter's reach.
  return inBrands || inCompanies || hasLeft(identity, invitation.workspace_id, person_id);
}
