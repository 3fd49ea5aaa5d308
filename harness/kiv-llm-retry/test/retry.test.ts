/*
 * Drives the retry plugin by raising `agent/request-error` by hand on a session whose log is
 * written by hand, so no model is called. `startStep` sets up the runtime, the plugin and an open
 * step; `decide` then plays the agent that asks what to do about a failure. The plugin counts
 * earlier retries from the session's log, so successive calls on one session build on each other.
 * The last test checks the computation of the delay alone.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { Agent, RequestErrorDecision } from "@quorvane-ai/kiv-agent";
import { SessionId } from "@quorvane-ai/kiv-brand";
import {
  LlmError,
  type LlmFailure,
  LlmRuntime,
  resolveRetryPolicy,
  type RetryPolicyConfig,
  ScriptedAdapter,
} from "@quorvane-ai/kiv-llm";
import { Session } from "@quorvane-ai/kiv-session";
import { Context } from "@quorvane-ai/trellon";
import * as llmRetry from "../src/index.ts";

const overloaded = new LlmError("overloaded", "SERVER").failure;
/**
 * Keeps the real waits at a millisecond or less, as chance only shortens them.
 */
const fast = { initialDelayMs: 1, maxDelayMs: 1 };

/** A harness whose session is in step 1 of turn 1, with a request to the route "a" under way. */
async function startStep(t: TestContext, config: RetryPolicyConfig): Promise<{ root: Context; session: Session }> {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  await root.plugin(LlmRuntime);
  await root.plugin(llmRetry);
  // The script is empty because the adapter is here for its retry policy, not for answers.
  const adapter = new ScriptedAdapter([]);
  adapter.providerRetryPolicy = () => resolveRetryPolicy(config, "test");
  root.llm.registerAdapter(["a"], adapter);

  const id = SessionId("s1");
  const session = Session.create(id, [], { version: 4, id, createdAt: 0, isSeeded: false });
  session.append("turn/start", { turn: 1 });
  // The plugin reads the log backwards to this event. Without an open step it allows no retry.
  session.append("step/start", { turn: 1, step: 1 });
  session.append("request/header", { header: { config: { provider: "a", model: "m" } } });
  return { root, session };
}

function decide(
  root: Context,
  session: Session,
  failure: LlmFailure,
  signal = new AbortController().signal,
): Promise<RequestErrorDecision> {
  // The cast passes off a bare session as an agent, which is enough as long as the plugin reads
  // nothing else from it.
  const agent = { session } as Agent;
  // The last function is the end of the chain: "fail" is the decision unless a listener changes
  // it.
  return root.waterfall("agent/request-error", { agent, failure, signal }, async () => ({ kind: "fail" }));
}

function retriesOf(session: Session): object[] {
  return session.snapshotEvents().flatMap((event) => (event.type === "llm/retry" ? [event.data] : []));
}

test("a step's request is retried as often as its policy allows, in one chain", async (t) => {
  const { root, session } = await startStep(t, { ...fast, maxRetries: 2 });
  const kinds: string[] = [];
  // With `maxRetries` 2 the first two failures are recorded as retries 1 and 2; the third would be
  // number 3, which is over the limit, so "fail" stands.
  for (let attempt = 0; attempt < 3; attempt += 1) kinds.push((await decide(root, session, overloaded)).kind);
  assert.deepEqual(kinds, ["retry", "retry", "fail"]);

  // The backward search now meets the end of the step before its start, so there is nothing to
  // retry. The new step below starts counting at 1 again.
  session.append("step/end", { turn: 1, step: 1 });
  assert.equal((await decide(root, session, overloaded)).kind, "fail");
  session.append("step/start", { turn: 1, step: 2 });
  assert.equal((await decide(root, session, overloaded)).kind, "retry");

  const retries = retriesOf(session) as { step: number; retry: number; retryId: string }[];
  assert.deepEqual(
    retries.map(({ step, retry }) => [step, retry]),
    [
      [1, 1],
      [1, 2],
      [2, 1],
    ],
  );
  // Retries of one step share an id, and the next step gets a new one.
  assert.equal(retries[0]?.retryId, retries[1]?.retryId);
  assert.notEqual(retries[0]?.retryId, retries[2]?.retryId);
});

test("a failure that another attempt can't change is not retried, unless the policy says always", async (t) => {
  const refused = new LlmError("wrong key", "AUTH").failure;
  // The policy is bounded and "AUTH" is not among its default codes, so the failure is turned down
  // before anything is logged. The mode "always" skips both the codes and the limit.
  const bounded = await startStep(t, fast);
  assert.equal((await decide(bounded.root, bounded.session, refused)).kind, "fail");
  assert.deepEqual(retriesOf(bounded.session), []);
  const always = await startStep(t, { mode: "always", ...fast });
  assert.equal((await decide(always.root, always.session, refused)).kind, "retry");
});

test("whoever mends the failure decides first", async (t) => {
  const { root, session } = await startStep(t, { mode: "always", ...fast });
  // Registered after the plugin, yet it decides first, because the plugin awaits the rest of the
  // chain before it looks at the policy. It finds "retry" there and logs nothing of its own.
  root.on("agent/request-error", async () => ({ kind: "retry" as const }));
  assert.equal((await decide(root, session, overloaded)).kind, "retry");
  assert.deepEqual(retriesOf(session), []);
});

test("cancelling ends the wait at once", async (t) => {
  const { root, session } = await startStep(t, { initialDelayMs: 60_000, maxDelayMs: 60_000 });
  const controller = new AbortController();
  const decision = decide(root, session, overloaded, controller.signal);
  // Aborting a moment later lets the plugin log its retry and start the wait of up to a minute,
  // which the abort then cuts short.
  setImmediate(() => controller.abort());
  assert.equal((await decision).kind, "fail");
  assert.equal((await decide(root, session, overloaded, controller.signal)).kind, "fail");
  // The first call logged its retry before waiting. The second found the signal already aborted
  // and returned before logging.
  assert.equal(retriesOf(session).length, 1);
});

test("the wait doubles up to its limit, and is never shorter than the provider asks", () => {
  const backoff = { initialDelayMs: 1000, maxDelayMs: 5000, jitterRatio: 0.5 };
  const asked = { ...overloaded, providerRetryAfterMs: 9000 };
  // The third retry waits 1000 * 2 ** 2 = 4000; the fourth would wait 8000 and is held to 5000.
  // For retry 5000 the power overflows to Infinity, which the limit also brings down to 5000, and
  // full chance with a ratio of 0.5 then halves it to 2500. The provider's 9000 may exceed the
  // backoff's limit, but not the longest delay a timer can take, 2 ** 31 - 1.
  const cases: [retry: number, failure: LlmFailure, chance: number, delayMs: number][] = [
    [1, overloaded, 0, 1000],
    [3, overloaded, 0, 4000],
    [4, overloaded, 0, 5000],
    [5000, overloaded, 1, 2500],
    [1, asked, 0, 9000],
    [1, { ...asked, providerRetryAfterMs: 1e12 }, 0, 2 ** 31 - 1],
  ];
  for (const [retry, failure, chance, delayMs] of cases) {
    assert.equal(llmRetry.retryDelayMs(backoff, retry, failure, chance), delayMs);
  }
});
