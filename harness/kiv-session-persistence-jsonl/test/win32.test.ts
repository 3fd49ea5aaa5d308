import assert from "node:assert/strict";
import { existsSync, mkdirSync, mkdtempSync, renameSync, statSync } from "node:fs";
import { readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { ensureDurableDirectoryWin32, publishNewFileWin32 } from "../src/win32/durable-names.ts";
import type { Kernel32 } from "../src/win32/kernel32.ts";
import { acquireLockHandleWin32 } from "../src/win32/semaphore-lock.ts";

const ERROR_ALREADY_EXISTS = 183;

/** Does with the files and semaphores of this process what the kernel would. */
function standIn(): Kernel32 & { readonly open: Map<number, string> } {
  const open = new Map<number, string>();
  const taken = new Set<string>();
  let lastError = 0;
  let lastHandle = 0;
  return {
    open,
    MoveFileExW(source, target, flags) {
      assert.equal(flags, 8);
      // Checked by hand, since a rename on other systems would replace an existing file in
      // silence.
      if (existsSync(target)) {
        lastError = ERROR_ALREADY_EXISTS;
        return 0;
      }
      renameSync(source, target);
      return 1;
    },
    CreateSemaphoreW(_security, _initial, _maximum, name) {
      // Every call gives a new handle, even for a name that is open already. Who holds the
      // semaphore is kept by name.
      open.set((lastHandle += 1), name);
      return lastHandle;
    },
    WaitForSingleObject(handle) {
      const name = open.get(handle) ?? assert.fail("the handle is closed");
      if (taken.has(name)) return 258;
      taken.add(name);
      return 0;
    },
    // Releasing after closing fails the test, which holds the lock to that order.
    ReleaseSemaphore(handle) {
      return Number(taken.delete(open.get(handle) ?? assert.fail("the handle is closed")));
    },
    CloseHandle: (handle) => Number(open.delete(handle)),
    GetLastError: () => lastError,
  };
}

test("on Windows, a lock has one holder, whatever the case of its path", () => {
  const calls = standIn();
  const lock = acquireLockHandleWin32("/Sessions/a", calls);
  assert.throws(() => acquireLockHandleWin32("/sessions/A", calls), {
    code: "EBUSY",
    message: /^WaitForSingleObject EBUSY \(Win32 32\): \/sessions\/A -> Local\\kiv-session-lock-[0-9a-f]{64}$/,
  });
  // The refused attempt has closed its own handle; only the holder's is left.
  assert.equal(calls.open.size, 1);
  acquireLockHandleWin32("/sessions/b", calls).release();
  lock.release();
  acquireLockHandleWin32("/sessions/A", calls).release();
  assert.equal(calls.open.size, 0);
});

test("on Windows, names are moved into place and replace nothing", async (t) => {
  const calls = standIn();
  const root = mkdtempSync(join(tmpdir(), "kiv-win32-"));
  t.after(() => rm(root, { recursive: true }));
  await writeFile(join(root, "staged"), "new");
  await writeFile(join(root, "log"), "old");
  // The target stays as it was, and the staged file isn't used up, as the listing at the end
  // confirms.
  await assert.rejects(publishNewFileWin32(join(root, "staged"), join(root, "log"), calls), {
    code: "EEXIST",
    win32Code: 183,
  });

  const nested = join(root, "a", "b");
  await ensureDurableDirectoryWin32(nested, calls);
  // The second call finds the directory there and has to accept it.
  await ensureDurableDirectoryWin32(nested, calls);
  assert.equal(statSync(nested).isDirectory(), true);
  // Somebody else makes the directory while this process has one ready.
  const raced: Kernel32 = {
    ...calls,
    MoveFileExW(source, target, flags) {
      // Makes the target just before the move, which then fails because the name is taken.
      mkdirSync(target);
      return calls.MoveFileExW(source, target, flags);
    },
  };
  await ensureDurableDirectoryWin32(join(root, "c"), raced);
  await assert.rejects(ensureDurableDirectoryWin32(join(root, "log", "d"), calls), { code: "ENOTDIR" });
  // No directory that was made ready for the lost race is left over.
  assert.deepEqual((await readdir(root)).sort(), ["a", "c", "log", "staged"]);
});
