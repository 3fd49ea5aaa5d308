import {
  SessionFormatUnsupportedError,
  type SessionId,
  SessionPersistenceCorruptionError,
  type StoredSessionSnapshot,
} from "@quorvane-ai/kiv-session";
import { listProjectDirs, listSessionDirs, resolveGenerationInDirectory } from "./find-log.ts";
import { assertStoredIdentity, parseHeaderRecord } from "./header-line.ts";
import { duplicateSession, headerlessLog, isErrno, locationOf } from "./log-errors.ts";
import type { LogTree } from "./log-path.ts";
import { mapLimited } from "./map-limited.ts";
import { readFirstLine } from "./read-header.ts";

/** What is known of the session in a log, without reading its events. */
export function snapshotOf(tree: LogTree, path: string, expectedId?: SessionId): StoredSessionSnapshot {
  const { line, revision } = readFirstLine(path, tree.compression);
  if (line === undefined) throw headerlessLog(path);
  const { header } = parseHeaderRecord(line, path);
  assertStoredIdentity(tree, path, header, expectedId);
  return { header, revision, formatStatus: "current", location: locationOf(path) };
}

/** All sessions of a tree that can be read, in the order of their directories. */
export async function listArtifacts(
  tree: LogTree,
  concurrency: number,
  signal?: AbortSignal,
): Promise<StoredSessionSnapshot[]> {
  const projects = await mapLimited(await listProjectDirs(tree), concurrency, listSessionDirs, signal);
  const listed = await mapLimited(projects.flat(), concurrency, (directory) => readable(tree, directory), signal);
  const sessions = listed.filter((session) => session !== undefined);
  const ids = new Set<SessionId>();
  for (const { header } of sessions) {
    if (ids.has(header.id)) throw duplicateSession(header.id);
    ids.add(header.id);
  }
  return sessions;
}

/** One damaged log, or one that was removed a moment ago, doesn't keep the others from being listed. */
async function readable(tree: LogTree, directory: string): Promise<StoredSessionSnapshot | undefined> {
  const found = await resolveGenerationInDirectory(directory, tree.compression);
  if (found === undefined) return undefined;
  try {
    return snapshotOf(tree, found.sourcePath);
  } catch (error) {
    const isDamaged =
      error instanceof SessionFormatUnsupportedError || error instanceof SessionPersistenceCorruptionError;
    if (isDamaged || isErrno(error, "ENOENT")) return undefined;
    throw error;
  }
}
