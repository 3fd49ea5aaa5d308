/*
 * Knows the layout of a runtime tree: where its programs and packages lie, and how to check and
 * copy it. Paths are derived from the manifest without touching the disk, and a separate check
 * finds out whether they exist. The interpreter's name, taken from the manifest's version, has to
 * agree with the directories and links in the tree.
 */
import type { Stats } from "node:fs";
import { cp, lstat, readlink, stat, symlink } from "node:fs/promises";
import { join } from "node:path";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import { PrimaryRuntimeError, type RuntimeManifest } from "./manifest.ts";

export interface WorkspaceDependencyPaths {
  readonly python: string;
  readonly pythonPackages: string;
  readonly pythonDistributions: JsonValue;
  /**
   * Comes together with nodePackages: both are set or neither is.
   */
  readonly node?: string;
  readonly nodePackages?: string;
  readonly pnpm?: string;
}

const PYTHON_BIN = "dependencies/python/bin";
const ALIASES = [`${PYTHON_BIN}/python`, `${PYTHON_BIN}/python3`];

export function pathsOf(tree: string, manifest: RuntimeManifest): WorkspaceDependencyPaths {
  const isWindows = manifest.platform === "win32";
  const at = (path: string): string => join(tree, "dependencies", path);
  return {
    python: at(isWindows ? "python/python.exe" : "python/bin/python3"),
    pythonPackages: at(isWindows ? "python/Lib/site-packages" : `python/lib/${interpreterOf(manifest)}/site-packages`),
    pythonDistributions: manifest.pythonPackages,
    ...(manifest.node !== undefined && {
      node: at(isWindows ? "node/bin/node.exe" : "node/bin/node"),
      nodePackages: at("node/node_modules"),
    }),
    ...(manifest.pnpm !== undefined && { pnpm: at("pnpm/bin/pnpm.mjs") }),
  };
}

/** Fails unless the tree has all that its manifest promises. */
export async function checkPayload(tree: string, manifest: RuntimeManifest): Promise<void> {
  const { python, node, pnpm, pythonPackages, nodePackages } = pathsOf(tree, manifest);
  for (const path of [python, node, pnpm]) {
    // A path that the manifest doesn't promise is undefined and skipped. Since stat follows links,
    // python3 may be an alias. A missing path rejects with ENOENT, not with a PrimaryRuntimeError.
    if (path && !(await stat(path)).isFile()) throw new PrimaryRuntimeError(`expected file at ${path}`);
  }
  for (const path of [pythonPackages, nodePackages]) {
    if (path && !(await stat(path)).isDirectory()) throw new PrimaryRuntimeError(`expected directory at ${path}`);
  }
}

/** The links that give the interpreter its short names, by their paths in the tree. Fails for one that leads elsewhere. */
export async function readAliases(tree: string, manifest: RuntimeManifest): Promise<string[]> {
  if (manifest.platform === "win32") return [];
  const interpreter = interpreterOf(manifest);
  const aliases: string[] = [];
  for (const alias of ALIASES) {
    const path = join(tree, alias);
    // A missing alias is fine, and a real file of that name is copied like any other.
    if (!(await entryAt(path))?.isSymbolicLink()) continue;
    // The link's text must be the bare name: for version 3.12.1 that is "python3.12". An absolute
    // path fails, and so does a link that goes through another link.
    const isSound =
      (await readlink(path)) === interpreter && (await entryAt(join(tree, PYTHON_BIN, interpreter)))?.isFile();
    if (!isSound) throw new PrimaryRuntimeError(`invalid Python alias ${alias}`);
    aliases.push(alias);
  }
  return aliases;
}

/** The copy holds real files, so that it needs nothing of the source. Only the aliases stay links. */
export async function copyTree(
  source: string,
  destination: string,
  manifest: RuntimeManifest,
  signal: AbortSignal,
): Promise<void> {
  const aliases = await readAliases(source, manifest);
  const leftOut = new Set(aliases.map((alias) => join(source, alias)));
  const filter = (path: string): boolean => {
    // The copy takes no signal of its own, so an abort is noticed here, when the next entry is
    // about to be copied.
    signal.throwIfAborted();
    return !leftOut.has(path);
  };
  await cp(source, destination, { recursive: true, dereference: true, filter });
  // Dereferencing would have made each alias a full copy of the interpreter. The new links are
  // relative, so they still hold after the staging directory is renamed.
  for (const alias of aliases) await symlink(interpreterOf(manifest), join(destination, alias));
}

/** What is at a path, without following a link. */
export async function entryAt(path: string): Promise<Stats | undefined> {
  try {
    return await lstat(path);
  } catch (error) {
    // Other errors, such as denied access, are passed on, or the caller would take an unreadable
    // path for an absent one.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

function interpreterOf({ python }: RuntimeManifest): string {
  // "3.12.1" gives "python3.12". The manifest check lets only digits into these two parts, so the
  // name can't hold a path separator.
  return `python${python.split(".", 2).join(".")}`;
}
