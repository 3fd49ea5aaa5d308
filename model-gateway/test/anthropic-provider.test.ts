/*
 * Runs the Anthropic-compatible provider against a local model server with scripted answers, then
 * checks both what the caller gets back and what the server received. The first tests follow a
 * completion through streaming, replay of signed thinking and the choice of a thinking mode. The
 * later ones cover failures, the status read from an error's words, and model listings. Scripted
 * answers are used up in order, so the sequence of calls within a test matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type ModelServer, ONE_PIXEL_PNG, startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import type { ProviderRequest } from "../src/call.ts";
import { CONTENT_REFUSED } from "../src/errors.ts";
import { anthropicModelFacts, loadAnthropicCatalog } from "../src/providers/anthropic/catalog.ts";
import { readAnthropicListing } from "../src/providers/anthropic/listing.ts";
import { type AnthropicCompatibleOptions, anthropicCompatibleProvider } from "../src/providers/anthropic/provider.ts";
import { anthropicProviderError } from "../src/providers/anthropic/provider-error.ts";
import type { ChatMessage } from "../src/wire/chat-message.ts";

const meta = { workspace_id: "ws", assignment_id: "as", role_id: "role", run_id: "run", purpose: "run" };
const HELLO: ChatMessage = { role: "user", content: "Hello" };
const tools = [{ name: "shop.find", description: "Finds." }];

/**
 * The base URL is given with a trailing slash, so every test that doesn't override it also shows
 * that such an address works.
 */
function providerAt(server: ModelServer, model: string, options: Partial<AnthropicCompatibleOptions> = {}) {
  const ref = { provider: "own", model };
  return anthropicCompatibleProvider({ ref, baseUrl: `${server.baseURL}/`, apiKey: () => server.apiKey, ...options });
}

// The tool goes over the wire as shop_find and has to come back as shop.find. It is passed twice
// on purpose: the same tool listed again is no name clash. Of the 1050 input tokens, 900 were read
// from the cache and 50 written to it, and the reported input still covers them all.
test("an answer streams, and comes with the tools' own names and every prompt token", async () => {
  const usage = { input: 1050, cached: 900, cacheWrite: 50, output: 20 };
  const toolCalls = [{ name: "shop_find", arguments: { q: 1 } }];
  await using server = await startModelServer({ answers: [{ reasoning: "hm", text: ["a", "b"], toolCalls, usage }] });
  const deltas: unknown[] = [];
  const { reasoning_replay, ...completion } = await providerAt(server, "claude-haiku-4-5-20251001").complete({
    meta,
    tools: [...tools, ...tools],
    messages: [HELLO],
    reasoning_effort: "high",
    // Joining the values turns each delta into one string such as "text:a", so kind, content and
    // order are checked in a single comparison.
    on_delta: (delta) => deltas.push(Object.values(delta).join(":")),
  });
  assert.deepEqual(deltas, ["reasoning:hm", "text:a", "text:b"]);
  assert.deepEqual(completion, {
    text: "ab",
    reasoning: "hm",
    tool_calls: [{ id: "call_1", name: "shop.find", input: { q: 1 } }],
    usage: { input_tokens: 1050, cached_tokens: 900, cache_write_tokens: 50, output_tokens: 20 },
  });
  assert.deepEqual(
    [reasoning_replay?.kind, reasoning_replay?.model],
    ["anthropic-messages", "claude-haiku-4-5-20251001"],
  );
  assert.deepEqual(server.requests[0]?.body.thinking, { type: "enabled", budget_tokens: 16_384 });
});

// The number is how many of three earlier thinking blocks are still sent after the system prompt
// has changed.
for (const [model, keptAfterChange] of [
  ["claude-haiku-4-5", 1],
  ["claude-opus-4-6", 0],
] as const) {
  // Three steps under prompt A build up three assistant turns, and each request replays the
  // thinking of all turns before it: 0, 1, then 2 blocks. The step under B has three to send but
  // keeps only the expected number. Nothing may be refused along the way.
  test(`${model}: signed thinking is replayed while its prefix holds, and a changed prompt is not refused`, async () => {
    await using server = await startModelServer({ otherwise: { reasoning: "hm", toolCalls: [{ name: "shop_find" }] } });
    const omitted: number[] = [];
    const history: ChatMessage[] = [HELLO];
    // Makes one call, appends its answer and a tool result to the shared history, and returns how
    // many thinking blocks the request just sent contained. The steps therefore build on each
    // other and can't be reordered.
    const step = async (system: string, id: string = model): Promise<number> => {
      // Stored and read back, and served by a provider that was built anew.
      const messages = JSON.parse(JSON.stringify([{ role: "system", content: system }, ...history])) as ChatMessage[];
      const provider = providerAt(server, id, {
        defaultEffort: () => "high",
        onThinkingOmitted: (count) => omitted.push(count),
      });
      const { text, tool_calls, reasoning_replay } = await provider.complete({ meta, tools, messages });
      history.push({ role: "assistant", content: text, tool_calls, reasoning_replay });
      // Each scripted answer calls a tool, so a result has to follow before the history can be
      // sent again.
      history.push({ role: "tool", tool_call_id: tool_calls?.[0]?.id, content: "" });
      const sent = server.requests.at(-1)?.messages.flatMap(({ content }) => content) ?? [];
      return sent.filter(({ type }) => type === "thinking").length;
    };
    assert.deepEqual([await step("A"), await step("A"), await step("A")], [0, 1, 2]);
    assert.equal(await step("B"), keptAfterChange);
    // The callback has run once so far, on the change of prompt, with the number of blocks
    // dropped: 2 for the first model, 3 for the second. The steps under A reported nothing.
    assert.deepEqual(omitted, [3 - keptAfterChange]);
    assert.equal(await step("B"), 1);
    // Another model gets none of the blocks, although the prompt stayed the same.
    assert.equal(await step("B", "claude-opus-4-5"), 0);
  });
}

// Thinking and temperature exclude each other here: where adaptive thinking is on, the temperature
// of 0.2 is not sent. Minimal effort, a forced tool, an output limit of 500 or an unknown model
// leave the thinking field out altogether, while "off" sends an explicit "disabled". The first
// case also shows that a vendor prefix and a dotted version are recognised.
test("a model thinks only when it can and may, and one that isn't known still gets images", async () => {
  await using server = await startModelServer({ otherwise: { text: "ok" } });
  const cases: [string, Partial<ProviderRequest>, thinking: unknown, temperature: unknown][] = [
    ["anthropic/claude-opus-4.6", {}, { type: "adaptive" }, undefined],
    ["claude-opus-4-6", { thinking: "off" }, { type: "disabled" }, 0.2],
    ["claude-opus-4-6", { reasoning_effort: "minimal" }, undefined, 0.2],
    ["claude-opus-4-6", { tool_choice: { type: "tool", name: "shop.find" } }, undefined, 0.2],
    ["claude-haiku-4-5", { max_output_tokens: 500 }, undefined, 0.2],
    ["somebody-elses", {}, undefined, 0.2],
  ];
  const messages: ChatMessage[] = [
    { role: "user", content: [{ type: "image", mime: "image/png", data: ONE_PIXEL_PNG }] },
  ];
  // The hints are spread last into the request, so a case can override the common effort of
  // "high". The two remaining entries are the expected thinking and temperature.
  for (const [model, hints, ...expected] of cases) {
    await providerAt(server, model).complete({
      meta,
      tools,
      messages,
      reasoning_effort: "high",
      temperature: 0.2,
      ...hints,
    });
    const { body, messages: sent } = await server.received(server.requests.length);
    assert.deepEqual([body.thinking, body.temperature], expected, model);
    assert.equal(sent[0]?.content[0]?.type, "image");
  }
  // Strict equality on objects compares identity, so the second load has to return the very object
  // of the first.
  assert.equal(await loadAnthropicCatalog(), await loadAnthropicCatalog());
  assert.deepEqual(anthropicModelFacts("claude-haiku-4-5")?.efforts, ["low", "medium", "high"]);
});

// The wrong key is turned away with 401 and uses up none of the scripted answers. The four calls
// of the second provider then take them in order: rate limit, redirect, refusal, cut-off tool
// call.
test("failures reach the gateway with their status and without the key", async () => {
  await using server = await startModelServer({
    answers: [
      { status: 429, message: "slow down", headers: { "retry-after": "2" } },
      { redirect: "http://127.0.0.1:9/" },
      { stop: "refusal" },
      { text: "a", toolCalls: [{ name: "shop_find", arguments: '{"q":' }], stop: "length" },
    ],
  });
  const request = { meta, tools, messages: [HELLO] };
  const stranger = providerAt(server, "m", { apiKey: () => "sk-wrong-key" });
  await assert.rejects(stranger.complete(request), { status: 401, message: /^provider http 401: .*\[redacted\]$/ });
  const provider = providerAt(server, "m");
  await assert.rejects(provider.complete(request), { name: "ProviderError", status: 429, retry_after_ms: 2000 });
  // The redirect is reported as a failure with its own status instead of being followed.
  await assert.rejects(provider.complete(request), { status: 307 });
  await assert.rejects(provider.complete(request), { code: CONTENT_REFUSED });
  assert.equal((await provider.complete(request)).tool_calls, undefined, "half a call is not run");
  const unreachable = providerAt(server, "m", { baseUrl: "http://127.0.0.1:444" });
  // No HTTP answer exists here, so the status stays undefined and the code comes from the network
  // error.
  await assert.rejects(unreachable.complete(request), { status: undefined, code: "ECONNREFUSED" });
  // A stop by the caller keeps its own error name and isn't turned into a provider error.
  await assert.rejects(provider.complete({ ...request, signal: AbortSignal.abort() }), { name: "AbortError" });
});

// Words refine a status only in some cases. "quota" turns 429 into 402 but leaves 529 alone, and
// "invalid api key" changes nothing about a 429, yet yields 401 where no status is given. A 403
// becomes 402, 401 or stays, depending on its text. In "400 max_tokens must be below 500" the
// later number must not win.
test("an error's words decide between a bad key and an empty balance", () => {
  const cases = [
    ["529 overloaded, check your quota", 529],
    ["413 billing", 413],
    ["429 quota exceeded", 402],
    ["429 invalid api key", 429],
    ["400 Your credit balance is too low", 402],
    ["400 max_tokens must be below 500", 400],
    ["Invalid API Key", 401],
    ["403 permission denied: billing", 402],
    ["403 forbidden", 401],
    ["403 region", 403],
    ["upstream said 404", 404],
  ] as const;
  for (const [text, status] of cases) {
    const { message, status: found } = anthropicProviderError(text);
    assert.deepEqual([found, message], [status, `provider http ${status}: ${text}`]);
  }
  // Without a recognisable status there is no prefix, and the text is cut to 200 characters.
  assert.equal(anthropicProviderError("x".repeat(300)).message, "x".repeat(200));
});

// An entry without an id is dropped, as is an object entry whose value is an array. A bare array
// in place of the whole listing is an error.
test("an endpoint's models are read from a list or from an object", async () => {
  await using server = await startModelServer({ models: ["a", { name: "no id" }] });
  assert.deepEqual(await providerAt(server, "a").listModels?.(), [{ id: "a" }]);
  assert.deepEqual(readAnthropicListing({ models: { m1: { displayName: "M one" }, m2: [] } }), [
    { id: "m1", name: "M one" },
  ]);
  assert.throws(() => readAnthropicListing([]), /不是模型清单/);
});
