import { statSync } from "node:fs";
import {
  SessionFormatUnsupportedError,
  type SessionId,
  SessionPersistenceCorruptionError,
  type StoredSessionSnapshot,
} from "@quorvane-ai/kiv-session";
import { findLogIn, projectDirectories, sessionDirectories } from "./find-log.ts";
import { assertStoredIdentity, parseHeaderLine } from "./header-line.ts";
import { duplicateSession, headerlessLog, isErrno, locationOf } from "./log-errors.ts";
import type { LogTree } from "./log-path.ts";
import { fileRevision, readFirstLine } from "./read-header.ts";
import { mapInSlices } from "./slices.ts";

/** What is known of the session in a log, without reading its events. */
export function snapshotOf(tree: LogTree, path: string, expectedId?: SessionId): StoredSessionSnapshot {
  const { line, revision } = readFirstLine(path, tree.compression);
  if (line === undefined) throw headerlessLog(path);
  const { header } = parseHeaderLine(line, path);
  assertStoredIdentity(tree, path, header, expectedId);
  return { header, revision, formatStatus: "current", location: locationOf(path) };
}

/** A directory that changed so shortly ago may change again without its times telling. */
const SETTLING_MS = 1000;

interface KnownSession {
  readonly directoryRevision: string;
  readonly session: StoredSessionSnapshot;
}

/** The sessions of a tree. What hasn't changed since the last list isn't read again. */
export class StoredSessions {
  private readonly tree: LogTree;
  private known: ReadonlyMap<string, KnownSession> = new Map();

  constructor(tree: LogTree) {
    this.tree = tree;
  }

  /** All that can be read, in the order of their directories. */
  async list(sliceLength: number, signal?: AbortSignal): Promise<StoredSessionSnapshot[]> {
    const projects = await mapInSlices(projectDirectories(this.tree), sliceLength, sessionDirectories, signal);
    const known = new Map<string, KnownSession>();
    const look = (directory: string): StoredSessionSnapshot | undefined => this.look(directory, known);
    const listed = await mapInSlices(projects.flat(), sliceLength, look, signal);
    this.known = known;
    const sessions = listed.filter((session) => session !== undefined);
    const ids = new Set<SessionId>();
    for (const { header } of sessions) {
      if (ids.has(header.id)) throw duplicateSession(header.id);
      ids.add(header.id);
    }
    return sessions;
  }

  private look(directory: string, known: Map<string, KnownSession>): StoredSessionSnapshot | undefined {
    const state = statSync(directory, { bigint: true, throwIfNoEntry: false });
    if (state === undefined) return undefined;
    const directoryRevision = fileRevision(state);
    const before = this.known.get(directory);
    const isKnown = before?.directoryRevision === directoryRevision && isUnchanged(before.session);
    const session = isKnown ? before.session : readable(this.tree, directory);
    const isSettled = Date.now() - Number(state.ctimeMs) > SETTLING_MS;
    if (session !== undefined && isSettled) known.set(directory, { directoryRevision, session });
    return session;
  }
}

function isUnchanged({ location, revision }: StoredSessionSnapshot): boolean {
  const state = statSync(String(location?.path), { bigint: true, throwIfNoEntry: false });
  return state !== undefined && fileRevision(state) === revision;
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
