/*
 * Runs one long conversation against a local model server, through the real model and retry
 * plugins. The server hands out seven prepared answers, one for each request, and measures at each
 * request whether the session is fully on disk. The test then compares the recorded events with
 * what each kind of answer should leave behind.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createLaunchEnvironmentSnapshot } from "@quorvane-ai/kiv-launch-environment";
import { type ServerAnswer, startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import * as modelApi from "@quorvane-ai/kiv-llm-quorvane-api-key";
import * as llmRetry from "@quorvane-ai/kiv-llm-retry";
import { say, startHarness, story } from "./harness.ts";

test("the model API takes every request of a conversation with broken answers, odd calls and a cancellation", async (t) => {
  // The first prompt uses up five answers: an error, two rounds of calls, a text that breaks off
  // and a call cut short by the token limit. The second prompt gets the stalled text, and the
  // third gets "Done".
  const answers: ServerAnswer[] = [
    { status: 529, type: "overloaded_error", message: "busy" },
    { reasoning: "Hm", toolCalls: [{ name: "read" }, { name: "read", arguments: '{"pa' }, { name: "unknown" }] },
    { toolCalls: ["read", "functions.read"].map((name) => ({ name, id: "toolu_1" })) },
    { text: "Let me", end: "cut" },
    { toolCalls: [{ name: "read", arguments: '{"pa' }], stopReason: "max_tokens" },
    { text: "As I said", end: "stall" },
    { text: "Done" },
  ];
  const unstored: number[] = [];
  await using server = await startModelServer({
    answers: answers.map((answer) => async () => {
      // session.seq is the number of events so far, so the difference counts those not stored yet.
      // agent and storedEvents are declared further down, which works because no request comes
      // before the first prompt.
      unstored.push(agent.session.seq - (await storedEvents(agent.id)).length);
      return answer;
    }),
  });
  const { root, createAgent, storedEvents } = await startHarness(t, {
    tools: { read: () => "contents" },
    prepare: async (ctx) => {
      ctx.provide(
        "launchEnvironment",
        createLaunchEnvironmentSnapshot([{ source: "process", values: server.environment }]),
      );
      await ctx.plugin(llmRetry);
      // Delays of one millisecond keep the two retries from slowing the test down.
      await ctx.plugin(modelApi, { retryPolicy: { initialDelayMs: 1, maxDelayMs: 1 } });
    },
  });
  const agent = await createAgent({ provider: "quorvane-official", model: "quorvane-1" });
  agent.followup(say("Read it"));
  await agent.whenIdle();
  // Cancels the second turn at its first piece of text. The listener has to go before the third
  // prompt, or "Done" would be cancelled too.
  const stop = root.on("agent/assistant-stream", ({ frame }) => {
    if (frame.type === "chunk" && frame.chunk.type === "text-delta") agent.cancel({ kind: "user" });
  });
  agent.followup(say("And?"));
  await agent.whenIdle();
  await stop();
  agent.followup(say("Go on"));
  await agent.whenIdle();

  // An answer that fails or breaks off leaves an attempt and is asked for again. Each recorded
  // call has a result, even the one that never ran, which gets TOOL_NOT_STARTED.
  assert.deepEqual(
    story(agent.session).filter((line) => /^(assistant|tool.result|llm|turn.end)/.test(line)),
    [
      "assistant/attempt",
      "llm/retry",
      "assistant/message Hm tool-call tool-call tool-call",
      "tool/result contents",
      "tool/result INVALID_ARGS",
      "tool/result UNKNOWN_TOOL",
      "assistant/message tool-call tool-call",
      "tool/result contents",
      "tool/result UNKNOWN_TOOL",
      "assistant/attempt",
      "llm/retry",
      "assistant/message tool-call",
      "tool/result TOOL_NOT_STARTED",
      "turn/end max-tokens",
      "assistant/message As I said",
      "turn/end aborted",
      "assistant/message Done",
      "turn/end completed",
    ],
  );
  assert.deepEqual(unstored, [0, 0, 0, 0, 0, 0, 0], "each request finds all events before it on disk");
});
