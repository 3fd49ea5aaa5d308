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
import { bundlesOf, dropRetiredBundles, normalizeShippedProfile, readProfileManifest } from "./profile-manifest.ts";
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
  /** How the package installer is run, where a host that brings its own profile says so. */
  readonly packageManager?: {
    readonly command: string;
    readonly args?: readonly string[];
    readonly env?: Readonly<Record<string, string>>;
  };
}

export interface ProfileOptions {
  /** Whether the person's own patches count. Without them a profile is what its bundles make it. */
  readonly userLayer?: boolean;
}

/** Loads a profile by name. One that has a template is created at first. */
export async function loadProfile(
  binName: string,
  name: string,
  installAnchor: string,
  home: string = resolveKivHome(),
  options: ProfileOptions = {},
): Promise<Profile> {
  const dir = profileDirectory(name, home, binName);
  if (!existsSync(join(dir, MANIFEST_FILENAME))) {
    const template = PROFILE_TEMPLATES.get(name);
    if (!template) {
      const text = JSON.stringify(name);
      const remedy = `create it with 'kiv plugin --profile ${name} add <package>'`;
      throw new BootError(binName, `profile ${text} does not exist; ${remedy}`, "PROFILE_NOT_FOUND");
    }
    await createProfile(dir, template.bundles);
  }
  removeLinkProjections(dir);
  await normalizeShippedProfile(name, dir, readProfileManifest(binName, dir));
  return loadProfileDirectory(binName, dir, installAnchor, { ...options, home });
}

/** Creates what a profile lacks, while no other process does the same. */
export async function createProfile(dir: string, bundles: readonly string[]): Promise<void> {
  await withFileLock(join(dir, MANIFEST_FILENAME), () => initProfile(dir, bundles));
}

/** Reads everything of an existing profile afresh. */
export async function loadProfileDirectory(
  binName: string,
  dir: string,
  installAnchor: string,
  { userLayer = true, home = resolveKivHome() }: ProfileOptions & { readonly home?: string | undefined } = {},
): Promise<Profile> {
  const manifest = await dropRetiredBundles(dir, readProfileManifest(binName, dir));
  const bundles = [...new Set(bundlesOf(manifest))].map((bundle) => loadBundle(binName, bundle, installAnchor, dir));
  const layers = bundles.filter((bundle) => "patches" in bundle);
  const patchPath = join(dir, PATCH_FILENAME);
  return {
    name: basename(dir),
    dir,
    home,
    installAnchor,
    patchPath,
    patches: (userLayer && loadOptionalPatches(binName, patchPath)) || [],
    layers,
    skippedBundles: bundles.filter((bundle) => "reason" in bundle),
    startedBundles: layers.map((layer) => layer.packageName),
  };
}
