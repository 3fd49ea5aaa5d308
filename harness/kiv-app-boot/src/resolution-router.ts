import { join, resolve, sep } from "node:path";
import { fileURLToPath } from "node:url";
import { canonical, dependenciesOf, packageDirectory } from "./installed-packages.ts";
import { nearestManifest, packageImportsTarget } from "./package-imports.ts";
import { barePackageName, isHarnessPackage } from "./package-name.ts";
import type { ResolutionEntry, RuntimeResolution } from "./runtime-resolution.ts";

/** A request that is resolved as if another module had made it. */
export interface Route {
  readonly request: string;
  readonly entry: ResolutionEntry;
}

/** Which modules of a profile, or linked into it, are looked after. */
export type Layer = { readonly kind: "profile"; readonly active: boolean } | { readonly kind: "linked" };

/** What is known of one importing module. */
interface ParentRoutes {
  readonly layer: Layer;
  readonly directory: string;
  /** The manifest of the package that it belongs to. */
  readonly manifest: Record<string, unknown>;
  readonly requests: Map<string, Route | undefined>;
}

/**
 * Decides where the packages come from that a profile's modules ask for. Modules of the installation are left alone.
 *
 * The answers belong to one resolution: another one needs another router.
 */
export class ResolutionRouter {
  readonly resolution: RuntimeResolution;
  readonly entries: ReadonlyMap<string, ResolutionEntry>;
  private readonly localPackageNames: ReadonlySet<string>;
  private readonly profilesPaths: readonly string[];
  private readonly profilePaths: readonly string[];
  private readonly linkedPaths: readonly string[];
  private readonly parents = new Map<string, ParentRoutes | undefined>();
  private installationPaths: readonly string[] | undefined;

  constructor(resolution: RuntimeResolution) {
    this.resolution = resolution;
    this.entries = new Map(resolution.entries.map((entry) => [entry.name, entry]));
    this.localPackageNames = new Set(resolution.localPackageNames);
    this.profilesPaths = prefixesOf(resolution.profilesDir);
    this.profilePaths = resolution.profileDir === undefined ? [] : prefixesOf(resolution.profileDir);
    this.linkedPaths = resolution.linkedRoots.flatMap((root) => prefixesOf(root.realPath));
  }

  /** Where a request goes. Nothing when the module loader finds the right place by itself. */
  route(request: string, parentUrl: string, conditions: readonly string[] = []): Route | undefined {
    const parent = this.routesOf(parentUrl);
    if (!parent) return undefined;
    if (request.startsWith("#")) {
      const target = packageImportsTarget(parent.manifest, request, conditions);
      return target === undefined ? undefined : this.routePackage(target, parent);
    }
    if (!parent.requests.has(request)) parent.requests.set(request, this.routePackage(request, parent));
    return parent.requests.get(request);
  }

  /** The directory of the package that a specifier names, as the module at `parentUrl` sees it. */
  packageDir(specifier: string, parentUrl: string): string | undefined {
    const name = barePackageName(specifier);
    if (name === undefined) return undefined;
    const route = this.route(name, parentUrl);
    if (route) return route.entry.packageDir;
    const directory = directoryOf(parentUrl);
    return directory === undefined ? undefined : packageDirectory(name, directory);
  }

  findInterceptionLayer(path: string): Layer | undefined {
    const isActive = isBelow(path, this.profilePaths);
    if (isActive || isBelow(path, this.profilesPaths)) return { kind: "profile", active: isActive };
    if (!isBelow(path, this.linkedPaths)) return undefined;
    this.installationPaths ??= this.resolution.entries
      .filter((entry) => entry.scope === "installation")
      .flatMap((entry) => prefixesOf(entry.packageDir));
    return isBelow(path, this.installationPaths) ? undefined : { kind: "linked" };
  }

  private routesOf(parentUrl: string): ParentRoutes | undefined {
    if (!this.parents.has(parentUrl)) this.parents.set(parentUrl, this.createRoutes(parentUrl));
    return this.parents.get(parentUrl);
  }

  private createRoutes(parentUrl: string): ParentRoutes | undefined {
    const directory = directoryOf(parentUrl);
    const layer = directory === undefined ? undefined : this.findInterceptionLayer(directory);
    if (directory === undefined || !layer) return undefined;
    return { layer, directory, manifest: nearestManifest(directory) ?? {}, requests: new Map() };
  }

  private routePackage(request: string, parent: ParentRoutes): Route | undefined {
    const name = barePackageName(request);
    const entry = name === undefined ? undefined : this.entries.get(name);
    if (name === undefined || !entry) return undefined;
    const { layer, manifest, directory } = parent;
    const isOfActiveProfile = layer.kind === "profile" && layer.active;
    // What the profile's own bundles bring in is nothing to other profiles.
    if (entry.scope === "profile" && layer.kind === "profile" && !layer.active) return undefined;
    if (isOfActiveProfile && this.localPackageNames.has(name)) return undefined;
    if (manifest["name"] === name && manifest["exports"] !== undefined) return undefined;
    // A plugin keeps the versions that were installed for it, save of the harness itself.
    if (!isHarnessPackage(name) && declares(manifest, name) && packageDirectory(name, directory)) return undefined;
    return { request, entry };
  }
}

function declares(manifest: Record<string, unknown>, name: string): boolean {
  return ["dependencies", "optionalDependencies"].some((member) => name in dependenciesOf(manifest, member));
}

/** The directory of a module, or the directory that the URL itself names. */
function directoryOf(url: string): string | undefined {
  return url.startsWith("file:") ? fileURLToPath(new URL(".", url)) : undefined;
}

/** The texts with which paths below a directory can begin. */
function prefixesOf(directory: string): string[] {
  const paths = new Set([resolve(directory), canonical(directory) ?? resolve(directory)]);
  return [...paths].map((path) => join(path, sep));
}

function isBelow(path: string, prefixes: readonly string[]): boolean {
  return prefixes.some((prefix) => path.startsWith(prefix));
}
