/*
 * Runs the file lock against real child processes as well as against tasks of this process. Each
 * test works on a path in its own temporary directory, so no lock state passes between tests. The
 * helpers hand their clean-up to the test context, which removes directories and kills children
 * even when an assertion fails.
 */
import assert from "node:assert/strict";
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, realpathSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { acquireFileLock, StandingFileLock, withFileLock } from "@quorvane-ai/kiv-util-fs";

function scratchFile(t: TestContext): string {
  const directory = mkdtempSync(join(tmpdir(), "kiv-lock-"));
  t.after(() => rmSync(directory, { recursive: true, force: true }));
  return join(directory, "document.yaml");
}

/**
 * The child's stderr goes straight to the test's own output, so a crash in a fixture can be seen.
 * Its stdout is piped, because a test may wait for it.
 */
function start(t: TestContext, program: string, ...args: string[]): ChildProcess {
  const child = spawn(process.execPath, ["--expose-gc", join(import.meta.dirname, "fixtures", program), ...args], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  t.after(() => child.kill("SIGKILL"));
  return child;
}

test("a killed holder frees the lock, and until then nobody else gets it", async (t) => {
  const file = scratchFile(t);
  const holder = start(t, "holder.ts", file);
  assert.ok(holder.stdout);
  // The holder's first output counts as the sign that it has the lock. Without this wait the
  // attempt below could come first and run its callback.
  await once(holder.stdout, "data");

  await assert.rejects(
    withFileLock(file, () => assert.fail("two holders"), { waitMs: 50 }),
    { code: "LOCK_BUSY" },
  );
  // Called while the holder still lives and without `waitMs`, so it is the kill that lets this
  // call through.
  const waiting = withFileLock(file, () => "mine");
  holder.kill("SIGKILL");
  assert.equal(await waiting, "mine");
  assert.equal(statSync(`${file}.lock`).mode & 0o777, 0o600);
});

test("no change is lost between processes and tasks that share a file", async (t) => {
  const file = scratchFile(t);
  writeFileSync(file, "0");
  const others = [1, 2, 3].map(() => once(start(t, "counter.ts", file, "25"), "exit"));
  // Giving way between read and write opens a gap: without a lock, two increments could both read
  // 7 and both write 8.
  const increment = async (): Promise<void> => {
    const count = Number(readFileSync(file, "utf8"));
    await new Promise(setImmediate);
    writeFileSync(file, String(count + 1));
  };
  const standing = new StandingFileLock(realpathSync(file));
  // Three children add 25 each and this process adds 25, 13 through `withFileLock` and 12 through
  // the standing lock: 100 in all.
  const own = Array.from({ length: 25 }, (_, index) =>
    index % 2 === 0 ? withFileLock(file, increment) : standing.run(increment),
  );
  await Promise.all([...others, ...own]);
  standing.close();
  assert.equal(readFileSync(file, "utf8"), "100");
});

test("a wait leaves the event loop free and ends with the signal's reason", async (t) => {
  const file = scratchFile(t);
  const lock = await acquireFileLock(file);
  const stop = new AbortController();
  const waiting = withFileLock(file, () => assert.fail("two holders"), { signal: stop.signal });
  // This timer can fire only if the wait leaves the event loop free. The lock is released only
  // afterwards, so the abort alone ends the wait.
  setTimeout(() => stop.abort(new Error("shutting down")), 30);
  await assert.rejects(waiting, /shutting down/);
  lock.release();
  // The lock is free by now, yet a signal that has already fired still keeps the callback from
  // running.
  await assert.rejects(
    withFileLock(file, () => assert.fail("ran"), { signal: stop.signal }),
    /shutting down/,
  );
});

test("the lock ends with its operation, however that ends, and knows a file by all its names", async (t) => {
  const file = scratchFile(t);
  const link = join(file, "../link.yaml");
  symlinkSync(file, link);
  await assert.rejects(
    withFileLock(file, () => Promise.reject(new Error("broken")), { waitMs: 0 }),
    /broken/,
  );
  // With `waitMs: 0` this succeeds only if the failed operation above has let go. Inside, the
  // file's own name is busy although the lock was taken through the link.
  await withFileLock(link, () => assert.rejects(acquireFileLock(file, { waitMs: 0 }), { code: "LOCK_BUSY" }), {
    waitMs: 0,
  });
});

test("a side file that is something else is left alone", async (t) => {
  const file = scratchFile(t);
  writeFileSync(`${file}.lock`, "somebody's own file ".repeat(100));
  await assert.rejects(acquireFileLock(file), { code: "LOCK_FAILED", message: /document\.yaml\.lock.*not a database/ });
  assert.match(readFileSync(`${file}.lock`, "utf8"), /^somebody's own file/);
});
