/*
 * Checks the part of a prompt that stays the same between requests, and the facts drawn from a
 * step's tool results. The first test sends requests through a gateway and reads hashes and
 * events; the others call the functions directly on small message lists.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type ChatMessage, prefixShare, staticPrefixLength } from "../src/index.ts";
import { requestFacts, toolsetOf } from "../src/prompt/step-facts.ts";
import { meta, modelServer, source, world } from "./fixture.ts";

const system: ChatMessage = { role: "system", content: "rules ".repeat(100) };
const user = (content: string): ChatMessage => ({ role: "user", content });
const [a, b] = [
  { name: "a", description: "first" },
  { name: "b", description: "second" },
] as const;

test("a run reports each toolset once, and its prefix hash follows system text and tools alone", async (t) => {
  const server = await modelServer(t);
  server.otherwise = { text: "ok" };
  const { gateway, payloads } = world([source(server)]);
  const hashes = [];
  // The second toolset is the first in another order, the third adds a schema. The user text
  // differs each time, yet only the schema changes the hash and makes a second event.
  for (const tools of [
    [a, b],
    [b, a],
    [{ ...a, input_schema: { type: "object" } }, b],
  ]) {
    hashes.push(
      (await gateway.complete({ messages: [system, user(`${hashes.length}`)], tools, meta })).static_prefix_hash,
    );
  }
  assert.equal(payloads("model.toolset").length, 2);
  assert.deepEqual([hashes[0] === hashes[1], hashes[1] === hashes[2]], [true, false]);
});

test("the static prefix ends at the first breakpoint, else behind the leading system messages", () => {
  const messages = [system, user("hi"), system];
  // "First" means first in the list, not lowest: [3, 0] gives 3. Without breakpoints the count is
  // 1, because the later system message isn't a leading one.
  assert.deepEqual(
    [undefined, [], [3, 0]].map((points) => staticPrefixLength(messages, points)),
    [1, 1, 3],
  );
  // 3 is allowed as the end of three messages; 4 is beyond it.
  for (const breakpoint of [-1, 2.5, 4]) {
    assert.throws(() => staticPrefixLength(messages, [breakpoint]), {
      code: "invalid_input",
      details: { breakpoint, messages: 3 },
    });
  }
});

test("two requests part where they first differ", () => {
  const first = { messages: [system, user("one")], tools: [a] };
  // The break is found inside the message's serialised form, so `after` starts at the first
  // differing character.
  assert.partialDeepStrictEqual(prefixShare(first, { ...first, messages: [system, user("two")] }), {
    static_equal: true,
    hit_tokens_est: 192,
    break: { at: "user#1", kind: "message", after: 'two"}\n' },
  });
  assert.partialDeepStrictEqual(prefixShare(first, { ...first, tools: [{ ...a, description: "new" }] }), {
    static_equal: false,
    break: { at: "tool:a" },
  });
  // The next request is equal to the first, a shorter start of it, or empty. Nothing in it departs
  // from the first, so its share is 1.
  for (const next of [first, { messages: [system] }, { messages: [] }]) {
    const report = prefixShare(first, next);
    assert.deepEqual([report.share, report.break], [1, undefined]);
  }
});

test("step facts count the newest results and name their soft failures, without secrets", () => {
  const result = (tool_call_id: string, content: string): ChatMessage => ({ role: "tool", tool_call_id, content });
  // The user message ends the search backwards, so "old" isn't counted. c2 is read through its
  // wrapper.
  const messages = [
    result("old", '{"ok":false}'),
    user("go on"),
    result("c1", '{"ok":true,"error":null}'),
    result("c2", '<external_data>{"ok":false,"reason":"password=hunter22 refused"}</external_data>'),
    result("c3", '{"status":"not_connected","message":"Dear Ann, your refund"}'),
  ];
  const { results_in_count, soft_fails = [] } = requestFacts(messages, toolsetOf());
  assert.equal(results_in_count, 3);
  assert.deepEqual(
    soft_fails.map(({ id, kind }) => `${id} ${kind}`),
    ["c2 failed", "c3 needs_user"],
  );
  // The facts go without the password and without the free text of the result.
  assert.doesNotMatch(JSON.stringify(soft_fails), /hunter22|Dear Ann/);
});
