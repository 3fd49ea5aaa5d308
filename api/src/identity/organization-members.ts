/*
 * Adds and removes the people of a company, changes their roles and hands over its ownership,
 * carrying removals and handovers through to the company's brands. Calls load the organization
 * first, check the request, change the `members` list in memory and then write the whole record
 * back. Where brands are touched too, all the writes share one store transaction. The owner is
 * recorded twice, as `owner_id` and as an entry with role "owner", so both are changed together,
 * by a handover.
 */
import type { Clock, Store } from "@plenvaro/core";
import { ApiError } from "../gateway/api-error.ts";
import type { OrganizationRecords, Organizations } from "./organizations.ts";
import type { People } from "./people.ts";
import { isActive, type Organization, type OrganizationMember, type OrganizationRole } from "./records.ts";
import type { Workspaces } from "./workspaces.ts";

/** Keeps a company's members and the memberships of its brands in step. */
export interface OrganizationMembers {
  /** Gives an active member's entry unchanged. */
  addOrganizationMember(input: { org_id: string; person_id: string; role?: OrganizationRole }): OrganizationMember;
  /** Also from every brand of the company; `brands` are those in which a membership ended. */
  removeOrganizationMember(org_id: string, person_id: string): { organization: Organization; brands: string[] };
  /**
   * Someone without an active entry gets one with this role; the present owner is refused.
   */
  setOrganizationMemberRole(org_id: string, person_id: string, role: OrganizationRole): OrganizationMember;
  /** Every brand changes hands too. `from_role` is what the former owner becomes. */
  transferOrganizationOwner(org_id: string, to: string, options?: { from_role?: "admin" | "member" }): Organization;
}

export function createOrganizationMembers(
  store: Store,
  clock: Clock,
  directory: People & Workspaces & Organizations,
  records: OrganizationRecords,
): OrganizationMembers {
  /** Changes the person's active entry in the given record, or appends one. */
  function giveRole({ members }: Organization, person_id: string, role: OrganizationRole): OrganizationMember {
    // Ended entries don't count, so a person who comes back gets a second entry with a new
    // `joined_at`, and the old one stays as history.
    const known = activeEntry(members, person_id);
    // Changes the entry in place, so `joined_at` survives a change of role.
    if (known) return Object.assign(known, { role });
    const entry = { person_id, role, joined_at: clock.now() };
    members.push(entry);
    return entry;
  }

  function saveRole(organization: Organization, person_id: string, role: OrganizationRole): OrganizationMember {
    // Comes first, so an unknown person throws before the list is touched.
    directory.requirePerson(person_id);
    const entry = giveRole(organization, person_id, role);
    records.put(organization);
    return entry;
  }

  return {
    addOrganizationMember({ org_id, person_id, role = "member" }) {
      const organization = directory.requireOrganization(org_id);
      // With an active entry nothing is written and the given role is ignored: an admin added
      // again as "member" stays admin.
      return activeEntry(organization.members, person_id) ?? saveRole(organization, person_id, role);
    },

    removeOrganizationMember(org_id, person_id) {
      const organization = directory.requireOrganization(org_id);
      if (person_id === organization.owner_id) {
        throw new ApiError("invalid_input", "组织所有者不能从组织里移除；先把所有权转给别人");
      }
      // Without an active entry the brands are still gone through, as a person can belong to a
      // brand and not to the company's own list.
      const entry = activeEntry(organization.members, person_id);
      if (entry) entry.left_at = clock.now();
      return store.transaction(() => {
        records.put(organization);
        // leaveWorkspace gives undefined where the person had no active membership; `?? []` drops
        // those brands from the answer.
        const ended = directory.brandsOf(org_id).flatMap(({ id }) => directory.leaveWorkspace(id, person_id) ?? []);
        return { organization, brands: ended.map(({ workspace_id }) => workspace_id) };
      });
    },

    setOrganizationMemberRole(org_id, person_id, role) {
      const organization = directory.requireOrganization(org_id);
      if (person_id === organization.owner_id) {
        throw new ApiError("invalid_input", "所有者的角色不能这样改；先把所有权转给别人");
      }
      return saveRole(organization, person_id, role);
    },

    transferOrganizationOwner(org_id, to, { from_role = "admin" } = {}) {
      const organization = directory.requireOrganization(org_id);
      const from = organization.owner_id;
      if (to === from) return organization;
      // An active membership in one brand is enough to take over; giveRole then appends the
      // missing company entry.
      const isInABrand = directory.workspacesOf(to).some((workspace) => workspace.org_id === org_id);
      if (!isInABrand && !activeEntry(organization.members, to)) {
        throw new ApiError("not_found", "这个人还不在这家公司里");
      }
      giveRole(organization, from, from_role);
      giveRole(organization, to, "owner");
      organization.owner_id = to;
      store.transaction(() => {
        records.put(organization);
        for (const brand of directory.brandsOf(org_id).filter(({ owner_id }) => owner_id !== to)) {
          directory.putWorkspace({ ...brand, owner_id: to });
          directory.setMembershipRole(brand.id, to, "owner");
          // A former owner who becomes "admin" of the company is "manager" in the brand; "member"
          // is the same in both.
          directory.setMembershipRole(brand.id, from, from_role === "member" ? "member" : "manager");
        }
      });
      return organization;
    },
  };
}

function activeEntry(members: OrganizationMember[], person_id: string): OrganizationMember | undefined {
  return members.find((member) => member.person_id === person_id && isActive(member));
}
