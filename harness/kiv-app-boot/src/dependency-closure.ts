import { dirname } from "node:path";
import { canonical, packageDirectory, readPackage } from "./installed-packages.ts";

export interface ClosurePackage {
  readonly name: string;
  readonly packageDir: string;
  /** The manifest whose dependency brought the package in. */
  readonly declarer: string;
}

const DEPENDENCY_MEMBERS = ["dependencies", "optionalDependencies", "peerDependencies"];

/**
 * The packages of some manifests and everything that they depend on, each under the first copy found on the way. Reserved
 * names are left out, together with what only they need.
 */
export function dependencyClosure(
  anchors: readonly string[],
  reserved: Iterable<string> = [],
): Map<string, ClosurePackage> {
  const visited = new Set(reserved);
  const closure = new Map<string, ClosurePackage>();
  const add = (name: string, packageDir: string, declarer: string): void => {
    visited.add(name);
    closure.set(name, { name, packageDir, declarer });
  };
  for (const anchor of anchors) {
    const root = readPackage(canonical(dirname(anchor)) ?? dirname(anchor), "");
    if (!root?.name) continue;
    if (!visited.has(root.name)) add(root.name, dirname(anchor), root.manifestPath);
    const queue = [root];
    for (const declaring of queue) {
      for (const name of dependencyNames(declaring.manifest)) {
        if (visited.has(name)) continue;
        const dir = packageDirectory(name, declaring.dir);
        if (dir === undefined) continue;
        add(name, dir, declaring.manifestPath);
        const found = readPackage(canonical(dir) ?? dir, name);
        if (found) queue.push(found);
      }
    }
  }
  return closure;
}

function dependencyNames(manifest: Readonly<Record<string, unknown>>): string[] {
  return DEPENDENCY_MEMBERS.flatMap((member) => Object.keys(manifest[member] ?? {}));
}
