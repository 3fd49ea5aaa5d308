import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { BrandProfile } from "./brand-profile.ts";
import { PROFILES_FILE, PROFILES_MIGRATIONS } from "./profile-store.ts";
import { createProfiles, type Profiles } from "./profiles.ts";

/**
 * What each brand sells and where, and the facts about it and its company that agents quote. Nearly every feature
 * reads it, so it comes early and needs none of them. People edit it through `onboarding`.
 */
export const profile: Feature<BrandProfile, Profiles> = defineFeature({
  name: "profile",
  files: {
    [PROFILES_FILE]: { of: "shared", migrations: PROFILES_MIGRATIONS, brandRows: { brand_profile_settlements: false } },
  },
  start: createProfiles,
  install: async (brand): Promise<BrandProfile> => brand.server.shared(profile).of(brand.id),
  runs: {
    brandProfile: (module) => ({ vertical: module.brandProfile().vertical, time_zone: module.timeZone() }),
  },
});
