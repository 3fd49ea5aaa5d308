import { dirname } from "node:path";
import { canonical, packageDirectory, readPackage } from "./installed-packages.ts";

const DEPENDENCY_MEMBERS = ["dependencies", "optionalDependencies", "peerDependencies"];

/**
 * The directories of the packages of some manifests and of everything that they depend on, each under the first copy
 * found on the way. Reserved names are left out, together with what only they need. `declarers` gets the manifest whose
 * dependency brought each package in.
 */
export function dependencyClosure(
  anchors: readonly string[],
  reserved: Iterable<string> = [],
  declarers?: Map<string, string>,
  versions?: Map<string, string | undefined>,
): Map<string, string> {
  const visited = new Set(reserved);
  const closure = new Map<string, string>();
  const add = (name: string, dir: string, declarer: string, version: string | undefined): void => {
    visited.add(name);
    closure.set(name, dir);
    declarers?.set(name, declarer);
    versions?.set(name, version);
  };
  for (const anchor of anchors) {
    const root = readPackage(canonical(dirname(anchor)) ?? dirname(anchor), "");
    if (!root?.name) continue;
    if (!visited.has(root.name)) add(root.name, root.dir, root.manifestPath, root.version);
    const queue = [root];
    for (const declaring of queue) {
      for (const name of dependencyNames(declaring.manifest)) {
        if (visited.has(name)) continue;
        const dir = packageDirectory(name, declaring.dir);
        if (dir === undefined) continue;
        const found = readPackage(canonical(dir) ?? dir, name);
        add(name, dir, declaring.manifestPath, found?.version);
        if (found) queue.push(found);
      }
    }
  }
  return closure;
}

function dependencyNames(manifest: Readonly<Record<string, unknown>>): string[] {
  return DEPENDENCY_MEMBERS.flatMap((member) => Object.keys(manifest[member] ?? {}));
}
