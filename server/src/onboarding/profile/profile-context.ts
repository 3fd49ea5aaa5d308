import type { Organization } from "@plenvaro/api";
import type { JsonObject } from "@plenvaro/contracts";
import { brandEvents } from "../../assembly/brands/brand-events.ts";
import type { BrandEventInput } from "../../assembly/brand.ts";
import type { Server } from "../../assembly/server.ts";
import type { ProfileStore } from "./profile-store.ts";
import { present, type CompanyRecord, type StoredProfile } from "./records.ts";

/** What the readers, writers and settlements of one brand's profile share. */
export interface ProfileContext {
  server: Pick<Server, "identity" | "roles" | "clock" | "eventLog" | "trace">;
  store: ProfileStore;
  workspace_id: string;
}

export function organizationOf({ server: { identity }, workspace_id }: ProfileContext): Organization | undefined {
  const org_id = identity.getWorkspace(workspace_id)?.org_id;
  return org_id === undefined ? undefined : identity.getOrganization(org_id);
}

export function companyRecordOf(context: ProfileContext): CompanyRecord | undefined {
  const company = organizationOf(context) ?? context.store.get(context.workspace_id);
  if (!company) return undefined;
  const { legal_name, domain, discoverable, postal_address } = company;
  return present({ legal_name, domain, discoverable, postal_address: postal_address || undefined });
}

/** What a brand's profile starts as. Nothing while its company has no name. */
export function firstProfile(context: ProfileContext): StoredProfile | undefined {
  const { legal_name, domain, discoverable = false } = companyRecordOf(context) ?? {};
  if (!legal_name?.trim()) return undefined;
  return present({ legal_name: legal_name.trim(), domain, discoverable, set_at: context.server.clock.now() });
}

/** Brings the company's fields up to date in the profiles of its brands, and gives the ids of those brands. */
export function refreshCompanyCopies(
  { server, store }: Omit<ProfileContext, "workspace_id">,
  org_id: string,
): string[] {
  const { legal_name, domain, discoverable, postal_address } = server.identity.requireOrganization(org_id);
  return server.identity.brandsOf(org_id).flatMap(({ id }) => {
    const profile = store.get(id);
    if (!profile) return [];
    // A company that never had an address takes none away. One that cleared it does.
    const address = (postal_address ?? profile.postal_address) || undefined;
    store.put(id, { ...profile, legal_name, domain, discoverable, postal_address: address });
    return id;
  });
}

export function logProfileEvent(
  { server, workspace_id }: ProfileContext,
  type: string,
  payload: JsonObject,
  actor: BrandEventInput["actor"] = { kind: "system", id: "onboarding" },
): void {
  const correlation = { trace_id: `tr_onboarding_${server.clock.now()}` };
  brandEvents(server, workspace_id).append({ type, actor, payload, correlation });
}
