import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { messageOf } from "@quorvane-ai/kiv-error";
import { withFileLock, writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { BIN_NAME, BootError } from "./boot-error.ts";
import { parseJsonFile } from "./json-file.ts";
import { INSTALLATION_OWNED_PROFILE_TUPLES, PROFILE_TEMPLATES, RETIRED_BUNDLES } from "./profile-catalogue.ts";
import { MANIFEST_FILENAME } from "./profile-files.ts";

/** The `package.json` of a profile. Members that the harness doesn't know stay as they are. */
export type ProfileManifest = Record<string, unknown>;

export function readProfileManifest(binName: string, dir: string): ProfileManifest {
  const path = join(dir, MANIFEST_FILENAME);
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch (error) {
    const message = `failed to read profile manifest ${path}: ${messageOf(error)}`;
    throw new BootError(binName, message, "INVALID_PROFILE", { cause: error });
  }
  const manifest = parseJsonFile(text, path, binName);
  if (isPlainRecord(manifest)) return manifest;
  throw new BootError(binName, `profile manifest ${path} must hold a JSON object`, "INVALID_PROFILE");
}

/** The bundle selection, in the order of composition; nothing when the manifest has none. */
export function bundlesOf(manifest: ProfileManifest): readonly string[] | undefined {
  const bundles = profileSection(manifest)["bundles"];
  if (bundles === undefined) return undefined;
  if (Array.isArray(bundles) && bundles.every((name) => typeof name === "string")) return bundles;
  throw new BootError(
    BIN_NAME,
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
    const before = readProfileManifest(BIN_NAME, dir);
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
  dir: string,
  manifest: ProfileManifest,
  templates = PROFILE_TEMPLATES,
  shipped = INSTALLATION_OWNED_PROFILE_TUPLES,
): Promise<ProfileManifest> {
  return reviseSelection(dir, manifest, (selection) => {
    const isShipped = shipped.get(name)?.some((bundles) => isDeepStrictEqual(bundles, selection));
    return (isShipped && templates.get(name)?.bundles) || selection;
  });
}

export function dropRetiredBundles(
  dir: string,
  manifest: ProfileManifest,
  retired = RETIRED_BUNDLES,
): Promise<ProfileManifest> {
  return reviseSelection(dir, manifest, (selection) => selection.filter((bundle) => !retired.has(bundle)));
}

/** Most starts change nothing, and so need neither the lock nor a directory that can be written. */
async function reviseSelection(
  dir: string,
  manifest: ProfileManifest,
  revise: (selection: readonly string[]) => readonly string[],
): Promise<ProfileManifest> {
  const change = (current: ProfileManifest): ProfileManifest => {
    const selection = bundlesOf(current);
    return selection ? withBundles(current, revise(selection)) : current;
  };
  return isDeepStrictEqual(change(manifest), manifest) ? manifest : editProfileManifest(dir, change);
}

function profileSection(manifest: ProfileManifest): Record<string, unknown> {
  return recordOf(recordOf(manifest["kiv"])["profile"]);
}

function recordOf(value: unknown): Record<string, unknown> {
  return isPlainRecord(value) ? value : {};
}
