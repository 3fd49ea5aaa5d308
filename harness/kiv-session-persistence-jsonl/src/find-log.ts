/*
 * Finds the file that holds a session by listing directories on two levels: projects under the
 * root, and sessions under each project. A lookup by id goes through the projects, refuses layouts
 * that the store can't work with, and accepts one hit at most. Inside a session's directory the
 * file names alone decide, since no log is opened here. Nothing is remembered between calls, so
 * each one sees the disk as it is then.
 */
import { lstatSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join, sep } from "node:path";
import { SESSION_FORMAT_VERSION, type SessionId } from "@quorvane-ai/kiv-session";
import {
  COMPRESSIONS,
  type Compression,
  generationLogFilename,
  logSuffix,
  parseGenerationLogFilename,
} from "./generation-name.ts";
import { compressionMismatch, duplicateSession, isErrno, parentIsNoDirectory, retiredLayout } from "./log-errors.ts";
import { encodeSegment, type LogTree } from "./log-path.ts";
import { mapLimited } from "./map-limited.ts";

/** Ids come from anywhere. What no file can be called isn't there. */
const ABSENT = ["ENOENT", "ENAMETOOLONG"];

/** The file that holds a session: of all versions in which it is stored, the highest. */
export interface FoundLog {
  readonly sourcePath: string;
  /**
   * Can differ from the current version; only when it is the same are both paths equal.
   */
  readonly sourceVersion: number;
  /** Where the session is, or would be, in the current version. */
  readonly currentPath: string;
}

export async function listProjectDirs({ root }: LogTree): Promise<string[]> {
  try {
    // Without the `await`, a rejection would bypass the `catch` below, and a root that doesn't
    // exist yet would be an error instead of an empty list.
    return await directoriesIn(root);
  } catch (error) {
    if (isErrno(error, "ENOENT")) return [];
    throw error;
  }
}

export function listSessionDirs(project: string): Promise<string[]> {
  return directoriesIn(project, (name) => COMPRESSIONS.some((compression) => name.endsWith(logSuffix(compression))));
}

/** The log in a session's directory, if there is one. */
export async function resolveGenerationInDirectory(
  directory: string,
  compression: Compression,
): Promise<FoundLog | undefined> {
  const other: Compression = compression === "none" ? "zstd" : "none";
  // Zero is a possible version, so -1 stands for no log. Under "none", the names v2.jsonl,
  // v3.jsonl and x.tmp give 3, in whatever order they come.
  let sourceVersion = -1;
  for (const name of await namesIn(directory)) {
    // One log of the other compression fails the lookup, even beside a log that matches.
    if (parseGenerationLogFilename(name, other) !== undefined) {
      throw compressionMismatch(join(directory, name), compression);
    }
    sourceVersion = Math.max(sourceVersion, parseGenerationLogFilename(name, compression) ?? -1);
  }
  if (sourceVersion === -1) return undefined;
  const pathOf = (version: number): string => directory + sep + generationLogFilename(version, compression);
  return { sourcePath: pathOf(sourceVersion), sourceVersion, currentPath: pathOf(SESSION_FORMAT_VERSION) };
}

/** Looks through all projects: the id alone doesn't tell which one a session belongs to. */
export async function findLog(
  id: SessionId,
  tree: LogTree,
  concurrency: number,
  signal?: AbortSignal,
): Promise<FoundLog | undefined> {
  const name = encodeSegment(id);
  const find = (project: string): Promise<FoundLog | undefined> => {
    rejectLegacyFlatArtifact(join(project, name));
    return resolveGenerationInDirectory(join(project, name), tree.compression);
  };
  // The search goes on after a hit, because only a second one shows that the id is stored twice.
  const perProject = await mapLimited(await listProjectDirs(tree), concurrency, find, signal);
  const [found, second] = perProject.filter((log) => log !== undefined);
  if (second !== undefined) throw duplicateSession(id);
  return found;
}

/** Sessions were once files beside the directories that they are now. */
function rejectLegacyFlatArtifact(directory: string): void {
  const retired = COMPRESSIONS.map((compression) => `${directory}${logSuffix(compression)}`).findLast(isFile);
  if (retired !== undefined) throw retiredLayout(retired);
}

function isFile(path: string): boolean {
  try {
    // Links aren't followed, so a symbolic link doesn't count as a file.
    return lstatSync(path, { throwIfNoEntry: false })?.isFile() === true;
  } catch (error) {
    // A name can fit as a directory and be too long with a suffix: 250 characters and ".jsonl"
    // make 256, where many file systems stop at 255.
    if (isErrno(error, ...ABSENT)) return false;
    throw error;
  }
}

function namesIn(directory: string): Promise<string[]> {
  return readdir(directory).catch((error: unknown) => {
    // A project without this session gives no names, which ends as `undefined` in the caller.
    if (isErrno(error, ...ABSENT)) return [];
    throw isErrno(error, "ENOTDIR") ? parentIsNoDirectory(directory, error) : error;
  });
}

async function directoriesIn(parent: string, isRetiredLog = (_name: string): boolean => false): Promise<string[]> {
  const entries = await readdir(parent, { withFileTypes: true });
  // The whole listing is checked first: one retired log fails it, and no partial list gets out.
  const retired = entries.find((entry) => entry.isFile() && isRetiredLog(entry.name));
  if (retired !== undefined) throw retiredLayout(join(parent, retired.name));
  return entries.filter((entry) => entry.isDirectory()).map((entry) => join(parent, entry.name));
}
