import { lstatSync, readdirSync } from "node:fs";
import { join } from "node:path";
import type { SessionId } from "@quorvane-ai/kiv-session";
import { COMPRESSIONS, type Compression, logSuffix, parseGenerationLogFilename } from "./generation-name.ts";
import { compressionMismatch, duplicateSession, isErrno, parentIsNoDirectory, retiredLayout } from "./log-errors.ts";
import { encodeSegment, type LogTree } from "./log-path.ts";
import { mapInSlices } from "./slices.ts";

// Lists and lookups make thousands of small calls. Each takes a few microseconds, and several times as long when it is
// handed to another thread: that is why they are made here, in slices.

/** The file that holds a session: of all versions in which it is stored, the highest. */
export interface FoundLog {
  readonly path: string;
  readonly version: number;
}

export function projectDirectories({ root }: LogTree): string[] {
  try {
    return directoriesIn(root);
  } catch (error) {
    if (isErrno(error, "ENOENT")) return [];
    throw error;
  }
}

export function sessionDirectories(project: string): string[] {
  return directoriesIn(project, (name) => COMPRESSIONS.some((compression) => name.endsWith(logSuffix(compression))));
}

/** The log in a session's directory, if there is one. */
export function findLogIn(directory: string, { compression }: Pick<LogTree, "compression">): FoundLog | undefined {
  const other: Compression = compression === "none" ? "zstd" : "none";
  let found: FoundLog | undefined;
  for (const name of unlessAbsent(() => namesIn(directory)) ?? []) {
    if (parseGenerationLogFilename(name, other) !== undefined) {
      throw compressionMismatch(join(directory, name), compression);
    }
    const version = parseGenerationLogFilename(name, compression);
    if (version !== undefined && version > (found?.version ?? -1)) found = { path: join(directory, name), version };
  }
  return found;
}

/** Looks through all projects: the id alone doesn't tell which one a session belongs to. */
export async function findLog(
  id: SessionId,
  tree: LogTree,
  sliceLength: number,
  signal?: AbortSignal,
): Promise<FoundLog | undefined> {
  const name = encodeSegment(id);
  const find = (project: string): FoundLog | undefined => {
    refuseRetiredLogs(join(project, name));
    return findLogIn(join(project, name), tree);
  };
  const perProject = await mapInSlices(projectDirectories(tree), sliceLength, find, signal);
  const [found, second] = perProject.filter((log) => log !== undefined);
  if (second !== undefined) throw duplicateSession(id);
  return found;
}

/** Sessions were once files beside the directories that they are now. */
function refuseRetiredLogs(directory: string): void {
  for (const compression of COMPRESSIONS) {
    const path = `${directory}${logSuffix(compression)}`;
    if (unlessAbsent(() => lstatSync(path, { throwIfNoEntry: false }))?.isFile()) throw retiredLayout(path);
  }
}

/** Ids come from anywhere. What no file can be called isn't there. */
function unlessAbsent<Result>(look: () => Result): Result | undefined {
  try {
    return look();
  } catch (error) {
    if (isErrno(error, "ENOENT", "ENAMETOOLONG")) return undefined;
    throw error;
  }
}

function namesIn(directory: string): string[] {
  try {
    return readdirSync(directory);
  } catch (error) {
    throw isErrno(error, "ENOTDIR") ? parentIsNoDirectory(directory, error) : error;
  }
}

function directoriesIn(parent: string, isRetiredLog = (_name: string): boolean => false): string[] {
  const entries = readdirSync(parent, { withFileTypes: true });
  const retired = entries.find((entry) => entry.isFile() && isRetiredLog(entry.name));
  if (retired !== undefined) throw retiredLayout(join(parent, retired.name));
  return entries.filter((entry) => entry.isDirectory()).map((entry) => join(parent, entry.name));
}
