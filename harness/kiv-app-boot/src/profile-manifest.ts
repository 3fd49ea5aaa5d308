import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { withFileLock, writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { BootError, reasonOf } from "./boot-error.ts";
import { parseJsonFile } from "./json-file.ts";
import { INSTALLATION_OWNED_PROFILE_TUPLES, PROFILE_TEMPLATES, RETIRED_BUNDLES } from "./profile-catalogue.ts";
import { MANIFEST_FILENAME } from "./profile-files.ts";

/** The `package.json` of a profile. Members that the harness doesn't know stay as they are. */
export type ProfileManifest = Record<string, unknown>;

export function readProfileManifest(dir: string): ProfileManifest {
  const path = join(dir, MANIFEST_FILENAME);
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch (error) {
    const message = `failed to read profile manifest ${path}: ${reasonOf(error)}`;
    throw new BootError(message, "INVALID_PROFILE", { cause: error });
  }
  const manifest = parseJsonFile(text, path);
  if (isPlainRecord(manifest)) return manifest;
  throw new BootError(`profile manifest ${path} must hold a JSON object`, "INVALID_PROFILE");
}

/** The bundle selection, in the order of composition; nothing when the manifest has none. */
export function bundlesOf(manifest: ProfileManifest): readonly string[] | undefined {
  const bundles = profileSection(manifest)["bundles"];
  if (bundles === undefined) return undefined;
  if (Array.isArray(bundles) && bundles.every((name) => typeof name === "string")) return bundles;
  throw new BootError(
    "the package.json of a profile must hold a list of package names under kiv.profile.bundles",
    "INVALID_PROFILE",
  );
}

export function withBundles(manifest: ProfileManifest, bundles: readonly string[]): ProfileManifest {
  const profile = { ...profileSection(manifest), bundles: [...bundles] };
  return { ...manifest, kiv: { ...recordOf(manifest["kiv"]), profile } };
}

/**
 * Changes a profile's manifest under the lock that the package installer's runs take as well. `change` gets what the file
 * holds at that moment.
 */
export async function editProfileManifest(
  dir: string,
  change: (manifest: ProfileManifest) => ProfileManifest,
): Promise<ProfileManifest> {
  const path = join(dir, MANIFEST_FILENAME);
  return withFileLock(path, async () => {
    const before = readProfileManifest(dir);
    const after = change(before);
    if (!isDeepStrictEqual(before, after)) await writeFileAtomic(path, manifestText(after));
    return after;
  });
}

export function manifestText(manifest: ProfileManifest): string {
  return `${JSON.stringify(manifest, undefined, 2)}\n`;
}

/** A selection that the installation once made gets the template's bundles. One that a person changed stays. */
export function normalizeShippedProfile(
  name: string,
  manifest: ProfileManifest,
  templates = PROFILE_TEMPLATES,
  shipped = INSTALLATION_OWNED_PROFILE_TUPLES,
): ProfileManifest {
  const template = templates.get(name);
  const selection = bundlesOf(manifest);
  if (!template || !selection) return manifest;
  const isShipped = shipped.get(name)?.some((bundles) => isDeepStrictEqual(bundles, selection));
  return isShipped ? withBundles(manifest, template.bundles) : manifest;
}

export function dropRetiredBundles(manifest: ProfileManifest, retired = RETIRED_BUNDLES): ProfileManifest {
  const selection = bundlesOf(manifest);
  if (!selection?.some((bundle) => retired.has(bundle))) return manifest;
  return withBundles(
    manifest,
    selection.filter((bundle) => !retired.has(bundle)),
  );
}

function profileSection(manifest: ProfileManifest): Record<string, unknown> {
  return recordOf(recordOf(manifest["kiv"])["profile"]);
}

function recordOf(value: unknown): Record<string, unknown> {
  return isPlainRecord(value) ? value : {};
}
