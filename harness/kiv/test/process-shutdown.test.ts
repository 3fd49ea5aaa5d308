/*
 * Drives the shutdown control and the ready service in memory, without ending a real process. Each
 * trial replaces the teardown with a promise that the test settles or rejects by hand, and both
 * ways of ending with a recorder, so the order of events is entirely the test's choice.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createAppReady } from "../src/app-ready.ts";
import { createProcessShutdown, type ProcessShutdown } from "../src/process-shutdown.ts";

interface Trial {
  readonly control: ProcessShutdown;
  readonly ends: string[];
  readonly dispose: { count: number; settle: () => void; fail: (error: Error) => void };
}

/**
 * The default of a minute is far longer than a test runs, so a forced ending there comes from the
 * test's own steps and not from the timeout.
 */
function trial(timeoutMs = 60_000): Trial {
  const ends: string[] = [];
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const dispose = { count: 0, settle: resolve, fail: reject };
  const control = createProcessShutdown(
    () => {
      dispose.count += 1;
      return promise;
    },
    (code) => ends.push(`forced ${code}`),
    (code) => ends.push(`completed ${code}`),
    timeoutMs,
  );
  return { control, ends, dispose };
}

test("a process ends once, with the status of whoever asked first", async () => {
  const { control, ends, dispose } = trial();
  const first = control.shutdown(0);
  assert.equal(dispose.count, 0, "the caller is done before it is stopped itself");
  const second = control.shutdown(7);
  dispose.settle();
  await Promise.all([first, second]);
  assert.equal(dispose.count, 1);
  assert.deepEqual(ends, ["completed 0"]);
});

test("a second interrupt, a failed teardown and one that hangs end the process at once", async () => {
  const impatient = trial();
  impatient.control.interrupt(130);
  impatient.control.interrupt(130);
  assert.deepEqual(impatient.ends, ["forced 130"]);
  impatient.dispose.settle();

  const overtaken = trial();
  const pending = overtaken.control.shutdown(0);
  // An interrupt during a running shutdown doesn't wait for the teardown, and its own status 1
  // replaces the 0 asked for earlier. The teardown settling afterwards must add no second ending.
  overtaken.control.interrupt(1);
  overtaken.dispose.settle();
  await pending;
  assert.deepEqual(overtaken.ends, ["forced 1"]);

  const broken = trial();
  const failing = broken.control.shutdown(3);
  broken.dispose.fail(new Error("no"));
  await failing;
  assert.deepEqual(broken.ends, ["forced 3"]);

  const hanging = trial(1);
  void hanging.control.shutdown(4);
  // This teardown never settles, so the test watches for the recorded ending that the 1 ms timeout
  // brings.
  while (hanging.ends.length === 0) await new Promise((resolve) => setTimeout(resolve, 1));
  assert.deepEqual(hanging.ends, ["forced 4"]);
});

test("everybody who waits for the start is called once, also who comes late", () => {
  const { service, commit } = createAppReady();
  const calls: string[] = [];
  const takeBack = service.onReady(() => calls.push("taken back"));
  service.onReady(() => calls.push("first"));
  service.onReady(() => calls.push("second"));
  takeBack();
  commit();
  commit();
  service.onReady(() => calls.push("late"));
  assert.deepEqual(calls, ["first", "second", "late"]);
});
