import { dirname } from "node:path";
import {
  SessionAlreadyExistsError,
  type SessionEvent,
  type SessionHeader,
  type SessionId,
} from "@quorvane-ai/kiv-session";
import type { FileLock } from "@quorvane-ai/kiv-util-fs";
import { resolveGenerationInDirectory } from "./find-log.ts";
import { LogFile } from "./log-file.ts";
import { logPath, type LogTree } from "./log-path.ts";
import type { LogReader } from "./log-reader.ts";
import { encodeMaterialization } from "./log-text.ts";
import { createSessionDirectory, publishNewFile } from "./publish-file.ts";
import { settleRootCompression } from "./root-compression.ts";
import type { StoredLog } from "./stored-log.ts";
import { takeWriteLock } from "./write-lock.ts";

/** A log with the lock that makes this process its writer. */
export interface OwnedLog {
  readonly file: LogFile;
  readonly lease: FileLock;
}

/** Makes the log of a new session, with its first events. */
export async function materialize(
  tree: LogTree,
  header: SessionHeader,
  inheritedEventCount: number,
  events: readonly SessionEvent[],
): Promise<OwnedLog> {
  const { id } = header;
  const { compression } = tree;
  const path = logPath(tree, header);
  const directory = dirname(path);
  await createSessionDirectory(tree, directory);
  return keepingLock(id, directory, async (lease) => {
    await settleRootCompression(tree);
    if (await resolveGenerationInDirectory(directory, compression)) throw new SessionAlreadyExistsError(id);
    const content = encodeMaterialization(header, inheritedEventCount, events, compression);
    await publishNewFile(path, content);
    return { file: new LogFile({ id, path, compression, soundBytes: content.length, hasLeftovers: false }), lease };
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
  return keepingLock(id, dirname(path), async (lease) => {
    const log = await reader.readStoredLog(id, path, signal);
    const { soundBytes, tornBytes } = log.state;
    const file = new LogFile({ id, path, compression, soundBytes, hasLeftovers: tornBytes > 0 });
    return { log, owned: { file, lease } };
  });
}

/** The lock stays taken only if the operation succeeds. */
async function keepingLock<Result>(
  id: SessionId,
  directory: string,
  operation: (lease: FileLock) => Promise<Result>,
): Promise<Result> {
  const lease = await takeWriteLock(id, directory);
  try {
    return await operation(lease);
  } catch (error) {
    lease.release();
    throw error;
  }
}
