/*
 * Checks the time notices in two ways: through a harness with a scripted model, and by calling the
 * formatting and zone functions directly. The harness tests replace the clock or the step's
 * decision and then look at the messages the agent's session holds or the requests the model
 * received.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { visibleMessagesOf } from "@quorvane-ai/kiv-agent";
import { say, startHarness, textOf } from "@quorvane-ai/kiv-agent-loop/testing";
import { createUserMessage, type UserMessage } from "@quorvane-ai/kiv-llm";
import { browserTimeZone } from "../src/browser-time-zone.ts";
import * as timeContext from "../src/index.ts";
import { formatDuration, formatTimestamp } from "../src/time-text.ts";

function from(clientTimeZone: string): UserMessage {
  return createUserMessage({ content: [{ type: "text", text: "Hi" }], source: { kind: "user", clientTimeZone } });
}

test("the time comes with each turn, and within one after a minute, with the zones of that turn", async (t) => {
  // Time moves only where the test adds to `now`: 40 seconds for each `wait` call and an hour
  // after each turn. Step 2 comes 40 seconds after the first notice, under the minute, and gets
  // none. Step 3 comes after 80 seconds and is told `1m 20s`.
  let now = Date.parse("2025-03-04T09:05:09Z");
  t.mock.method(Date, "now", () => now);
  const wait = { toolCalls: [{ name: "wait" }] };
  const { createAgent } = await startHarness(t, {
    script: [wait, wait, { text: "Done" }, { text: "Done" }],
    tools: {
      wait: ({ agent, callId }) => {
        now += 40_000;
        // Steered in during the first call, this message belongs to turn 1 as well, so by step 3
        // that turn has two zones.
        if (callId === "call-1") agent?.steer(from("Europe/Berlin"));
      },
    },
    prepare: (root) => root.plugin(timeContext),
  });
  const agent = await createAgent();
  for (const prompt of [from("Asia/Shanghai"), say("Again")]) {
    agent.followup(prompt);
    await agent.whenIdle();
    now += 3_600_000;
  }
  const [first, ...later] = visibleMessagesOf(agent.session, "time-context").map(({ content }) => textOf(content));
  assert.deepEqual(first?.split("\n"), [
    "Time sampled while preparing turn 1, step 1: 2025-03-04T17:05:09+08:00[Asia/Shanghai]",
    "Browser time zone for this request: Asia/Shanghai. Interpret otherwise-unqualified dates and times in this zone.",
    "Elapsed since the preceding model-visible message: unavailable.",
  ]);
  assert.equal(later.length, 2);
  assert.match(
    later[0] ?? "",
    /turn 1, step 3: .*mixed \["Asia\/Shanghai","Europe\/Berlin"\].*step context: 1m 20s\.$/s,
  );
  // Only the messages of the turn itself count: "Again" carries no zone, and those of turn 1
  // aren't carried over.
  assert.match(later[1] ?? "", /turn 2, step 1: .*request: unavailable\. .*model-visible message: 1h 0s\.$/s);
});

test("the time alone is no reason to ask the model", async (t) => {
  const { root, adapter, createAgent } = await startHarness(t, { prepare: (ctx) => ctx.plugin(timeContext) });
  // The decision enters no messages. A time notice added to it would be the only thing to send,
  // and the model must not be asked for that.
  root.on("agent/pre-step", async () => ({ kind: "enter" as const, messages: [] }));
  const agent = await createAgent();
  agent.followup(say("Hi"));
  await agent.whenIdle();
  assert.equal(adapter.requests.length, 0);
});

test("midnight, UTC, and a clock that was set back are written properly", () => {
  assert.equal(formatTimestamp(0, "UTC"), "1970-01-01T00:00:00+00:00[UTC]");
  // Negative spans count as zero and parts of a second are dropped. Units that are zero are left
  // out except the seconds: 90,061,000 ms is one day, one hour, one minute and one second.
  assert.deepEqual([-5, 999, 180_000, 90_061_000].map(formatDuration), ["0s", "0s", "3m 0s", "1d 1h 1m 1s"]);
});

test("a browser's zone has to be canonical", () => {
  for (const [zone, message] of [
    ["utc", /must be canonical UTC or IANA Area\/Location: "utc"/],
    [" UTC", /must be canonical UTC or IANA/],
    ["europe/berlin", /must be canonical: "europe\/berlin"/],
    ["Mars/Olympus", /is unsupported/],
  ] as const) {
    assert.throws(() => browserTimeZone(zone), { name: "TypeError", message });
  }
});
