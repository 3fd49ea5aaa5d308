import {
  SessionFormatUnsupportedError,
  type SessionId,
  SessionPersistenceCorruptionError,
  type StoredSessionSnapshot,
} from "@quorvane-ai/kiv-session";
import { findLogIn, projectDirectories, sessionDirectories } from "./find-log.ts";
import { assertStoredIdentity, parseHeaderLine } from "./header-line.ts";
import { corruptLog, duplicateSession, isErrno, locationOf } from "./log-errors.ts";
import type { LogTree } from "./log-path.ts";
import { readFirstLine } from "./read-header.ts";
import { mapInSlices } from "./slices.ts";

/** What is known of the session in a log, without reading its events. */
export function snapshotOf(tree: LogTree, path: string, expectedId?: SessionId): StoredSessionSnapshot {
  const { line, revision } = readFirstLine(path, tree.compression);
  if (line === undefined) throw corruptLog("empty or header-less session log", path);
  const { header } = parseHeaderLine(line, path);
  assertStoredIdentity(tree, path, header, expectedId);
  return { header, revision, formatStatus: "current", location: locationOf(path) };
}

/** All sessions that can be read, in the order of their directories. */
export async function listStoredSessions(
  tree: LogTree,
  sliceLength: number,
  signal?: AbortSignal,
): Promise<StoredSessionSnapshot[]> {
  const directories = await mapInSlices(projectDirectories(tree), sliceLength, sessionDirectories, signal);
  const listed = await mapInSlices(directories.flat(), sliceLength, (directory) => readable(tree, directory), signal);
  const sessions = listed.filter((session) => session !== undefined);
  const ids = new Set<SessionId>();
  for (const { header } of sessions) {
    if (ids.has(header.id)) throw duplicateSession(header.id);
    ids.add(header.id);
  }
  return sessions;
}

/** One damaged log, or one that was removed a moment ago, doesn't keep the others from being listed. */
function readable(tree: LogTree, directory: string): StoredSessionSnapshot | undefined {
  const found = findLogIn(directory, tree);
  if (found === undefined) return undefined;
  try {
    return snapshotOf(tree, found.path);
  } catch (error) {
    const isDamaged =
      error instanceof SessionFormatUnsupportedError || error instanceof SessionPersistenceCorruptionError;
    if (isDamaged || isErrno(error, "ENOENT")) return undefined;
    throw error;
  }
}
