import type { IdentityService, Organization, OrganizationMember, OrganizationRole } from "@plenvaro/api";
import type { Server } from "../../assembly/server.ts";
import { organizationOfBrand, peopleOf } from "./standing.ts";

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
  return stored ?? informalModeOf(identity, organization);
}

/** The mode of a company whose owner hasn't opened company mode. */
export function informalModeOf(identity: IdentityService, organization: Organization): OrganizationMode {
  return peopleOf(identity, organization).some((person_id) => person_id !== organization.owner_id) ? "peers" : "solo";
}

export function modeOfBrand(identity: IdentityService, workspace_id: string): OrganizationMode {
  const organization = organizationOfBrand(identity, workspace_id);
  return organization ? modeOf(identity, organization) : "solo";
}

/** Makes a person a member of the company, which is then no longer one person's. An active member stays as they are. */
export function welcomeColleague(
  server: Pick<Server, "identity" | "brands" | "clock">,
  org_id: string,
  person_id: string,
  role: OrganizationRole = "member",
): OrganizationMember {
  const { identity } = server;
  const member = identity.addOrganizationMember({ org_id, person_id, role });
  const { mode, owner_id } = identity.requireOrganization(org_id);
  if (mode !== "solo" || person_id === owner_id) return member;
  identity.updateOrganization(org_id, { mode: "peers" });
  logInferredMode(server, org_id, { mode: "peers" });
  return member;
}

/** Gives each company that has no mode yet the one that fits it. */
export function settleModes(server: Pick<Server, "identity" | "brands" | "clock">): SettledMode[] {
  const unsettled = server.identity.listOrganizations().filter(({ mode }) => mode === undefined);
  return unsettled.map((organization) => ({ org_id: organization.id, mode: settle(server, organization) }));
}

function settle(server: Pick<Server, "identity" | "brands" | "clock">, organization: Organization): OrganizationMode {
  const mode = modeOf(server.identity, organization);
  const discovery_off = mode === "solo" && organization.discoverable;
  server.identity.updateOrganization(organization.id, { mode, ...(discovery_off && { discoverable: false }) });
  logInferredMode(server, organization.id, { mode, ...(discovery_off && { discovery_off }) });
  return mode;
}

/** A company has no log of its own, so its first brand's takes the event. */
function logInferredMode(
  { identity, brands, clock }: Pick<Server, "identity" | "brands" | "clock">,
  organization_id: string,
  change: { mode: OrganizationMode; discovery_off?: true },
): void {
  const [first] = identity.brandsOf(organization_id);
  if (!first) return;
  brands.forWorkspace(first.id).events.append({
    type: "organization.mode_changed",
    actor: { kind: "system", id: "organizations" },
    correlation: { trace_id: `tr_org_${clock.now()}` },
    payload: { organization_id, inferred: true, ...change },
  });
}
