import { dirname, join, sep } from "node:path";
import { fileURLToPath } from "node:url";
import { type CompiledResolution, compileResolution, findInterceptionLayer } from "./compiled-resolution.ts";
import { packageDirectory } from "./installed-packages.ts";
import { nearestManifest, packageImportsTarget } from "./package-imports.ts";
import { barePackageName } from "./package-name.ts";
import type { PackageTable } from "./runtime-resolution.ts";
import { type Flavor, isLocalPackage, type ParentRoutes, routeScoped, type RouteState } from "./scoped-route.ts";

export interface RequireCall {
  readonly conditions: readonly string[];
  /** Whether the same request of the same module always comes to the same. */
  readonly cacheable: boolean;
}

/**
 * Decides where the packages come from that a profile's modules ask for. For other modules it has no answer.
 *
 * The answers belong to one resolution: another one needs another router.
 */
export class ResolutionRouter {
  readonly resolution: CompiledResolution;
  /** By URL and by path. A module that is left alone is known too, and has no routes. */
  private readonly importers = new Map<string, ParentRoutes | undefined>();
  private readonly requirers = new Map<string, ParentRoutes | undefined>();

  constructor(table: PackageTable) {
    this.resolution = compileResolution(table);
  }

  routeUrl(request: string, parentUrl: string, conditions: readonly string[] = []): RouteState | undefined {
    const parent = this.getOrCreateParentRoutesForUrl(parentUrl);
    if (!parent) return undefined;
    const state =
      parent.requests.get(request) ??
      this.routeLocalPackage(request, parent) ??
      this.route(request, parent, "import", conditions);
    parent.requests.set(request, state);
    return state;
  }

  routePath(request: string, parentPath: string, { conditions, cacheable }: RequireCall): RouteState | undefined {
    if (!this.requirers.has(parentPath)) {
      this.requirers.set(parentPath, this.createParentRoutes(join(dirname(parentPath), sep)));
    }
    const parent = this.requirers.get(parentPath);
    if (!parent) return undefined;
    const state = (cacheable && parent.requests.get(request)) || this.route(request, parent, "require", conditions);
    if (cacheable) parent.requests.set(request, state);
    return state;
  }

  /** The directory of the package that a specifier names, as the module at `parentUrl` sees it. */
  packageDir(specifier: string, parentUrl: string): string | undefined {
    const name = barePackageName(specifier);
    const directory = directoryOf(parentUrl);
    if (name === undefined || directory === undefined) return undefined;
    const state = this.routeUrl(name, parentUrl);
    if (!state) return packageDirectory(name, directory);
    if (state.route.kind === "interception") return state.route.entry.packageDir;
    return (state.packageDir ??= packageDirectory(name, directory));
  }

  private getOrCreateParentRoutesForUrl(parentUrl: string): ParentRoutes | undefined {
    if (!this.importers.has(parentUrl)) {
      const directory = directoryOf(parentUrl);
      this.importers.set(parentUrl, directory === undefined ? undefined : this.createParentRoutes(directory));
    }
    return this.importers.get(parentUrl);
  }

  private createParentRoutes(directory: string): ParentRoutes | undefined {
    const layer = findInterceptionLayer(directory, this.resolution);
    return layer && { layer, directory, manifest: nearestManifest(directory) ?? {}, requests: new Map() };
  }

  private routeLocalPackage(request: string, parent: ParentRoutes): RouteState | undefined {
    const name = barePackageName(request);
    return name && isLocalPackage(name, parent, this.resolution) ? { route: { kind: "native" } } : undefined;
  }

  private route(request: string, parent: ParentRoutes, flavor: Flavor, conditions: readonly string[]): RouteState {
    const target = request.startsWith("#") ? packageImportsTarget(parent.manifest, request, conditions) : undefined;
    return { route: routeScoped(target ?? request, parent, this.resolution, flavor) };
  }
}

/** The directory of a module, or the directory that the URL itself names. */
function directoryOf(url: string): string | undefined {
  return url.startsWith("file:") ? fileURLToPath(new URL(".", url)) : undefined;
}
