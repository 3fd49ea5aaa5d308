import { ApiError, type IdentityService, type Organization, type OrganizationRole } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";

/** Nothing for someone who isn't in the company, or no longer. */
export function organizationRoleOf({ members }: Organization, person_id: string): OrganizationRole | undefined {
  return members.find((member) => member.person_id === person_id && member.left_at === undefined)?.role;
}

export function canAdministerOrganization(organization: Organization, person_id: string): boolean {
  const role = organizationRoleOf(organization, person_id);
  return role === "owner" || role === "admin";
}

export function organizationOfBrand(identity: IdentityService, workspace_id: string): Organization | undefined {
  const org_id = identity.getWorkspace(workspace_id)?.org_id;
  return org_id === undefined ? undefined : identity.getOrganization(org_id);
}

/** Its active members, and those of its brands. */
export function peopleOf(identity: IdentityService, { id, members }: Organization): string[] {
  const inBrands = identity.brandsOf(id).flatMap((brand) => identity.members(brand.id));
  const active = [...members, ...inBrands].filter(({ left_at }) => left_at === undefined);
  return [...new Set(active.map(({ person_id }) => person_id))];
}

/** The company, for one of its people. */
export function requireInside(identity: IdentityService, actor: Actor, org_id: string): Organization {
  const organization = identity.getOrganization(org_id);
  if (organization && peopleOf(identity, organization).includes(actor.person_id)) return organization;
  throw new ApiError("not_found", `组织不存在：${org_id}`);
}

/** The company, for one of its members. */
export function requireMember(identity: IdentityService, actor: Actor, org_id: string): Organization {
  const organization = identity.getOrganization(org_id);
  if (organization && organizationRoleOf(organization, actor.person_id)) return organization;
  // Whoever works in one of its brands knows that it exists. Nobody else learns it.
  if (organizationOfBrand(identity, actor.workspace_id)?.id === org_id) {
    throw new ApiError("forbidden", "你不是这家公司的成员");
  }
  throw new ApiError("not_found", `组织不存在：${org_id}`);
}

/** The company, for its owner or an administrator. */
export function requireAdministrator(identity: IdentityService, actor: Actor, org_id: string): Organization {
  const organization = requireMember(identity, actor, org_id);
  if (canAdministerOrganization(organization, actor.person_id)) return organization;
  throw new ApiError("forbidden", "只有公司的所有者或管理员能做这件事");
}
