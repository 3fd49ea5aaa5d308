/*
 * Turns a profile's name and the patch files of the command line into what a start or a dump works
 * with. Preparing a profile creates it if asked to, loads it, and puts its root file in place;
 * composing adds the runtime resolution and the patches. Both may write to the disk, even for a
 * dump.
 */
import { existsSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import {
  BIN_NAME,
  BootError,
  createProfile,
  createRuntimeResolution,
  loadOverlayPatches,
  loadProfile,
  type Profile,
  PROFILE_ROOT_CONFIG,
  PROFILE_ROOT_FILENAME,
  PROFILE_TEMPLATES,
  profileDirectory,
  type ProfileRuntimeResolution,
} from "@quorvane-ai/kiv-app-boot";
import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import { writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import type { EntryPatch } from "@quorvane-ai/trellon-plugin-include";

/** What resolves from here belongs to the installation. */
const INSTALL_ANCHOR = join(import.meta.dirname, "../package.json");

export interface BootComposition {
  readonly profile: Profile;
  readonly resolution: ProfileRuntimeResolution;
  /** What the patch files of the command line hold, file after file. */
  readonly overlays: EntryPatch[];
}

/** Makes a profile ready to be mounted, which creates a default one that isn't there yet. */
export async function prepareProfile(name: string, userLayer = true, fromDefaultProfile?: string): Promise<Profile> {
  const home = resolveKivHome();
  // Creation comes first, so that the load below finds the new profile.
  if (fromDefaultProfile !== undefined) await createAfter(fromDefaultProfile, profileDirectory(name, home));
  const profile = await loadProfile(BIN_NAME, name, INSTALL_ANCHOR, home, { userLayer });
  for (const { packageName, reason } of profile.skippedBundles) {
    process.stderr.write(`kiv: skipping profile bundle ${packageName}: ${reason}\n`);
  }
  await writeRootConfig(profile.dir);
  return profile;
}

/**
 * With `resolvedProfile`, nothing is loaded or created: `name` and `fromDefaultProfile` go unused,
 * and no skipped bundles are reported.
 */
export async function composeProfile(
  name: string,
  patchFiles: readonly string[],
  fromDefaultProfile?: string,
  resolvedProfile?: { readonly profile: Profile; readonly installAnchor?: string },
): Promise<BootComposition> {
  const profile = resolvedProfile?.profile ?? (await prepareProfile(name, true, fromDefaultProfile));
  // In the other case prepareProfile has done this already.
  if (resolvedProfile) await writeRootConfig(profile.dir);
  const installAnchor = resolvedProfile?.installAnchor ?? INSTALL_ANCHOR;
  // Relative patch paths start from the process's working directory. The order of the command line
  // is kept: files holding [x] and [y, z] give [x, y, z].
  return {
    profile,
    resolution: await createRuntimeResolution({ installAnchor, home: profile.home, profile }),
    overlays: patchFiles.flatMap((path) => loadOverlayPatches(BIN_NAME, resolve(path))),
  };
}

async function createAfter(defaultProfile: string, dir: string): Promise<void> {
  const template = PROFILE_TEMPLATES.get(defaultProfile);
  if (template) return createProfile(dir, template.bundles);
  const known = [...PROFILE_TEMPLATES.keys()].join(", ");
  const message = `there is no default profile ${JSON.stringify(defaultProfile)}; there are: ${known}`;
  // withPromptHint leaves this error as it is, despite its code, because a default profile was
  // named.
  throw new BootError(BIN_NAME, message, "PROFILE_NOT_FOUND");
}

/** Other processes watch the file: one that is right already is left alone. */
async function writeRootConfig(dir: string): Promise<void> {
  const path = join(dir, PROFILE_ROOT_FILENAME);
  if (existsSync(path) && readFileSync(path, "utf8") === PROFILE_ROOT_CONFIG) return;
  // Written atomically, so that a watcher reads the old content or the whole new one, not a part.
  await writeFileAtomic(path, PROFILE_ROOT_CONFIG, { mode: 0o600 });
}
