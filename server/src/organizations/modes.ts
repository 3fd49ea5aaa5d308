import type { IdentityService, Organization } from "@plenvaro/api";
import type { Server } from "../assembly/server.ts";
import { organizationOfBrand } from "./standing.ts";

/**
 * - "solo": one person's use, however many brands they run.
 * - "peers": colleagues share the brands, and nobody administers them.
 * - "company": with administration and an approval flow. Only a person's decision opens it.
 */
export type OrganizationMode = (typeof MODES)[number];

const MODES = ["solo", "peers", "company"] as const;

export interface SettledMode {
  org_id: string;
  mode: OrganizationMode;
}

/** The stored mode; without one, what the people in the company make it. */
export function modeOf(identity: IdentityService, organization: Organization): OrganizationMode {
  const stored = MODES.find((mode) => mode === organization.mode);
  return stored ?? (hasColleagues(identity, organization) ? "peers" : "solo");
}

export function modeOfBrand(identity: IdentityService, workspace_id: string): OrganizationMode {
  const organization = organizationOfBrand(identity, workspace_id);
  return organization ? modeOf(identity, organization) : "solo";
}

function hasColleagues(identity: IdentityService, { id, members, owner_id }: Organization): boolean {
  const inBrands = identity.brandsOf(id).flatMap((brand) => identity.members(brand.id));
  return [...members, ...inBrands].some(({ person_id, left_at }) => left_at === undefined && person_id !== owner_id);
}

/** Gives each company that has no mode yet the one that fits it. */
export function settleModes(server: Pick<Server, "identity" | "brands" | "clock">): SettledMode[] {
  const unsettled = server.identity.listOrganizations().filter(({ mode }) => mode === undefined);
  return unsettled.map((organization) => ({ org_id: organization.id, mode: settle(server, organization) }));
}

function settle(
  { identity, brands, clock }: Pick<Server, "identity" | "brands" | "clock">,
  organization: Organization,
): OrganizationMode {
  const mode = modeOf(identity, organization);
  const discovery_off = mode === "solo" && organization.discoverable;
  identity.updateOrganization(organization.id, { mode, ...(discovery_off && { discoverable: false }) });
  const [first] = identity.brandsOf(organization.id);
  if (!first) return mode;
  brands.forWorkspace(first.id).events.append({
    type: "organization.mode_changed",
    actor: { kind: "system", id: "organizations" },
    correlation: { trace_id: `tr_org_${clock.now()}` },
    payload: { organization_id: organization.id, mode, inferred: true, ...(discovery_off && { discovery_off }) },
  });
  return mode;
}
