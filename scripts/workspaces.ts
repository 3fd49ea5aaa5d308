/*
 * Finds the repository's packages through the `workspaces` patterns of the root manifest and reads
 * their manifests for the checks and the test run.
 */
import { globSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";

export const repositoryRoot = dirname(import.meta.dirname);

export interface Manifest {
  name: string;
  dependencies?: Record<string, string>;
  devDependencies?: Record<string, string>;
  /**
   * The package graph asks only whether `bundle` is truthy, so its shape stays open.
   */
  kiv?: { bundle?: unknown };
}

export interface Workspace {
  directory: string;
  manifest: Manifest;
}

/** Every package of this repository that has a manifest. */
export function workspaces(): Workspace[] {
  const root = JSON.parse(readFileSync(join(repositoryRoot, "package.json"), "utf8")) as { workspaces: string[] };
  const manifests = root.workspaces.flatMap((pattern) => globSync(`${pattern}/package.json`, { cwd: repositoryRoot }));
  // Sorting by path makes the order of reports independent of the patterns' order.
  return manifests.sort().map((file) => ({
    directory: join(repositoryRoot, dirname(file)),
    manifest: JSON.parse(readFileSync(join(repositoryRoot, file), "utf8")) as Manifest,
  }));
}
