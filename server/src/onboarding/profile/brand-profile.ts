import type { Store } from "@plenvaro/core";
import { companyLocalesOf, type CompanyLocales } from "./company-locales.ts";
import type { ProfileContext } from "./profile-context.ts";
import { profileReaders, type ProfileReaders } from "./readers.ts";
import { profileWriters, type ProfileWriters } from "./writers.ts";

/** What `brand.use(profile)` gives. It asks for no right: whoever acts for a person checks theirs. */
export interface BrandProfile extends ProfileReaders, ProfileWriters {
  readonly locales: CompanyLocales;
  /** The brand's, by its IANA name. */
  timeZone(): string;
}

export function brandProfileOf(
  context: ProfileContext,
  file: Store,
  connectedServices: () => readonly string[],
): BrandProfile {
  const { server, workspace_id } = context;
  const locales = companyLocalesOf(file, workspace_id);
  return {
    ...profileReaders(context, locales, connectedServices),
    ...profileWriters(context),
    locales,
    timeZone: () => server.identity.requireWorkspace(workspace_id).tz,
  };
}
