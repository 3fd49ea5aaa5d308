import { existsSync, statSync } from "node:fs";
import { join, relative, resolve, sep } from "node:path";
import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import { type ClosurePackage, dependencyClosure } from "./dependency-closure.ts";
import { canonical, dependenciesOf, packageLinks } from "./installed-packages.ts";
import { isHarnessPackage } from "./package-name.ts";
import { INSTALLED_PACKAGES_DIR, MANIFEST_FILENAME, PROFILES_DIR } from "./profile-files.ts";
import { readProfileManifest } from "./profile-manifest.ts";
import { loadProfileDirectory, type Profile } from "./profile.ts";

export interface ResolutionEntry extends ClosurePackage {
  /** "profile" for what only the profile's own bundles bring in. */
  readonly scope: "installation" | "profile";
}

/** A package that was linked into the profile from elsewhere, such as a working copy. */
export interface LinkedRoot {
  readonly name: string;
  readonly realPath: string;
}

/** Which packages a harness may load for its profile, and from where. Plain data, so that it reaches other threads. */
export interface RuntimeResolution {
  readonly profilesDir: string;
  readonly profileDir: string | undefined;
  /** What the profile itself provides to its modules. */
  readonly localPackageNames: readonly string[];
  readonly entries: readonly ResolutionEntry[];
  readonly linkedRoots: readonly LinkedRoot[];
}

export interface ResolutionSource {
  readonly installAnchor: string;
  readonly home?: string;
  readonly profile?: Pick<Profile, "dir" | "layers"> | undefined;
}

export function createRuntimeResolution(source: ResolutionSource): RuntimeResolution {
  const { installAnchor, home = resolveKivHome(), profile } = source;
  const profilesDir = join(home, PROFILES_DIR);
  const installation = dependencyClosure([installAnchor]);
  const brought = profile ? collectProfileScopePackages(profile, new Set(installation.keys())) : [];
  return {
    profilesDir,
    profileDir: profile?.dir,
    localPackageNames: profile ? localPackageNames(profile.dir, installation) : [],
    entries: [
      ...[...installation.values()].map((entry) => ({ ...entry, scope: "installation" as const })),
      ...brought.map((entry) => ({ ...entry, scope: "profile" as const })),
    ],
    linkedRoots: profile ? linkedProfileRoots(profile.dir, profilesDir) : [],
  };
}

/** The same, with everything about the profile read afresh from disk. */
export async function computeLatestResolution(source: ResolutionSource): Promise<RuntimeResolution> {
  const { installAnchor, home, profile } = source;
  return createRuntimeResolution({
    ...source,
    profile: profile && (await loadProfileDirectory(profile.dir, installAnchor, home)),
  });
}

/** What the profile's own bundles bring in, without the bundles themselves. */
export function collectProfileScopePackages(
  profile: Pick<Profile, "layers">,
  installationPackageNames: ReadonlySet<string>,
): ClosurePackage[] {
  const own = profile.layers.filter((layer) => !installationPackageNames.has(layer.packageName));
  const manifests = own.map((layer) => join(layer.packageDir, MANIFEST_FILENAME));
  const names = new Set(own.map((layer) => layer.packageName));
  return [...dependencyClosure(manifests, installationPackageNames).values()].filter(({ name }) => !names.has(name));
}

/** Links to other profiles, or into this one, don't count. */
export function linkedProfileRoots(profileDir: string, profilesDir: string): LinkedRoot[] {
  const packagesDir = join(profileDir, INSTALLED_PACKAGES_DIR);
  const excluded = [profilesDir, profileDir].map((dir) => `${canonical(dir) ?? resolve(dir)}${sep}`);
  const roots = packageLinks(packagesDir).flatMap((link) => {
    const realPath = canonical(link);
    if (!realPath || excluded.some((tree) => realPath.startsWith(tree)) || !statSync(realPath).isDirectory()) return [];
    return [{ name: relative(packagesDir, link).replaceAll(sep, "/"), realPath }];
  });
  return roots.sort((a, b) => a.name.localeCompare(b.name));
}

/** Packages that a person installed into the profile. The harness's own stay those of the installation. */
function localPackageNames(profileDir: string, installation: ReadonlyMap<string, ClosurePackage>): string[] {
  if (!existsSync(join(profileDir, MANIFEST_FILENAME))) return [];
  const names = Object.keys(dependenciesOf(readProfileManifest(profileDir)));
  return names.filter((name) => !(installation.has(name) && isHarnessPackage(name)));
}
