/*
 * Turns the name of a bundle into the patches it adds to a profile. The package is located first,
 * then its manifest must name patch files, then platform and version are checked, and only then
 * are the patch files read. A package that can't be found or is no bundle throws, whereas one that
 * doesn't suit this host comes back as a skipped bundle with the reason.
 */
import { basename, dirname, join } from "node:path";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { EntryPatch } from "@quorvane-ai/trellon-plugin-include";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { BootError } from "./boot-error.ts";
import { assertBundlePlatform } from "./bundle-platform.ts";
import { packageDirectory, readPackage } from "./installed-packages.ts";
import { loadOverlayPatches } from "./patch-file.ts";
import { evaluatePluginCompatibility, pluginCompatibilityWarning } from "./plugin-compatibility.ts";
import { readProfileVersionExemptions } from "./version-exemptions.ts";

/** What one bundle adds to a profile. */
export interface BundleLayer {
  readonly packageName: string;
  readonly packageDir: string;
  readonly patches: EntryPatch[];
}

/** A selected bundle that can't run here. */
export interface SkippedBundle {
  readonly packageName: string;
  /**
   * Only a skipped bundle has this member, which is how callers can tell the two results of
   * loadBundle apart.
   */
  readonly reason: string;
}

/** Where a bundle's package is. What the installation provides is never taken from the profile. */
export function resolveBundleDir(
  binName: string,
  packageName: string,
  installAnchor: string,
  profileDir: string,
): string {
  // The anchor is a file, so the search begins in its directory. Both searches also climb through
  // the parent directories.
  const dir = packageDirectory(packageName, dirname(installAnchor)) ?? packageDirectory(packageName, profileDir);
  if (dir) return dir;
  const message =
    `cannot resolve profile bundle ${JSON.stringify(packageName)} from the kiv installation or ${profileDir}; ` +
    `run 'kiv plugin --profile ${basename(profileDir)} install' if its dependency is not installed`;
  throw new BootError(binName, message, "BUNDLE_NOT_FOUND");
}

export function loadBundle(
  binName: string,
  packageName: string,
  installAnchor: string,
  profileDir: string,
): BundleLayer | SkippedBundle {
  const packageDir = resolveBundleDir(binName, packageName, installAnchor, profileDir);
  const manifest = readPackage(packageDir, packageName)?.manifest ?? {};
  const files = bundlePatchFiles(manifest);
  if (!files) {
    const message = `profile bundle ${JSON.stringify(packageName)} is no bundle: its manifest has no kiv.bundle.patch`;
    throw new BootError(binName, message, "INVALID_PROFILE");
  }
  // Comes before the patch files are loaded, so a bundle that is refused can't fail on their
  // content.
  const reason = refusalOf(manifest, profileDir);
  if (reason !== undefined) return { packageName, reason };
  return {
    packageName,
    packageDir,
    patches: files.flatMap((file) => loadOverlayPatches(binName, join(packageDir, file))),
  };
}

/** The patch files that a manifest names, which is what makes a package a bundle. */
export function bundlePatchFiles(manifest: Readonly<Record<string, unknown>>): string[] | undefined {
  // A single "a.yaml" becomes ["a.yaml"]. An empty list still counts as a bundle, one without
  // patches, but a list with anything other than strings doesn't.
  const patch = bundleSection(manifest)["patch"];
  if (typeof patch === "string") return [patch];
  return Array.isArray(patch) && patch.every((file) => typeof file === "string") ? patch : undefined;
}

function refusalOf(manifest: Readonly<Record<string, unknown>>, profileDir: string): string | undefined {
  try {
    assertBundlePlatform(bundleSection(manifest)["platforms"]);
    // Passed as a function, so the profile's exemptions are read only if the evaluation asks for
    // them.
    const issue = evaluatePluginCompatibility(manifest, () => readProfileVersionExemptions(profileDir));
    return issue && !issue.exempted ? pluginCompatibilityWarning(issue) : undefined;
  } catch (error) {
    // A malformed platform list or an unreadable exemption ends up here too, and skips the bundle
    // instead of stopping the start.
    return messageOf(error);
  }
}

function bundleSection(manifest: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const { kiv } = manifest;
  return isPlainRecord(kiv) && isPlainRecord(kiv["bundle"]) ? kiv["bundle"] : {};
}
