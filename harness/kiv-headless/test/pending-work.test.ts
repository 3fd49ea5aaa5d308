/*
 * Runs tasks inside the test process on a harness with scripted answers, and checks when a run may
 * end. Plugins announce unfinished work in an event by passing a promise to waitUntil; the run
 * waits for it and takes up the turns it brings, unless a turn fails.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { startHarness } from "@quorvane-ai/kiv-agent-loop/testing";
import { createUserMessage } from "@quorvane-ai/kiv-llm";
import { SessionId } from "@quorvane-ai/kiv-session";
import { Config } from "../src/index.ts";
import { runTask } from "../src/run.ts";

/**
 * Shared by the tests: what is written to stderr is dropped, and the signal is never aborted, so a
 * run can end only by itself.
 */
const site = {
  config: Config({ provider: "a", model: "m" }),
  stderr: { write: () => true },
  signal: new AbortController().signal,
};

test("a run waits for what plugins have pending, and ends with the answer given after it", async (t) => {
  const { root } = await startHarness(t, { script: [{ text: "First." }, { text: "Second." }, { text: "Third." }] });
  let rounds = 2;
  root.on("agent/pending-work", ({ agent, waitUntil }) => {
    // The counter goes 2, 1, 0: after "First." and "Second." a follow-up is sent, and after
    // "Third." nothing is pending, so that answer is the run's.
    if (rounds-- === 0) return;
    const message = createUserMessage({ content: [{ type: "text", text: "Go on." }], source: { kind: "test" } });
    waitUntil(setImmediate().then(() => agent.followup(message)));
  });
  assert.equal((await runTask({ ...site, ctx: root }, { prompt: "Hi" }, SessionId("s"))).text, "Third.");
});

test("a turn that failed ends the run, whatever is pending", async (t) => {
  const { root } = await startHarness(t, { script: [] });
  // With an empty script the first turn fails. This promise never settles, so a run that waited
  // for it would hang.
  root.on("agent/pending-work", ({ waitUntil }) => waitUntil(new Promise(() => {})));
  assert.equal((await runTask({ ...site, ctx: root }, { prompt: "Hi" }, SessionId("s"))).reason?.kind, "error");
});

test("a turn that fails while the run waits for other work ends it too", { timeout: 60_000 }, async (t) => {
  const { root } = await startHarness(t, { script: [{ text: "First." }] });
  root.on("agent/pending-work", ({ agent, waitUntil }) => {
    const message = createUserMessage({ content: [{ type: "text", text: "Go on." }], source: { kind: "test" } });
    // The follow-up starts a second turn for which the script has no answer, while the promise
    // around it never resolves. Only the failed turn can end the run; the time limit turns a hang
    // into a failure.
    waitUntil(setImmediate().then(() => new Promise(() => agent.followup(message))));
  });
  assert.equal((await runTask({ ...site, ctx: root }, { prompt: "Hi" }, SessionId("s"))).reason?.kind, "error");
});
