/*
 * Covers how limits fire, chain and let go. The first test runs on real timers, the second needs
 * none to run out, and the third moves a mocked clock by hand.
 */
import assert from "node:assert/strict";
import { getEventListeners, once } from "node:events";
import { mock, test } from "node:test";
import { deadline, idleWatchdog, MAX_TIMER_DELAY_MS, timeoutOf } from "@quorvane-ai/kiv-util-timeout";

test("a deadline fires with its own code, also through another deadline", async () => {
  using outer = deadline(undefined, 1, "OUTER_TIMEOUT");
  using inner = deadline(outer.signal, 60_000, "INNER_TIMEOUT");
  await once(inner.signal, "abort");

  // The inner limit hands on the very same reason object, so the code still tells which limit ran
  // out.
  assert.equal(timeoutOf(inner.signal, "OUTER_TIMEOUT"), outer.signal.reason);
  assert.equal(timeoutOf(inner.signal, "INNER_TIMEOUT"), undefined);
  assert.equal(String(outer.signal.reason), "TimeoutReason: timed out after 1 ms");
});

test("a limit passes the caller's reason on and lets go of the caller's signal", () => {
  const caller = new AbortController();
  const finished = deadline(caller.signal, 60_000, "SEARCH_TIMEOUT");
  finished[Symbol.dispose]();
  using running = deadline(caller.signal, 60_000, "SEARCH_TIMEOUT");
  const reason = new Error("the person pressed stop");
  caller.abort(reason);

  assert.equal(running.signal.reason, reason);
  assert.equal(finished.signal.aborted, false);
  // Disposing removed one listener and firing removed the other, so a long-lived caller's signal
  // doesn't gather them.
  assert.equal(getEventListeners(caller.signal, "abort").length, 0);
  // An outer signal that has already fired ends the new limit while it is being made.
  using late = deadline(caller.signal, 60_000, "SEARCH_TIMEOUT");
  assert.equal(late.signal.reason, reason);
});

test("a watchdog sleeps through signs of life, and a limit beyond what timers hold doesn't fire at once", (t) => {
  // Has to come before the limits are made, since they start their timers at once.
  mock.timers.enable({ apis: ["setTimeout"] });
  t.after(() => mock.timers.reset());
  using watchdog = idleWatchdog(undefined, 100, "STREAM_IDLE");
  using endless = deadline(undefined, Infinity, "NEVER");
  // 495 ms pass in all, but no silence lasts longer than 99 ms.
  for (let pulse = 0; pulse < 5; pulse += 1) {
    mock.timers.tick(99);
    watchdog.pulse();
  }
  assert.equal(watchdog.signal.aborted, false);
  mock.timers.tick(100);
  assert.ok(timeoutOf(watchdog.signal, "STREAM_IDLE"));
  assert.equal(endless.signal.aborted, false);
  mock.timers.tick(MAX_TIMER_DELAY_MS);
  assert.equal(endless.signal.aborted, true);
});
