import { dirname } from "node:path";
import {
  SESSION_FORMAT_VERSION,
  SessionAlreadyExistsError,
  type SessionEvent,
  type SessionHeader,
  type SessionId,
} from "@quorvane-ai/kiv-session";
import type { FileLock } from "@quorvane-ai/kiv-util-fs";
import { findLogIn } from "./find-log.ts";
import { LogFile } from "./log-file.ts";
import { logPath, type LogTree } from "./log-path.ts";
import type { LogReader } from "./log-reader.ts";
import { encodeLog } from "./log-text.ts";
import { createSessionDirectory, publishNewFile } from "./publish-file.ts";
import { settleRootCompression } from "./root-compression.ts";
import type { StoredLog } from "./stored-log.ts";
import { takeWriteLock } from "./write-lock.ts";

/** A log with the lock that makes this process its writer. */
export interface OwnedLog {
  readonly file: LogFile;
  readonly lock: FileLock;
}

/** Makes the log of a new session, with its first events. */
export async function createLog(
  tree: LogTree,
  header: SessionHeader,
  inheritedEventCount: number,
  events: readonly SessionEvent[],
): Promise<OwnedLog> {
  const { id } = header;
  const { compression } = tree;
  const path = logPath(tree, { ...header, version: SESSION_FORMAT_VERSION });
  const directory = dirname(path);
  await createSessionDirectory(tree, directory);
  return keepingLock(id, directory, async (lock) => {
    await settleRootCompression(tree);
    if (findLogIn(directory, tree) !== undefined) throw new SessionAlreadyExistsError(id);
    const content = encodeLog(header, inheritedEventCount, events, compression);
    await publishNewFile(path, content);
    return { file: new LogFile({ id, path, compression, soundBytes: content.length, hasLeftovers: false }), lock };
  });
}

/** Takes over a log that exists. It is read under the lock: before, somebody else might have been writing. */
export function takeOverLog(
  { compression }: LogTree,
  reader: LogReader,
  id: SessionId,
  path: string,
  signal?: AbortSignal,
): Promise<{ readonly log: StoredLog; readonly owned: OwnedLog }> {
  return keepingLock(id, dirname(path), async (lock) => {
    const log = await reader.read(id, path, signal);
    const { soundBytes, tornBytes } = log.state;
    const file = new LogFile({ id, path, compression, soundBytes, hasLeftovers: tornBytes > 0 });
    return { log, owned: { file, lock } };
  });
}

/** The lock stays taken only if the operation succeeds. */
async function keepingLock<Result>(
  id: SessionId,
  directory: string,
  operation: (lock: FileLock) => Promise<Result>,
): Promise<Result> {
  const lock = await takeWriteLock(id, directory);
  try {
    return await operation(lock);
  } catch (error) {
    lock.release();
    throw error;
  }
}
