import { createRequire } from "node:module";
import type { Server } from "../../assembly/server.ts";
import type * as BrandProfiles from "./brand-profile.ts";
import type { BrandProfile } from "./brand-profile.ts";
import { createProfileStore, PROFILES_FILE, type ProfileStore } from "./profile-store.ts";

const require = createRequire(import.meta.url);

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
      // Nobody waits here, and no start reads a profile.
      const { brandProfileOf } = require("./brand-profile.ts") as typeof BrandProfiles;
      const context = { server, store: profiles.store, workspace_id };
      return brandProfileOf(context, file, () => profiles.connectedServices?.(workspace_id) ?? []);
    },
  };
  return profiles;
}
