/*
 * Checks how configured agents get their session identity and their model. The identity tests work
 * on plain option objects; the model test uses a stub agent that captures what gets selected.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Agent } from "@quorvane-ai/kiv-agent";
import { ReasoningEffortId } from "@quorvane-ai/kiv-brand";
import { assertDistinctIdentities, exactIdentityOf, withLauncherIdentity } from "../src/config.ts";
import { applyConfiguredRoute } from "../src/configured-agents.ts";

test("no two configured agents share a session, and none has two", () => {
  // Agents "b" and "c" name no session at all, and that does not count as sharing one.
  const accepted = [{ id: "a", sessionId: "s", resumeSessionId: "" }, { id: "b" }, { id: "c" }];
  assertDistinctIdentities(accepted);
  assert.throws(() => assertDistinctIdentities([{ id: "a", sessionId: "s", resumeSessionId: "r" }]), {
    message: 'agent "a": sessionId and resumeSessionId are mutually exclusive',
  });
  // A session to resume and a session given by sessionId are compared with each other, so "s"
  // clashes across the two fields.
  assert.throws(
    () =>
      assertDistinctIdentities([
        { id: "a", sessionId: "s" },
        { id: "b", resumeSessionId: "s" },
      ]),
    {
      message: 'agents "a" and "b" use duplicate exact session identity "s"',
    },
  );
});

test("a launcher's choice of a session takes the place of the configured one", () => {
  const configured = { id: "a", sessionId: "s", model: "m" };
  // With resume set, "t" lands in resumeSessionId and the configured sessionId "s" disappears;
  // keeping both would break the rule that they exclude each other.
  const chosen = withLauncherIdentity(configured, new Map([["a", { id: "t", resume: true }]]));
  assert.deepEqual(chosen, { id: "a", model: "m", resumeSessionId: "t" });
  assert.deepEqual(exactIdentityOf(chosen), { id: "t", mustExist: true });
  // Strict equality on objects compares references: without an entry for the agent, the very same
  // object comes back.
  assert.equal(withLauncherIdentity(configured, new Map()), configured);
});

test("a configured model replaces that of a session, which keeps its effort for the same model", () => {
  const [high, low] = [ReasoningEffortId("high"), ReasoningEffortId("low")];
  const current = { provider: "a", model: "m", reasoningEffort: high };
  const selectionFor = (options: object): unknown => {
    let selected: unknown;
    // The stub only stores what select receives, so an undefined result means that select was not
    // called with a selection.
    const model = { current: () => current, select: (selection: unknown) => (selected = selection) };
    applyConfiguredRoute({ model } as unknown as Agent, options);
    return selected;
  };
  assert.deepEqual(selectionFor({ provider: "a", model: "m" }), current);
  assert.deepEqual(selectionFor({ provider: "a", model: "m", reasoningEffort: low }), {
    ...current,
    reasoningEffort: low,
  });
  // Effort "high" belonged to model "m", so it is dropped on the move to "n".
  assert.deepEqual(selectionFor({ provider: "a", model: "n" }), { provider: "a", model: "n" });
  assert.equal(selectionFor({ provider: "a", model: "" }), undefined);
});
