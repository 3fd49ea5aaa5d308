import { OWNER_ROLE_ID } from "@plenvaro/roles";
import {
  logProfileEvent,
  organizationOf,
  refreshCompanyCopies,
  type ProfileContext,
} from "./profile/profile-context.ts";
import { mergeLegacyOffering } from "./profile/sells.ts";

/** A profile with none of these was never filled in. */
const FILLED_IN_FIELDS = [
  "markets",
  "markets_source",
  "market_languages",
  "postal_address",
  "one_liner",
  "support_email",
  "email_service",
  "outreach_signature",
  "currency",
  "category",
] as const;

/**
 * Brings profiles of earlier forms up to date, each step once for a store. The context is the startup brand's. A step
 * is marked after its work, and a start that was killed in between does the rest.
 */
export function settleProfiles(context: ProfileContext, brands: readonly string[]): void {
  settleAddedBrandProfiles(context, brands);
  settleCompanyOnOrganization(context);
  settleAddedBrandCompletion(context, brands);
  settleOfferingIntoVertical(context, brands);
}

/** An added brand that nobody ever set up goes through the wizard's profile step again. */
export function settleAddedBrandProfiles(
  context: ProfileContext,
  brands: readonly string[],
): { reopened: string[]; checked: number } {
  const { server, store, workspace_id } = context;
  return once(context, "added_brand_profiles", { reopened: [], checked: 0 }, () => {
    const checked = addedBrands(context, brands).flatMap((id) => {
      const profile = store.get(id);
      return profile && !profile.provisional ? { id, profile } : [];
    });
    const unused = checked.filter(
      ({ id, profile }) => FILLED_IN_FIELDS.every((field) => profile[field] === undefined) && !isStaffed(context, id),
    );
    for (const { id, profile } of unused) store.put(id, { ...profile, provisional: true });
    const reopened = unused.map(({ id }) => id);
    if (reopened.length > 0) {
      const owner = { kind: "person", id: server.identity.requireWorkspace(workspace_id).owner_id } as const;
      const payload = { workspace_ids: reopened, reason: "added_brand_never_set_up" };
      logProfileEvent(context, "workspace.profile_reopened", payload, owner);
    }
    return { reopened, checked: checked.length };
  });
}

/** The postal address was once each brand's own. Without an organisation it tries again at the next start. */
export function settleCompanyOnOrganization(context: ProfileContext): { address_moved: boolean; synced: string[] } {
  const { server, store } = context;
  const organization = organizationOf(context);
  const nothing = { address_moved: false, synced: [] };
  if (!organization) return nothing;
  return once<{ address_moved: boolean; synced: string[] }>(context, "company_on_organization", nothing, () => {
    store.backup("company_on_organization", server.clock.now());
    const brands = server.identity.brandsOf(organization.id);
    const [newest] = brands
      .flatMap(({ id }) => store.get(id) ?? [])
      .filter(({ postal_address }) => postal_address?.trim())
      .sort((a, b) => Date.parse(b.set_at) - Date.parse(a.set_at));
    const postal_address = organization.postal_address?.trim() ? undefined : newest?.postal_address?.trim();
    const address_moved = postal_address !== undefined;
    if (address_moved) server.identity.updateOrganization(organization.id, { postal_address });
    const synced = refreshCompanyCopies(context, organization.id);
    // A new server has nothing to settle, and its log shouldn't say that it had.
    if (synced.length > 0) {
      const payload = { address_moved, synced: synced.length, brands: brands.length };
      logProfileEvent(context, "workspace.company_settled", payload);
    }
    return { address_moved, synced };
  });
}

/** An added brand in which people already work needs no wizard. */
export function settleAddedBrandCompletion(
  context: ProfileContext,
  brands: readonly string[],
): { completed: string[] } {
  const { server, store } = context;
  return once<{ completed: string[] }>(context, "added_brand_completion", { completed: [] }, () => {
    const completed = addedBrands(context, brands).filter((id) => !store.completed(id) && isStaffed(context, id));
    for (const id of completed) store.markCompleted(id, server.clock.now());
    return { completed };
  });
}

export function settleOfferingIntoVertical(context: ProfileContext, brands: readonly string[]): { merged: string[] } {
  const { server, store, workspace_id } = context;
  return once<{ merged: string[] }>(context, "offering_into_vertical", { merged: [] }, () => {
    store.backup("offering_into_vertical", server.clock.now());
    const merged = [workspace_id, ...addedBrands(context, brands)].filter(
      (id) => store.get(id)?.offering !== undefined,
    );
    for (const id of merged) {
      const profile = store.get(id);
      if (profile) store.put(id, mergeLegacyOffering(profile));
    }
    return { merged };
  });
}

function once<Result>({ server, store }: ProfileContext, key: string, skipped: Result, settle: () => Result): Result {
  if (store.migrated(key)) return skipped;
  const result = settle();
  store.markMigrated(key, server.clock.now());
  return result;
}

function addedBrands({ workspace_id }: ProfileContext, brands: readonly string[]): string[] {
  return [...new Set(brands)].filter((id) => id !== workspace_id);
}

function isStaffed({ server: { identity, roles } }: ProfileContext, workspace_id: string): boolean {
  return identity
    .members(workspace_id)
    .flatMap(({ person_id }) => roles.assignments.listByPerson(person_id, { workspace_id }))
    .some(({ role_id }) => role_id !== OWNER_ROLE_ID);
}
