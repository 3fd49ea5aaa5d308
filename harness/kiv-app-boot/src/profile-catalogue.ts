export interface ProfileTemplate {
  /** What a new profile of that name selects, in the order of composition. */
  readonly bundles: readonly string[];
}

/** The profiles that come into being by themselves, at their first start. */
export const PROFILE_TEMPLATES: ReadonlyMap<string, ProfileTemplate> = new Map([
  ["headless", { bundles: ["@quorvane-ai/kiv-bundle-headless"] }],
]);

/** What any other new profile selects. */
export const DEFAULT_PROFILE_BUNDLES: readonly string[] = ["@quorvane-ai/kiv-bundle-headless"];

/** By profile name, the selections that earlier versions made. Who still has one of them gets the template's. */
export const INSTALLATION_OWNED_PROFILE_TUPLES: ReadonlyMap<string, readonly (readonly string[])[]> = new Map();

/** Bundles that no longer exist. */
export const RETIRED_BUNDLES: ReadonlySet<string> = new Set();
