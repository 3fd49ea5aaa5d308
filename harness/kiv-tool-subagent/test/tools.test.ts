/*
 * Calls the tools in a tree from the testing helper and checks the texts, errors and model
 * requests that come of it. The first test loads no settings, so only the parent's route is open
 * to a child; the second loads a policy with two routes. Cases are spread over `task`, a valid
 * request, so that each states just what differs from it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ReasoningEffortId } from "@quorvane-ai/kiv-brand";
import { startTree } from "@quorvane-ai/kiv-subagent/testing";
import * as subagentTools from "../src/index.ts";
import * as settings from "../src/model-selection-settings.ts";

const task = { description: "work", prompt: "Task." };
const high = ReasoningEffortId("high");
const model = { reasoning: { efforts: [{ id: high, name: "High" }] } };

test("without a policy a child gets its parent's route, and a wrong request starts nothing", async (t) => {
  const { root, call } = await startTree(t, { model });
  await root.plugin(subagentTools);
  for (const [request, message] of [
    [{ reasoning_effort: "high" }, /requires both `provider` and `model`/],
    [{ model: "m" }, /must be supplied together/],
    [{ provider: "", model: "m" }, /`provider` must not be empty/],
    [{ provider: "b", model: "m" }, /"b\/m" is not allowed for this Session; without a recorded/],
    [{ provider: "a", model: "m", reasoning_effort: "wild" }, /wild/],
    [{ prompt: " " }, /`prompt` must not be empty/],
  ] as const) {
    await assert.rejects(call("subagent", { ...task, ...request }), message);
  }
  await call("subagent", { ...task, prompt: "Now hang.", name: "one", provider: "a", model: "m" });
  // Only `one` stands beside the lead, which shows that none of the six refused requests above
  // left a child behind.
  assert.equal(await call("list_agents", {}), 'You are lead.\nlead: waiting\none: working, "work"');
  assert.equal(await call("interrupt_agent", { agent: "one" }), "one was asked to stop.");
});

test("a policy says which routes are listed and allowed", async (t) => {
  const { root, call, createAgent, adapter } = await startTree(t, { model });
  await root.plugin(subagentTools);
  const route = { provider: "b", model: "x" };
  // The async wrapper turns an error thrown at once into a rejection. Without it, `assert.rejects`
  // would pass such an error on without comparing the message.
  await assert.rejects(async () => root.plugin(settings, { routes: [route, route] }), /repeats route "b\/x"/);
  // The policy allows `gone`, but no such provider is registered. The list therefore leaves it
  // out, and a query for it fails with a message of its own.
  await root.plugin(settings, { routes: [route, { provider: "gone", model: "y" }] });
  const lead = await createAgent({ provider: "a", model: "m", reasoningEffort: high });
  const list = (query: Record<string, string>) => call("list_subagent_models", query, lead);
  assert.equal(await list({}), "Authorized providers: b");
  assert.equal(await list({ provider: "b" }), "Authorized models of b: x");
  assert.equal(await list(route), "b/x: x\nReasoning efforts: high");
  await assert.rejects(list({ provider: "gone" }), /"gone" is not registered; available providers: b$/);
  // Even the lead's own route is refused when a request names it and the policy doesn't. A request
  // that names no route, as below, still inherits it.
  await assert.rejects(call("subagent", { ...task, provider: "a", model: "m" }, lead), /for this Session$/);

  await call("subagent", { ...task, ...route }, lead);
  await call("subagent", task, lead);
  // Children work in the background, so their requests are complete only after this wait.
  await root.subagents.waitForTreeWork(lead);
  const routes = adapter.requests
    .filter(({ messages }) => JSON.stringify(messages).includes("Task."))
    .map(({ provider, reasoningEffort }) => `${provider} ${reasoningEffort}`);
  // The child without a route took over the lead's provider and its effort. The one with an
  // explicit route got no effort, not the lead's `high`. Sorting makes the check independent of
  // which child asked first.
  assert.deepEqual(routes.toSorted(), ["a high", "b undefined"]);
});
