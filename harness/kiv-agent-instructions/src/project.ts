import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import type { Settings } from "./config.ts";
import type { Disk } from "./disk.ts";

/** The project that a working directory belongs to. */
export interface Project {
  readonly cwd: string;
  readonly root: string;
  /** The root without links. No instruction file of the project may lead out of it. */
  readonly realRoot: string;
  /** From the root down to the working directory. */
  readonly chain: readonly string[];
  /** The settings under which a baseline is built here. A baseline with other ones is replaced. */
  readonly baselineIdentity: string;
}

export async function findProject(cwd: string, settings: Settings, disk: Disk, signal: AbortSignal): Promise<Project> {
  const { projectRootMarkers, maxBytes, maxSourceBytes } = settings;
  const root = await findProjectRoot(cwd, projectRootMarkers, disk, signal);
  return {
    cwd,
    root,
    realRoot: (await disk.find(root, signal))?.realPath ?? root,
    chain: ancestorChain(root, cwd),
    baselineIdentity: JSON.stringify({
      projectRoot: relative(cwd, root),
      projectRootMarkers,
      maxBytes,
      maxSourceBytes,
      instructionFileCandidates: settings.instructionFileCandidates,
      localInstructionFileCandidates: settings.localInstructionFileCandidates,
    }),
  };
}

/** The nearest directory with a marker; without one, the working directory. */
async function findProjectRoot(
  cwd: string,
  markers: readonly string[],
  disk: Disk,
  signal: AbortSignal,
): Promise<string> {
  for (let directory = cwd; ; directory = dirname(directory)) {
    for (const marker of markers) if (await disk.find(join(directory, marker), signal)) return directory;
    if (directory === dirname(directory)) return cwd;
  }
}

/** The directories from the root (".") down to one inside it, as scopes name them. None for one outside. */
function ancestorChain(root: string, directory: string): string[] {
  if (!isInside(root, directory)) return [];
  const names = relative(root, directory).split(sep).filter(Boolean);
  return [".", ...names.map((_, depth) => names.slice(0, depth + 1).join("/"))];
}

/** The directories below the root that lead to a file. */
export function descendantDirsBetween(root: string, touchedPath: string): string[] {
  return ancestorChain(root, dirname(resolve(root, touchedPath))).slice(1);
}

export function isInside(root: string, path: string): boolean {
  const way = relative(root, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
