import { join } from "node:path";
import { SessionAlreadyOwnedError, type SessionId } from "@quorvane-ai/kiv-session";
import { acquireFileLock, type FileLock } from "@quorvane-ai/kiv-util-fs";
import { isErrno } from "./log-errors.ts";
import { acquireLockHandleWin32 } from "./win32/semaphore-lock.ts";

/**
 * Makes this process the only one that writes a session, or fails at once. The system frees the lock when its holder
 * ends, however that happens.
 */
export async function takeWriteLock(id: SessionId, directory: string): Promise<FileLock> {
  const path = join(directory, "write");
  try {
    return process.platform === "win32" ? acquireLockHandleWin32(path) : await acquireFileLock(path, { waitMs: 0 });
  } catch (error) {
    if (!isErrno(error, "LOCK_BUSY", "EBUSY")) throw error;
    throw Object.assign(new SessionAlreadyOwnedError(id), { cause: error });
  }
}
