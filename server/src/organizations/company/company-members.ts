import { ApiError, type CompanyMembersPort } from "@plenvaro/api";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import type { Server } from "../../assembly/server.ts";
import { organizations } from "../feature.ts";
import { modeOf, welcomeColleague } from "../modes.ts";
import type { Acting } from "../org-context.ts";
import { people } from "../people/feature.ts";
import { domainOf } from "../people/invitations.ts";
import { requireAdministrator } from "../standing.ts";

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

  /** Every brand is asked before the first is left. The company's own record comes last, so a crash can be made up for. */
  async function remove(by: Acting, leaving: Leaving) {
    const { org_id, person_id } = leaving;
    const company = identity.requireOrganization(org_id);
    if (company.owner_id === person_id) {
      throw new ApiError("invalid_input", "组织所有者不能从组织里移除；先把所有权转给别人");
    }
    await assertMayGo(leaving);
    const mode = modeOf(identity, company);
    const left: string[] = [];
    let revoked_assignments = 0;
    for (const brand of brandsOf(org_id)) {
      if (identity.activeMembership(brand.id, person_id)) {
        passOnBrand(brand.id, person_id);
        const departure = await (await brand.use(people)).removeMemberAs(by, person_id, mode);
        revoked_assignments += departure.revoked_assignments;
        left.push(brand.id);
      }
      revoked_assignments += (await brand.use(organizations)).revokeAll(by, person_id).length;
      revokeInvitationsOf(brand.id, person_id);
    }
    identity.removeOrganizationMember(org_id, person_id);
    return { person_id, brands: left, revoked_assignments };
  }

  /** Also in a brand that the person never entered: the link would let them back into the company. */
  function revokeInvitationsOf(workspace_id: string, person_id: string): void {
    for (const { id, email, invited_by, used } of identity.listInvitations(workspace_id)) {
      const isKnownToThem = invited_by === person_id || identity.personByEmail(email)?.id === person_id;
      if (!used && isKnownToThem) identity.revokeInvitation(workspace_id, id);
    }
  }

  /** An administrator is on record as the owner of the brands that they added. Another of its owners takes that over. */
  function passOnBrand(workspace_id: string, leaver: string): void {
    const workspace = identity.requireWorkspace(workspace_id);
    if (workspace.owner_id !== leaver) return;
    const owners = server.roles.assignments.listByRole(OWNER_ROLE_ID, { workspace_id });
    const heir = owners.find(({ person_id }) => person_id !== leaver);
    if (heir) identity.putWorkspace({ ...workspace, owner_id: heir.person_id });
  }

  return {
    assertMayGo,

    invite(actor, org_id, { email, name, role, brands: wanted }) {
      requireAdministrator(identity, actor, org_id);
      const workspaceIds = [...new Set(wanted)];
      const foreign = workspaceIds.find((id) => identity.getWorkspace(id)?.org_id !== org_id);
      if (foreign !== undefined) throw new ApiError("not_found", `这家公司下没有这个品牌：${foreign}`);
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
      const { connections } = server.shared(people);
      for (const { id } of brandsOf(leaving.org_id)) {
        await connections
          ?.disconnectPersonal(id, leaving.person_id)
          .catch((error: unknown) => server.report("disconnecting a leaver's personal connections", error));
      }
    },
  };
}
