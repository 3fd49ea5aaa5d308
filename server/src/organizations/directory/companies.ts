/*
 * Lists, founds, edits and migrates companies held by the identity service, and shapes them into
 * views for one viewer. Functions that are given a company id first pass a check from standing.ts,
 * which throws unless the actor has the needed role; listing, founding and migrating take no such
 * id. What goes out as a view is built by companyViewOf, which works out mode, role and counts
 * anew on each call. Founding and migrating also append an event to a brand's log, once the
 * identity service has done its part.
 */
import type {
  CompanyDetails,
  IdentityService,
  MemberRow,
  NewCompany,
  Organization,
  OrganizationView,
} from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import type { Server } from "../../assembly/server.ts";
import { companyKey } from "./company-key.ts";
import { modeOf } from "./modes.ts";
import { organizationOfBrand, organizationRoleOf, requireAdministrator, requireMember } from "./standing.ts";

/** Those that the person belongs to, and that of the brand they are working in. */
export function listCompanies(identity: IdentityService, { person_id, workspace_id }: Actor): OrganizationView[] {
  const companies = identity.organizationsOf(person_id);
  const current = organizationOfBrand(identity, workspace_id);
  // Someone can work in a brand without being a member of its company, so that company may be
  // missing from their own list. The id comparison keeps it from appearing twice.
  if (current && !companies.some(({ id }) => id === current.id)) companies.push(current);
  return companies.map((organization) => companyViewOf(identity, organization, person_id));
}

/** Whoever founds a company owns it. Their brand goes under it, if it has none yet. */
export function createCompany(
  { identity, brands }: Pick<Server, "identity" | "brands">,
  { person_id, workspace_id }: Actor,
  details: NewCompany,
): OrganizationView {
  const organization = identity.transaction(() => {
    const created = identity.createOrganization({ ...details, owner_id: person_id });
    // A brand that already has a company stays there, so the new company can start with no brands
    // at all.
    if (!organizationOfBrand(identity, workspace_id))
      identity.attachWorkspaceToOrg({ workspace_id, org_id: created.id });
    return created;
  });
  // The event goes to the brand that the founder is working in, even if that brand stayed under
  // another company.
  logCreated(brands.forWorkspace(workspace_id), organization);
  return companyViewOf(identity, organization, person_id);
}

export function updateCompany(
  identity: IdentityService,
  actor: Actor,
  org_id: string,
  { legal_name, domain, discoverable }: CompanyDetails,
): { before: Organization; view: OrganizationView } {
  // The check also yields the company as it was, which the caller needs to tell whether its key
  // changed.
  const before = requireAdministrator(identity, actor, org_id);
  const after = identity.updateOrganization(org_id, { legal_name, domain, discoverable });
  return { before, view: companyViewOf(identity, after, actor.person_id) };
}

/** Everybody who was ever added. */
export function memberRows(identity: IdentityService, actor: Actor, org_id: string): MemberRow[] {
  const { members } = requireMember(identity, actor, org_id);
  const brandIds = identity.brandsOf(org_id).map(({ id }) => id);
  return members.map((member) => {
    const person = identity.getPerson(member.person_id);
    // People who have left the company are listed too, with whichever brands they are still active
    // in.
    const brands = brandIds.filter((id) => identity.activeMembership(id, member.person_id));
    return { ...member, name: person?.name || member.person_id, email: person?.email ?? "", brands };
  });
}

export function migrate(
  { identity, brands }: Pick<Server, "identity" | "brands">,
  input: { workspace_id: string } & CompanyDetails,
): Organization {
  const { organization, created } = identity.migrateWorkspace(input);
  // A brand that already had a company gets that one back, and no second event is logged.
  if (created) logCreated(brands.forWorkspace(input.workspace_id), organization, { migrated: true });
  return organization;
}

function logCreated({ events }: Brand, organization: Organization, origin?: { migrated: true }): void {
  events.append({
    type: "organization.created",
    actor: { kind: "person", id: organization.owner_id },
    payload: {
      organization_id: organization.id,
      company_key: companyKey(organization),
      has_domain: organization.domain !== undefined,
      discoverable: organization.discoverable,
      ...origin,
    },
  });
}

/**
 * A viewer without an active role, such as someone who only works in one of the brands, is shown
 * as "member". Empty optional fields are left out. Of three member entries with one marked as
 * left, the count is 2.
 */
export function companyViewOf(identity: IdentityService, organization: Organization, viewer: string): OrganizationView {
  const { id, legal_name, domain, discoverable, owner_id, cloud_org_id, members, created_at } = organization;
  const { mode_changed_at, mode_changed_by, mode_seen_by } = organization;
  const mode = modeOf(identity, organization);
  return {
    id,
    legal_name,
    ...(domain && { domain }),
    discoverable,
    owner_id,
    role: organizationRoleOf(organization, viewer) ?? "member",
    ...(cloud_org_id && { cloud_org_id }),
    brands: identity.brandsOf(id).length,
    members: members.filter(({ left_at }) => left_at === undefined).length,
    solo: mode === "solo",
    mode,
    ...(mode_changed_at && { mode_changed_at }),
    ...(mode_changed_by && {
      mode_changed_by,
      mode_changed_by_name: identity.getPerson(mode_changed_by)?.name || "同事",
    }),
    ...(mode_seen_by?.includes(viewer) && { mode_notice_seen: true }),
    created_at,
  };
}
