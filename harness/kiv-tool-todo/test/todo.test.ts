import assert from "node:assert/strict";
import { test } from "node:test";
import { say, startHarness } from "@quorvane-ai/kiv-agent-loop/testing";
import * as todoTool from "../src/index.ts";

test("only a sound list reaches the log, trimmed; with parallel work several items may be in progress", async (t) => {
  const begun = (...contents: string[]) => contents.map((content) => ({ content, status: "in_progress" }));
  const lists = [begun(" a ", "b"), begun(" a ", "a"), begun("  "), []];
  const toolCalls = lists.map((todos) => ({ name: "todo_write", arguments: { todos } }));
  const { root, createAgent } = await startHarness(t, { script: [{ toolCalls }, { text: "Done." }] });
  await root.plugin(todoTool, { allowParallelInProgress: true });
  const agent = await createAgent();
  agent.followup(say("Plan."));
  await agent.whenIdle();
  // Takes stored lists and error messages in the order of the log, and drops the results of calls
  // that succeeded. Each call thus leaves one entry, and the empty list shows up as a stored `[]`,
  // not as an error.
  const outcomes = agent.session.snapshotEvents().flatMap<unknown>(({ type, data }) => {
    if (type === "todo/write") return [data.todos];
    return type === "tool/result" && data.error ? [data.error.message] : [];
  });
  assert.deepEqual(outcomes, [
    begun("a", "b"),
    'invalid todos: duplicate content "a"',
    "invalid todo: `content` must be a non-empty string",
    [],
  ]);
});
