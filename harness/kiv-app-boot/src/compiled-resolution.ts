import { join, resolve, sep } from "node:path";
import { canonical } from "./installed-packages.ts";
import type { PackageTable, ResolutionEntry } from "./runtime-resolution.ts";

/** A package table made ready for lookups. Directories stand for themselves by the texts that paths below them begin with. */
export interface CompiledResolution {
  readonly entries: ReadonlyMap<string, ResolutionEntry>;
  readonly profilePaths: readonly string[];
  /** Of the active profile alone. */
  readonly profile: readonly string[];
  /** Of the installation's packages. They are only ever asked about for linked modules, and empty without any. */
  readonly installationPaths: readonly string[];
  readonly linkedPaths: readonly string[];
  readonly localPackageNames: ReadonlySet<string>;
}

/** Which modules of a profile, or linked into it, are looked after. */
export type Layer = { readonly kind: "profile"; readonly active: boolean } | { readonly kind: "linked" };

export function compileResolution(table: PackageTable): CompiledResolution {
  const { entries, profilesDir, profileDir, linkedRoots } = table;
  const installed = linkedRoots.length === 0 ? [] : entries.filter(({ scope }) => scope === "installation");
  return {
    entries: new Map(entries.map((entry) => [entry.name, entry])),
    profilePaths: prefixesOf(profilesDir),
    profile: profileDir === undefined ? [] : prefixesOf(profileDir),
    installationPaths: installed.flatMap(({ packageDir }) => prefixesOf(packageDir)),
    linkedPaths: linkedRoots.flatMap(({ realPath }) => prefixesOf(realPath)),
    localPackageNames: new Set(table.localPackageNames),
  };
}

/** Nothing for modules that are left alone: those of the installation, and those outside every profile. */
export function findInterceptionLayer(path: string, resolution: CompiledResolution): Layer | undefined {
  const isBelow = (prefixes: readonly string[]): boolean => prefixes.some((prefix) => path.startsWith(prefix));
  const active = isBelow(resolution.profile);
  if (active || isBelow(resolution.profilePaths)) return { kind: "profile", active };
  return isBelow(resolution.linkedPaths) && !isBelow(resolution.installationPaths) ? { kind: "linked" } : undefined;
}

function prefixesOf(directory: string): string[] {
  const paths = new Set([resolve(directory), canonical(directory) ?? resolve(directory)]);
  return [...paths].map((path) => join(path, sep));
}
