import { existsSync, statSync } from "node:fs";
import { join, relative, resolve, sep } from "node:path";
import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import { deepFreeze } from "@quorvane-ai/kiv-util-values";
import { BIN_NAME } from "./boot-error.ts";
import { dependencyClosure } from "./dependency-closure.ts";
import { canonical, dependenciesOf, packageLinks } from "./installed-packages.ts";
import { isHarnessPackage } from "./package-name.ts";
import { INSTALLED_PACKAGES_DIR, MANIFEST_FILENAME, PROFILES_DIR } from "./profile-files.ts";
import { readProfileManifest } from "./profile-manifest.ts";
import { loadProfileDirectory, type Profile } from "./profile.ts";

export interface ResolutionEntry {
  readonly name: string;
  readonly packageDir: string;
  /** The manifest whose dependency brought the package in. */
  readonly declarer: string;
  /** "profile" for what only the profile's own bundles bring in. */
  readonly scope: "installation" | "profile";
}

/** A package that was linked into the profile from elsewhere, such as a working copy. */
export interface LinkedRoot {
  readonly name: string;
  readonly realPath: string;
}

/** Which packages a harness may load for its profile, and from where. Plain data, so that it reaches other threads. */
export interface PackageTable {
  readonly profilesDir: string;
  readonly profileDir: string | undefined;
  /** What the profile itself provides to its modules. */
  readonly localPackageNames: readonly string[];
  readonly entries: readonly ResolutionEntry[];
  readonly linkedRoots: readonly LinkedRoot[];
}

export interface ResolutionSource {
  readonly installAnchor: string;
  readonly home?: string | undefined;
  readonly profile?: Pick<Profile, "dir" | "layers"> | undefined;
}

/** The table as it was at one moment. It never changes. */
export class ProfileRuntimeResolution implements PackageTable {
  readonly profilesDir: string;
  readonly profileDir: string | undefined;
  readonly localPackageNames: readonly string[];
  readonly entries: readonly ResolutionEntry[];
  readonly linkedRoots: readonly LinkedRoot[];
  private readonly source: { readonly installAnchor: string; readonly home: string };

  constructor({ installAnchor, home = resolveKivHome(), profile }: ResolutionSource) {
    const declarers = new Map<string, string>();
    const entriesOf = (packages: Map<string, string>, scope: ResolutionEntry["scope"]): ResolutionEntry[] =>
      [...packages].map(([name, packageDir]) => ({
        name,
        packageDir,
        scope,
        declarer: declarers.get(name) ?? installAnchor,
      }));
    const installation = dependencyClosure([installAnchor], [], declarers);
    const brought = collectProfileScopePackages(profile ?? { layers: [] }, new Set(installation.keys()), declarers);
    this.source = { installAnchor, home };
    this.profilesDir = join(home, PROFILES_DIR);
    this.profileDir = profile?.dir;
    this.localPackageNames = deepFreeze(profile ? localPackageNames(profile.dir, installation) : []);
    this.entries = deepFreeze([...entriesOf(installation, "installation"), ...entriesOf(brought, "profile")]);
    this.linkedRoots = deepFreeze(profile ? linkedProfileRoots(profile, this.profilesDir) : []);
    Object.freeze(this);
  }

  /** The table as it would be now, with everything about the profile read afresh from disk. */
  async computeLatestResolution(): Promise<ProfileRuntimeResolution> {
    const { installAnchor, home } = this.source;
    if (this.profileDir === undefined) return createRuntimeResolution(this.source);
    // A person's patches bring no packages in, and one that is half written must not stand in the way.
    const profile = await loadProfileDirectory(BIN_NAME, this.profileDir, installAnchor, { home, userLayer: false });
    return createRuntimeResolution({ installAnchor, home, profile });
  }
}

export async function createRuntimeResolution(source: ResolutionSource): Promise<ProfileRuntimeResolution> {
  return new ProfileRuntimeResolution(source);
}

/** The directories of what the profile's own bundles bring in, without the bundles themselves. */
export function collectProfileScopePackages(
  profile: Pick<Profile, "layers">,
  installationPackageNames: ReadonlySet<string>,
  declarers?: Map<string, string>,
  versions?: Map<string, string | undefined>,
): Map<string, string> {
  const own = profile.layers.filter((layer) => !installationPackageNames.has(layer.packageName));
  const manifests = own.map((layer) => join(layer.packageDir, MANIFEST_FILENAME));
  const packages = dependencyClosure(manifests, installationPackageNames, declarers, versions);
  for (const { packageName } of own) packages.delete(packageName);
  return packages;
}

/** Links to other profiles, or into this one, don't count. */
export function linkedProfileRoots({ dir: profileDir }: Pick<Profile, "dir">, profilesDir: string): LinkedRoot[] {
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
function localPackageNames(profileDir: string, installation: ReadonlyMap<string, string>): string[] {
  if (!existsSync(join(profileDir, MANIFEST_FILENAME))) return [];
  const names = Object.keys(dependenciesOf(readProfileManifest(BIN_NAME, profileDir)));
  const isInstalled = (name: string): boolean => existsSync(join(profileDir, INSTALLED_PACKAGES_DIR, name));
  return names.filter((name) => isInstalled(name) && !(installation.has(name) && isHarnessPackage(name)));
}
