import { HarnessError } from "@quorvane-ai/kiv-error";
import { type PackageRecord, readPackage } from "./installed-packages.ts";
import { publishResolution } from "./resolution-hooks.ts";
import type { ResolutionRouter } from "./resolution-router.ts";
import type { ProfileRuntimeResolution, ResolutionEntry } from "./runtime-resolution.ts";

/** Modules are loaded already from packages that are elsewhere now, or gone. */
export class ResolutionRestartRequired extends HarnessError {
  declare readonly code: "RESOLUTION_RESTART_REQUIRED";
  readonly packages: readonly string[];

  constructor(packages: readonly string[]) {
    const message = `restart kiv to use the changed packages: ${packages.join(", ")}`;
    super(message, "RESOLUTION_RESTART_REQUIRED");
    this.packages = packages;
  }
}

/** The packages of the running harness, as its modules see them. Making it lets them see the resolution given. */
export class PluginPackages {
  private current: ProfileRuntimeResolution;
  private router: ResolutionRouter;

  constructor(resolution: ProfileRuntimeResolution) {
    this.current = resolution;
    this.router = publishResolution(resolution);
  }

  get resolution(): ProfileRuntimeResolution {
    return this.current;
  }

  /** The package that a specifier names for the module, or directory, at `parentUrl`. */
  packageOf(specifier: string, parentUrl: string): PackageRecord | undefined {
    const dir = this.router.packageDir(specifier, parentUrl);
    return dir === undefined ? undefined : readPackage(dir, specifier);
  }

  /** What the resolution says about a package. */
  entryOf(name: string | undefined): ResolutionEntry | undefined {
    return name === undefined ? undefined : this.router.resolution.entries.get(name);
  }

  /** Takes in what was installed since the start. Packages that moved meanwhile need a restart: nothing changes then. */
  async refresh(): Promise<void> {
    const latest = await this.current.computeLatestResolution();
    const directories = new Map(latest.entries.map((entry) => [entry.name, entry.packageDir]));
    const moved = this.resolution.entries.filter((entry) => directories.get(entry.name) !== entry.packageDir);
    if (moved.length > 0) throw new ResolutionRestartRequired(moved.map((entry) => entry.name));
    this.current = latest;
    this.router = publishResolution(latest);
  }
}
