/*
 * Runs the test model server and checks which message requests it takes and which it refuses. One
 * server serves the whole test, and `ask` posts each body to it and hands back the status with the
 * parsed answer. A table pairs bodies with the fault expected in the answer. The message builders
 * at the top keep those bodies short, and the tool call and its result share the id "a", so the
 * two match unless a case separates them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { type ModelServer, startModelServer } from "../src/test-server/index.ts";

const text = (words: string): JsonObject => ({ type: "text", text: words });
const use: JsonObject = { type: "tool_use", id: "a", name: "t", input: {} };
const result: JsonObject = { type: "tool_result", tool_use_id: "a", content: "done" };
const user = (...content: JsonObject[]): JsonObject => ({ role: "user", content });
const assistant = (...content: JsonObject[]): JsonObject => ({ role: "assistant", content });

/**
 * The body is spread last, so a case can replace the default `max_tokens` of 5000, as the one with
 * 0 does. The key goes out in both headers, so a wrong one is wrong in both.
 */
async function ask(server: ModelServer, body: JsonObject, key = server.apiKey): Promise<[number, JsonObject]> {
  const response = await fetch(`${server.baseURL}/messages`, {
    method: "POST",
    headers: {
      "content-type": "application/json",
      "anthropic-version": "2023-06-01",
      "x-api-key": key,
      authorization: `Bearer ${key}`,
    },
    body: JSON.stringify({ model: "m", max_tokens: 5000, ...body }),
  });
  return [response.status, (await response.json()) as JsonObject];
}

test("the model server refuses what the real one refuses", async () => {
  // `await using` disposes of the server when the test ends, also when an assertion fails.
  await using server = await startModelServer({ otherwise: { text: "ok" } });
  const hi = [user(text("Hi"))];
  assert.equal((await ask(server, { messages: hi }, "wrong"))[0], 401);
  // An undefined fault marks a body that must be accepted. Both thinking budgets lie below the
  // default `max_tokens` of 5000; 1000 is refused for itself, while 2000 gets through to the
  // complaint about the temperature.
  const cases: [body: JsonObject, fault: RegExp | undefined][] = [
    [{ messages: hi }, undefined],
    [{ messages: [...hi, assistant(use), user(result, text("Go on"))] }, undefined],
    [{ messages: [] }, /at least one message/],
    [{ messages: [...hi, ...hi] }, /roles must alternate/],
    [{ messages: [assistant(text("Hi"))] }, /roles must alternate/],
    [{ messages: [user(text(" "))] }, /non-whitespace/],
    [{ messages: [...hi, assistant(use), ...hi] }, /without tool_result in the next message: a/],
    [{ messages: [...hi, assistant(use)] }, /without tool_result at the end: a/],
    [{ messages: [user(result)] }, /without a tool_use before it: a/],
    [{ messages: [...hi, assistant(use), user(text("Go on"), result)] }, /tool_result blocks come first/],
    [{ messages: [...hi, assistant({ ...use, input: "x" }), user(result)] }, /input: must be an object/],
    [{ messages: [user({ type: "image", source: { type: "file", file_id: "f" } })] }, /File not found: f/],
    [{ messages: hi, max_tokens: 0 }, /max_tokens/],
    [{ messages: hi, thinking: { type: "enabled", budget_tokens: 1000 } }, /budget_tokens/],
    [{ messages: hi, thinking: { type: "enabled", budget_tokens: 2000 }, temperature: 0 }, /temperature/],
  ];
  for (const [body, fault] of cases) {
    const [status, answer] = await ask(server, body);
    assert.equal(status, fault === undefined ? 200 : 400, JSON.stringify(body));
    // An accepted body must bring back the configured "ok" as its whole content, so a 200 with
    // something else in it fails too.
    assert.match(JSON.stringify(answer), fault ?? /"content":\[\{"type":"text","text":"ok"\}\]/);
  }
});
