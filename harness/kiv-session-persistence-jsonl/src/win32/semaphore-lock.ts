import { createHash } from "node:crypto";
import { resolve } from "node:path";
import type { FileLock } from "@quorvane-ai/kiv-util-fs";
import { type Kernel32, kernel32 } from "./kernel32.ts";
import { ERROR_SHARING_VIOLATION, win32Error } from "./win32-error.ts";

const WAIT_OBJECT_0 = 0;
const WAIT_TIMEOUT = 258;

/**
 * Takes the lock of a path, or fails at once with "EBUSY". It is a semaphore with one place, shared by all processes of
 * the Windows session. It lives as long as somebody has it open, so it goes with its holder.
 */
export function acquireLockHandleWin32(path: string, calls: Kernel32 = kernel32()): FileLock {
  const digest = createHash("sha256").update(resolve(path).toLowerCase()).digest("hex");
  const name = `Local\\kiv-session-lock-${digest}`;
  const handle = calls.CreateSemaphoreW(null, 1, 1, name);
  if (handle === 0) throw win32Error("CreateSemaphoreW", calls.GetLastError(), path, name);

  const outcome = calls.WaitForSingleObject(handle, 0);
  if (outcome !== WAIT_OBJECT_0) {
    const code = outcome === WAIT_TIMEOUT ? ERROR_SHARING_VIOLATION : calls.GetLastError();
    calls.CloseHandle(handle);
    throw win32Error("WaitForSingleObject", code, path, name);
  }
  return {
    release: () => {
      calls.ReleaseSemaphore(handle, 1, null);
      calls.CloseHandle(handle);
    },
  };
}
