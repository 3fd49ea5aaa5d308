/*
 * Runs the Quorvane messages provider against a test model server and checks both what it returns
 * and what it put on the wire. Each server test starts its own server, queues or defaults its
 * answers, and reads the recorded requests afterwards. Upload expiry runs on an injected clock, so
 * no test waits for it. Request building, thinking replay and the upload index are pure enough to
 * be called directly, without a server.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ONE_PIXEL_PNG } from "@quorvane-ai/kiv-llm-client/testing";
import { type ModelServer, startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { CONTENT_REFUSED } from "../src/errors.ts";
import { type QuorvaneMessagesOptions, quorvaneMessagesProvider } from "../src/providers/quorvane-messages/provider.ts";
import { thinkingBlocksOf, toMessagesRequest } from "../src/providers/quorvane-messages/request.ts";
import { memoryUploadIndex } from "../src/providers/quorvane-messages/upload-index.ts";
import { quorvaneQuotaKindOf } from "../src/sources/quota-errors.ts";
import type { ChatMessage, ContentPart } from "../src/wire/chat-message.ts";

const meta = { workspace_id: "ws", assignment_id: "as", role_id: "role", run_id: "run", purpose: "run" };
const HELLO: ChatMessage = { role: "user", content: "Hello" };
const image = (mime: string): ContentPart => ({ type: "image", mime, data: ONE_PIXEL_PNG });

function providerAt(server: ModelServer, options: Partial<QuorvaneMessagesOptions> = {}) {
  return quorvaneMessagesProvider({
    ref: { provider: "quorvane", model: "quorvane-1" },
    baseUrl: server.baseURL,
    // The options are spread after this, so a test can swap the key for an account token or for no
    // credential.
    credential: () => ({ kind: "api-key", key: server.apiKey }),
    ...options,
  });
}

test("a tool round goes there and back, with its signed thinking", async () => {
  const usage = { input_tokens: 100, cache_read_input_tokens: 900, cache_creation_input_tokens: 50, output_tokens: 20 };
  const toolCalls = [{ name: "shop_find", arguments: { q: 1 } }, { name: "shop_find" }];
  await using server = await startModelServer({
    answers: [{ reasoning: "hm", text: "Looking.", toolCalls, usage }, { text: "Done." }],
  });
  const provider = providerAt(server, { credential: () => ({ kind: "account", token: server.accountToken }) });
  const messages: ChatMessage[] = [{ role: "system", content: "A" }, HELLO, { role: "system", content: "B" }];
  const request = {
    meta,
    messages,
    tools: [{ name: "shop.find", description: "Finds." }],
    reasoning_effort: "high",
    temperature: 0.2,
  };
  const { text, ...turn } = await provider.complete(request);
  // The server counts cached tokens apart from `input_tokens`, while the gateway counts them in:
  // 100 + 900 + 50 = 1050. The 900 read from the cache are then a part of that total, not an
  // addition to it.
  assert.deepEqual(turn.usage, { input_tokens: 1050, cached_tokens: 900, output_tokens: 20 });
  // The model calls the tool `shop_find`, and the provider maps that back to the `shop.find` that
  // the request offered.
  assert.deepEqual(turn.tool_calls?.[0], { id: "toolu_1", name: "shop.find", input: { q: 1 } });

  const results = turn.tool_calls.map(({ id }): ChatMessage => ({ role: "tool", tool_call_id: id, content: "found" }));
  const deltas: unknown[] = [];
  // `request` holds this same array, so pushing here is what gives the second call its history.
  // Spreading `turn` carries the tool calls and the signed thinking along.
  messages.push({ role: "assistant", content: text, ...turn }, ...results);
  await provider.complete({ ...request, on_delta: (delta) => deltas.push(delta) });
  assert.deepEqual(deltas, [{ type: "text", text: "Done." }]);
  const { body, messages: sent } = await server.received(2);
  // System messages leave the conversation and are joined by a blank line, even the one that came
  // after the user's turn. The "high" effort turns into a thinking budget of 16,000 tokens.
  assert.deepEqual(
    [body.system, body.stream, body.thinking],
    ["A\n\nB", undefined, { type: "enabled", budget_tokens: 16_000 }],
  );
  // Six gateway messages become three: the two system ones are gone, and both tool results share
  // one message. The thinking block has to come first in the assistant's turn.
  assert.deepEqual(
    sent.map(({ content }) => content.map(({ type }) => type)),
    [["text"], ["thinking", "text", "tool_use", "tool_use"], ["tool_result", "tool_result"]],
  );
  assert.equal(sent[1]?.content[0]?.signature, "signed-by-the-model-server");
});

test("an empty turn adds nothing, and another model gets thinking without signatures", () => {
  const hello = { type: "text", text: "Hello" };
  // The empty assistant turn is dropped, which leaves two user turns side by side; they are merged
  // into one message with two text blocks.
  assert.deepEqual(toMessagesRequest([HELLO, { role: "assistant", content: "" }, HELLO]), {
    messages: [{ role: "user", content: [hello, hello] }],
  });
  const blocks = [{ thinking: "signed", signature: "s" }];
  const from = (kind: string): ChatMessage => ({
    role: "assistant",
    content: "",
    reasoning: "plain",
    reasoning_replay: { kind, model: "a", blocks },
  });
  // The blocks came from model "a" and go to "b", so the text stays and the signature is left off.
  assert.deepEqual(thinkingBlocksOf(from("quorvane-messages"), "b"), [{ type: "thinking", thinking: "signed" }]);
  // Here the model matches but the wire kind doesn't, so the blocks are ignored and the plain
  // `reasoning` is used instead.
  assert.deepEqual(thinkingBlocksOf(from("another-wire"), "a"), [{ type: "thinking", thinking: "plain" }]);
});

test("an image is uploaded once; when its file is lost or can't be stored, it travels in the request", async () => {
  await using server = await startModelServer({ otherwise: { text: "ok" } });
  let now = 0;
  const provider = providerAt(server, { now: () => now });
  const sources = async () => {
    const content = [image("image/png"), image("image/gif"), image("image/png")];
    await provider.complete({ meta, messages: [{ role: "user", content }] });
    // Only the last request counts, whatever the provider may have sent before it within the same
    // call.
    const sent = server.requests.at(-1)?.messages[0]?.content ?? [];
    return sent.map(({ source }) => (source as { file_id?: string }).file_id ?? "inline");
  };
  // All three images have the same bytes. The GIF still gets a file of its own, so the mime type
  // is part of an image's identity.
  assert.deepEqual(await sources(), ["file_1", "file_2", "file_1"]);
  assert.deepEqual(await sources(), ["file_1", "file_2", "file_1"]);
  server.files.delete("file_1");
  // The index still names `file_1` when this call starts. The loss costs no failed call: both PNGs
  // go inline, and the GIF keeps its file.
  assert.deepEqual(await sources(), ["inline", "file_2", "inline"]);
  // The lost entry was forgotten in the call before, so the PNG is uploaded anew.
  assert.deepEqual(await sources(), ["file_3", "file_2", "file_3"]);
  // Thirty days in milliseconds, enough for the remembered uploads to lapse. With no capacity
  // left, new uploads fail too.
  now += 30 * 86_400_000;
  server.files.capacity = 0;
  assert.deepEqual(await sources(), ["inline", "inline", "inline"]);
});

test("forgetting a lost file leaves a newer upload of its image alone", () => {
  const index = memoryUploadIndex();
  index.put({ scope: "s", imageKey: "stale", fileId: "f0", expiresAt: 10 }, 0, 0);
  index.put({ scope: "s", imageKey: "k", fileId: "f2", expiresAt: 100 }, 20, 0);
  // The stored file is `f2`, so a removal that names `f1` must not touch it. This is what happens
  // when a slow call reports a loss after another has uploaded the image again.
  index.remove("s", "k", "f1");
  assert.equal(index.get("s", "k", 20, 0)?.fileId, "f2");
  // The first lookup asks for 80 more units of life at time 20, and an entry that expires at
  // exactly 100 doesn't qualify. The second has the wrong scope. The third asks at time 0, before
  // "stale" expires, so it shows that the later `put` at time 20 had already purged it.
  assert.deepEqual(
    [index.get("s", "k", 20, 80), index.get("t", "k", 20, 0), index.get("s", "stale", 0, 0)],
    [undefined, undefined, undefined],
  );
});

test("failures are the gateway's to act on, and hold no key", async () => {
  await using server = await startModelServer();
  const balance: boolean[] = [];
  const provider = providerAt(server, { onBalance: (exhausted) => balance.push(exhausted) });
  const request = { meta, messages: [HELLO] };
  // The server echoes the key in its error text. The patterns check that the rest of the message
  // survives the masking.
  const echo = `no, ${server.apiKey}`;
  const isMasked = (pattern: RegExp) => (error: Error) =>
    pattern.test(error.message) && !error.message.includes(server.apiKey);
  const cases = [
    [
      { status: 429, type: "rate_limit_error", message: echo },
      isMasked(/^provider http 429: .*rate_limit_error.*no, /),
    ],
    [{ raw: JSON.stringify({ error: { code: "c", type: "t", message: echo } }) }, isMasked(/c t no, /)],
    [{ status: 402, message: "Insufficient Balance" }, (error: Error) => quorvaneQuotaKindOf(error) === "api_key"],
    [{ stopReason: "refusal" }, { code: CONTENT_REFUSED }],
    [{ raw: "{}" }, { name: "ProviderError" }],
  ] as const;
  for (const [answer, failure] of cases) {
    server.answers.push(answer);
    await assert.rejects(provider.complete(request), failure);
  }
  // Of all these failures, a single one reports the balance as exhausted.
  assert.deepEqual(balance, [true]);
  await assert.rejects(providerAt(server, { credential: () => undefined }).complete(request), {
    code: "unauthenticated",
  });
  // One request per case: the provider doesn't retry by itself, and without a credential it sends
  // nothing.
  assert.equal(server.requests.length, cases.length);
});
