import { join } from "node:path";
import { bundlePatchFiles } from "./bundle.ts";
import { dependenciesOf, readPackage } from "./installed-packages.ts";
import { INSTALLED_PACKAGES_DIR } from "./profile-files.ts";
import { bundlesOf, type ProfileManifest, readProfileManifest } from "./profile-manifest.ts";

export interface ProfileLocation {
  readonly binName: string;
  readonly profileDir: string;
}

export interface ProfilePlugin {
  readonly name: string;
  /** The install spec, as long as the package isn't installed. */
  readonly version: string;
  readonly bundle: boolean;
  /** Whether the profile selects it as a bundle. */
  readonly enabled: boolean;
}

export interface ProfilePlugins {
  readonly manifest: ProfileManifest;
  readonly dependencies: readonly ProfilePlugin[];
}

/** The packages that were installed into a profile, in the order of its manifest. */
export function readProfilePlugins({ binName, profileDir }: ProfileLocation): ProfilePlugins {
  const manifest = readProfileManifest(binName, profileDir);
  const selected = bundlesOf(manifest) ?? [];
  const dependencies = Object.entries(dependenciesOf(manifest)).map(([name, spec]) => {
    const installed = readPackage(join(profileDir, INSTALLED_PACKAGES_DIR, name), name);
    return {
      name,
      version: installed?.version ?? String(spec),
      bundle: bundlePatchFiles(installed?.manifest ?? {}) !== undefined,
      enabled: selected.includes(name),
    };
  });
  return { manifest, dependencies };
}
