import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import type { CompiledResolution, Layer } from "./compiled-resolution.ts";
import { dependenciesOf, packageSearchDirectories } from "./installed-packages.ts";
import { barePackageName, isHarnessPackage } from "./package-name.ts";
import type { ResolutionEntry } from "./runtime-resolution.ts";

export type Flavor = "import" | "require";

/** An interception resolves `request` as if the entry's declarer had made it. */
export type Route =
  | { readonly kind: "native" }
  | { readonly kind: "interception"; readonly entry: ResolutionEntry; readonly request: string };

export interface RouteState {
  readonly route: Route;
  /** Where the module loader finds the package, once somebody has asked. */
  packageDir?: string | undefined;
}

/** What is known of one importing module. */
export interface ParentRoutes {
  readonly layer: Layer;
  readonly directory: string;
  /** The manifest of the package that it belongs to. */
  readonly manifest: Record<string, unknown>;
  readonly requests: Map<string, RouteState>;
}

const MODULE_SUFFIXES = [".js", ".json", ".node"];

/** Whether a request gets the table's copy of a package, or what the module loader finds by itself. */
export function routeScoped(
  request: string,
  parent: ParentRoutes,
  resolution: CompiledResolution,
  flavor: Flavor,
): Route {
  const name = barePackageName(request);
  const entry = name === undefined ? undefined : resolution.entries.get(name);
  if (!entry || !maySee(parent.layer, entry) || selfReferenceName(parent) === name) return { kind: "native" };
  const hasOwnCopy =
    wantsOwnCopy(entry.name, parent, resolution) &&
    packageSearchDirectories(parent.directory).some((path) => localPackageCandidate(path, entry.name, flavor));
  return hasOwnCopy ? { kind: "native" } : { kind: "interception", entry, request };
}

/** Whether the person installed the package into the running profile, which the module belongs to. */
export function isLocalPackage(name: string, { layer }: ParentRoutes, resolution: CompiledResolution): boolean {
  return layer.kind === "profile" && layer.active && resolution.localPackageNames.has(name);
}

/** What the profile's own bundles bring in is nothing to other profiles. */
function maySee(layer: Layer, { scope }: ResolutionEntry): boolean {
  return scope === "installation" || layer.kind === "linked" || layer.active;
}

/** The name by which the module's package can import itself. */
function selfReferenceName({ manifest: { name, exports } }: ParentRoutes): string | undefined {
  return typeof name === "string" && exports !== undefined ? name : undefined;
}

/** A plugin keeps the versions that were installed for it, save of the harness itself. */
function wantsOwnCopy(name: string, parent: ParentRoutes, resolution: CompiledResolution): boolean {
  if (isLocalPackage(name, parent, resolution)) return true;
  const declares = (member: string): boolean => Object.hasOwn(dependenciesOf(parent.manifest, member), name);
  return !isHarnessPackage(name) && (declares("dependencies") || declares("optionalDependencies"));
}

/** What the module loader would try for a package in one of its search directories, if anything is there. */
function localPackageCandidate(searchPath: string, name: string, flavor: Flavor): string | undefined {
  const path = join(searchPath, name);
  const isThere =
    flavor === "import"
      ? existsSync(path) && statSync(path).isDirectory()
      : ["", ...MODULE_SUFFIXES].some((suffix) => existsSync(path + suffix));
  return isThere ? path : undefined;
}
