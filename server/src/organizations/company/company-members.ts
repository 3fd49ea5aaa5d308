import { ApiError, type CompanyMembersPort } from "@plenvaro/api";
import type { Server } from "../../assembly/server.ts";
import type { OrgChart } from "../chart/org-chart.ts";
import { organizations } from "../feature.ts";
import { modeOf, welcomeColleague } from "../directory/modes.ts";
import type { Acting } from "../org-context.ts";
import { people } from "../people/feature.ts";
import { releaseFormerAddress } from "../people/former-accounts.ts";
import { domainOf } from "../people/invitations.ts";
import { requireAdministrator } from "../directory/standing.ts";

export interface Leaving {
  org_id: string;
  person_id: string;
}

export interface CompanyMembers extends CompanyMembersPort {
  /** Refuses a brand's last owner. */
  assertMayGo(leaving: Leaving): Promise<void>;
  /** The person leaves by their own choice, and takes their personal connections along. */
  optOut(leaving: Leaving): Promise<void>;
}

/** People coming to a whole company and leaving it. What that means in each brand is the `people` feature's. */
export function createCompanyMembers(server: Server): CompanyMembers {
  const { identity, brands } = server;
  const brandsOf = (org_id: string) => identity.brandsOf(org_id).map(({ id }) => brands.forWorkspace(id));

  async function assertMayGo({ org_id, person_id }: Leaving): Promise<void> {
    for (const brand of brandsOf(org_id)) (await brand.use(organizations)).assertNotLastOwner(person_id);
  }

  /**
   * Every brand is asked and left without a wait in between, so that of two owners who go at once the second is refused
   * before they lose anything. The company's own record comes last, so a crash can be made up for.
   */
  async function remove(by: Acting, { org_id, person_id }: Leaving) {
    const all = await Promise.all(
      brandsOf(org_id).map(async (brand) => ({ org: await brand.use(organizations), staff: await brand.use(people) })),
    );
    const company = identity.requireOrganization(org_id);
    if (company.owner_id === person_id) {
      throw new ApiError("invalid_input", "组织所有者不能从组织里移除；先把所有权转给别人");
    }
    for (const { org } of all) org.assertNotLastOwner(person_id);
    const mode = modeOf(identity, company);
    const left = all.filter(({ org }) => identity.activeMembership(org.workspace_id, person_id));
    for (const { org } of left) passOnBrand(org, person_id);
    const departures = await Promise.all(left.map(({ staff }) => staff.removeMemberAs(by, person_id, mode)));
    let revoked_assignments = departures.reduce((sum, departure) => sum + departure.revoked_assignments, 0);
    // Also in a brand that the person never entered: a link to it would let them back into the company.
    for (const { org, staff } of all) {
      revoked_assignments += org.revokeAll(by, person_id).length;
      staff.revokeInvitationsOf(person_id);
    }
    identity.removeOrganizationMember(org_id, person_id);
    return { person_id, brands: left.map(({ org }) => org.workspace_id), revoked_assignments };
  }

  /** An administrator is on record as the owner of the brands that they added. Another of its owners takes that over. */
  function passOnBrand(chart: OrgChart, leaver: string): void {
    const workspace = identity.requireWorkspace(chart.workspace_id);
    const heir = chart.owners().find(({ person_id }) => person_id !== leaver);
    if (workspace.owner_id === leaver && heir) identity.putWorkspace({ ...workspace, owner_id: heir.person_id });
  }

  return {
    assertMayGo,

    invite(actor, org_id, { email, name, role, brands: wanted }) {
      requireAdministrator(identity, actor, org_id);
      const workspaceIds = [...new Set(wanted)];
      const foreign = workspaceIds.find((id) => identity.getWorkspace(id)?.org_id !== org_id);
      if (foreign !== undefined) throw new ApiError("not_found", `这家公司下没有这个品牌：${foreign}`);
      releaseFormerAddress(identity, email);
      const person = identity.createPerson({ email, name: name ?? email.slice(0, email.indexOf("@")) });
      const member = welcomeColleague(server, org_id, person.id, role);
      const tokens = workspaceIds.map((workspace_id) => {
        const terms = { workspace_id, email: person.email, invited_by: actor.person_id };
        const { invitation, token } = identity.createInvitation(terms);
        brands.forWorkspace(workspace_id).events.append({
          type: "invitation.created",
          actor: { kind: "person", id: actor.person_id },
          payload: { invitation_id: invitation.id, email_domain: domainOf(person.email) },
        });
        return { workspace_id, token, expires_at: invitation.expires_at };
      });
      return { email: person.email, role: member.role, brands: workspaceIds, tokens };
    },

    async offboard(actor, org_id, person_id) {
      requireAdministrator(identity, actor, org_id);
      return remove(actor, { org_id, person_id });
    },

    async optOut(leaving) {
      await remove(leaving, leaving);
      for (const brand of brandsOf(leaving.org_id))
        await (await brand.use(people)).disconnectPersonal(leaving.person_id);
    },
  };
}
