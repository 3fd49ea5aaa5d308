import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import { withFileLock } from "@quorvane-ai/kiv-util-fs";
import type { EntryPatch } from "@quorvane-ai/trellon-plugin-include";
import { BootError } from "./boot-error.ts";
import { type BundleLayer, loadBundle, type SkippedBundle } from "./bundle.ts";
import { loadOptionalPatches } from "./patch-file.ts";
import { PROFILE_TEMPLATES } from "./profile-catalogue.ts";
import { MANIFEST_FILENAME, PATCH_FILENAME, profileDirectory } from "./profile-files.ts";
import {
  bundlesOf,
  dropRetiredBundles,
  editProfileManifest,
  normalizeShippedProfile,
  type ProfileManifest,
  readProfileManifest,
} from "./profile-manifest.ts";
import { initProfile, removeLinkProjections } from "./profile-setup.ts";

/** Where the running profile and its harness are. */
export interface ProfileContext {
  readonly name: string;
  readonly dir: string;
  readonly home: string;
  /** A file of the installation: what resolves from it is the installation's. */
  readonly installAnchor: string;
  readonly patchPath: string;
}

export interface Profile extends ProfileContext {
  /** The profile's own patches. */
  readonly patches: EntryPatch[];
  readonly layers: readonly BundleLayer[];
  readonly skippedBundles: readonly SkippedBundle[];
  readonly startedBundles: readonly string[];
}

export interface ProfileOptions {
  /** Whether the person's own patches count. Without them a profile is what its bundles make it. */
  readonly userLayer?: boolean;
}

/** Loads a profile by name. One that has a template is created at first. */
export async function loadProfile(
  name: string,
  installAnchor: string,
  home: string = resolveKivHome(),
  options: ProfileOptions = {},
): Promise<Profile> {
  const dir = profileDirectory(name, home);
  if (!existsSync(join(dir, MANIFEST_FILENAME))) {
    const template = PROFILE_TEMPLATES.get(name);
    if (!template) {
      const text = JSON.stringify(name);
      const remedy = `create it with 'kiv plugin --profile ${name} add <package>'`;
      throw new BootError(`profile ${text} does not exist; ${remedy}`, "PROFILE_NOT_FOUND");
    }
    await createProfile(dir, template.bundles);
  }
  removeLinkProjections(dir);
  await rewriteIfDue(dir, (manifest) => normalizeShippedProfile(name, manifest));
  return loadProfileDirectory(dir, installAnchor, home, options);
}

/** Creates what a profile lacks, while no other process does the same. */
export async function createProfile(dir: string, bundles: readonly string[]): Promise<void> {
  await withFileLock(join(dir, MANIFEST_FILENAME), () => initProfile(dir, bundles));
}

/** Reads everything of an existing profile afresh. */
export async function loadProfileDirectory(
  dir: string,
  installAnchor: string,
  home: string = resolveKivHome(),
  { userLayer = true }: ProfileOptions = {},
): Promise<Profile> {
  const manifest = await rewriteIfDue(dir, (current) => dropRetiredBundles(current));
  const bundles = [...new Set(bundlesOf(manifest))].map((bundle) => loadBundle(bundle, installAnchor, dir));
  const layers = bundles.filter((bundle) => "patches" in bundle);
  const patchPath = join(dir, PATCH_FILENAME);
  return {
    name: basename(dir),
    dir,
    home,
    installAnchor,
    patchPath,
    patches: (userLayer && loadOptionalPatches(patchPath)) || [],
    layers,
    skippedBundles: bundles.filter((bundle) => "reason" in bundle),
    startedBundles: layers.map((layer) => layer.packageName),
  };
}

/** Most starts change nothing, and so need neither the lock nor a directory that can be written. */
async function rewriteIfDue(
  dir: string,
  revise: (manifest: ProfileManifest) => ProfileManifest,
): Promise<ProfileManifest> {
  const manifest = readProfileManifest(dir);
  return revise(manifest) === manifest ? manifest : editProfileManifest(dir, revise);
}
