/*
 * Runs the plugin in a test harness where a script plays the model: each entry is a tool call or a
 * closing text. `turn` sends one message, waits until the agent is idle and collects the reminders
 * visible in its session. The thresholds are the defaults, so the third identical call is the
 * first to be pointed out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type Agent, visibleMessagesOf } from "@quorvane-ai/kiv-agent";
import { say, startHarness, textOf } from "@quorvane-ai/kiv-agent-loop/testing";
import { validateThresholds } from "../src/config.ts";
import * as reminder from "../src/index.ts";

const call = (input: string) => ({ toolCalls: [{ name: "look", arguments: input }] });
const same = call('{"b":[{"y":1,"x":2}],"a":0}');
/**
 * Equal to `same` but for the order of keys, also in the record inside the list.
 */
const reordered = call('{"a":0,"b":[{"x":2,"y":1}]}');
const other = call('{"a":1}');
const done = { text: "Done" };

async function turn(agent: Agent, kind?: string): Promise<string[]> {
  agent.followup(say("Go", kind));
  await agent.whenIdle();
  return visibleMessagesOf(agent.session, "repeat-tool-reminder").map(({ content }) => textOf(content));
}

test("the same call is pointed out at each threshold, and still runs", async (t) => {
  let runs = 0;
  // Six calls form one streak, whatever their key order: reminders come at 3 and 5, and 8 is never
  // reached.
  const { createAgent } = await startHarness(t, {
    script: [same, reordered, same, same, reordered, same, done],
    tools: { look: () => (runs += 1) },
    prepare: (root) => root.plugin(reminder),
  });
  const reminders = await turn(await createAgent());
  assert.deepEqual(
    reminders.map((text) => text.split("\n").slice(1, 4)),
    [3, 5].map((count) => [
      "- tool: look",
      `- consecutive_calls: ${count}`,
      '- arguments: {"a":0,"b":[{"x":2,"y":1}]}',
    ]),
  );
  assert.equal(runs, 6);
});

test("the count is each agent's own, and starts over at another call or a person's message", async (t) => {
  // The first turn counts 1, 2, 1, 1, 2, and the second starts over with 1, 2. The other agent
  // then makes its own first call. The last turn's "goal" message doesn't reset the first agent's
  // streak, so its call is the third.
  const { createAgent } = await startHarness(t, {
    script: [same, same, other, same, same, done, same, same, done, same, done, same, done],
    tools: { look: () => "nothing" },
    prepare: (root) => root.plugin(reminder),
  });
  const agent = await createAgent();
  assert.deepEqual(await turn(agent), []);
  assert.deepEqual(await turn(agent), []);
  assert.deepEqual(await turn(await createAgent(), "goal"), []);
  assert.equal((await turn(agent, "goal")).length, 1);
});

test("thresholds are distinct whole numbers from 2 on", () => {
  assert.deepEqual(validateThresholds([10, 3]), [3, 10]);
  assert.throws(() => validateThresholds([]), /must not be empty/);
  assert.throws(() => validateThresholds([1]), /invalid threshold 1 /);
  assert.throws(() => validateThresholds([2.5]), /invalid threshold 2.5 /);
  assert.throws(() => validateThresholds([3, 3]), /must not contain duplicates/);
});
