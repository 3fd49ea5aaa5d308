import type { IdentityService, Organization } from "@plenvaro/api";
import { organizationOfBrand, organizationRoleOf } from "./standing.ts";

/** Of the companies that a person owns, the one with the most brands; among equals, the oldest. */
export function pickCompany(identity: IdentityService, owner_id: string): Organization | undefined {
  const brandCount = ({ id }: Organization) => identity.brandsOf(id).length;
  return identity
    .organizationsOf(owner_id)
    .filter((company) => company.owner_id === owner_id && organizationRoleOf(company, owner_id) === "owner")
    .toSorted((a, b) => brandCount(b) - brandCount(a) || Date.parse(a.created_at) - Date.parse(b.created_at))[0];
}

/** A brand without a company goes under its owner's, if they have one, so that no second company is made for it. */
export function tieToOwnersCompany(identity: IdentityService, workspace_id: string): void {
  if (organizationOfBrand(identity, workspace_id)) return;
  const company = pickCompany(identity, identity.requireWorkspace(workspace_id).owner_id);
  if (company) identity.attachWorkspaceToOrg({ workspace_id, org_id: company.id });
}
