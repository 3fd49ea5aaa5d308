import type { Server } from "../../assembly/server.ts";
import { companyLocalesOf, type CompanyLocales } from "./company-locales.ts";
import { createProfileStore, PROFILES_FILE, type ProfileStore } from "./profile-store.ts";
import { profileReaders, type ProfileReaders } from "./readers.ts";
import { profileWriters, type ProfileWriters } from "./writers.ts";

/** What `brand.use(profile)` gives. It asks for no right: whoever acts for a person checks theirs. */
export interface BrandProfile extends ProfileReaders, ProfileWriters {
  readonly locales: CompanyLocales;
  /** The brand's, by its IANA name. */
  timeZone(): string;
}

/** What `server.shared(profile)` gives. */
export interface Profiles {
  /** The same as `brand.use(profile)`, without waiting and without opening the brand. */
  of(workspace_id: string): BrandProfile;
  readonly store: ProfileStore;
  /** For the feature of connections to fill. It installs nothing: a brand that isn't open has none. */
  connectedServices?: (workspace_id: string) => readonly string[];
}

export function createProfiles(server: Server): Profiles {
  const file = server.openStore(PROFILES_FILE);
  const profiles: Profiles = {
    store: createProfileStore(file),
    of(workspace_id) {
      const context = { server, store: profiles.store, workspace_id };
      const locales = companyLocalesOf(file, workspace_id);
      return {
        ...profileReaders(context, locales, () => profiles.connectedServices?.(workspace_id) ?? []),
        ...profileWriters(context),
        locales,
        timeZone: () => server.identity.requireWorkspace(workspace_id).tz,
      };
    },
  };
  return profiles;
}
