/*
 * Tests waitFor and sleep against their signal: how a wait settles, what it leaves on the signal,
 * and what becomes of work that outlives it.
 */
import assert from "node:assert/strict";
import { getEventListeners } from "node:events";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { sleep, waitFor } from "@quorvane-ai/kiv-util-values";

test("a wait ends with the work or with the signal's reason, and leaves no listener", async () => {
  const { signal } = new AbortController();
  assert.equal(await waitFor(Promise.resolve("done"), signal), "done");
  await assert.rejects(waitFor(Promise.reject(new Error("broken")), signal), /broken/);
  await sleep(1, signal);
  // The three waits above shared this signal, so a listener left by a success, a failure or a
  // sleep would show here.
  assert.equal(getEventListeners(signal, "abort").length, 0);

  const reason = new Error("no longer needed");
  for (const begin of [(s: AbortSignal) => waitFor(new Promise(() => {}), s), (s: AbortSignal) => sleep(1e8, s)]) {
    const controller = new AbortController();
    const wait = begin(controller.signal);
    controller.abort(reason);
    await assert.rejects(wait, reason);
    assert.equal(getEventListeners(controller.signal, "abort").length, 0);
    // The signal is aborted by now, so this wait must reject from the start; no further abort
    // event will come.
    await assert.rejects(begin(controller.signal), reason);
  }
});

test("work that fails after its wait was given up is nobody's unhandled rejection", async () => {
  const work = Promise.withResolvers<never>();
  await assert.rejects(waitFor(work.promise, AbortSignal.abort(new Error("given up"))), /given up/);
  work.reject(new Error("too late"));
  // Gives Node a turn of the event loop to report an unhandled rejection while the test still
  // runs.
  await setImmediate();
});
