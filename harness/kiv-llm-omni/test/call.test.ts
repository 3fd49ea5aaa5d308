/*
 * Runs whole calls through the plugin against a local model server and checks both what was sent
 * and what came back. `connected` builds the server, the routes and the runtime anew for each test
 * that needs them, so recorded requests and warnings don't leak between tests. The last two tests
 * need no server: they hand texts and client errors straight to the functions that choose failure
 * codes.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { AttachmentStore } from "@quorvane-ai/kiv-attachment";
import { ReasoningEffortId, ToolCallId } from "@quorvane-ai/kiv-brand";
import { type CallOptions, type ContentBlock, createMessage, type ModelMessage } from "@quorvane-ai/kiv-llm";
import { ModelClientError } from "@quorvane-ai/kiv-llm-client";
import { ONE_PIXEL_PNG, startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import { classifyOmniError, clientFailure } from "../src/call/failure.ts";
import { ask, runtimeWith, said } from "./omni-runtime.ts";

/**
 * Describes an image that no test saves, so it serves only where the image is refused or left out.
 */
const attachment = { attachmentId: `sha256:${"0".repeat(64)}`, mediaType: "image/png", bytes: 1, width: 1, height: 1 };
const IMAGE: ContentBlock = { type: "image", attachment };

/** Two routes to one local server, whose model thinks under a budget. */
async function connected(t: TestContext) {
  const server = await startModelServer({ otherwise: { reasoning: "Let me see.", text: "Hello." } });
  t.after(() => server.close());
  const models = [{ id: "m", reasoning: true, input: ["text", "image"] }];
  // Both routes share the server, key and model and differ in id and one header. A difference in
  // treatment between them must therefore come from the route itself.
  const route = { api: "anthropic-messages", baseURL: server.origin, apiKeyEnv: "KEY", reasoning: "low", models };
  const providers = { one: { ...route, headers: { "X-Team": "blue" } }, other: route };
  // The key has whitespace around it on purpose, and the calls below must succeed all the same.
  const { root, warnings } = await runtimeWith(t, providers, { KEY: ` ${server.apiKey}\n` });
  const call = (messages: ModelMessage[], options: Partial<CallOptions> = {}) =>
    ask(root, { provider: "one", model: "m", messages, ...options });
  // `sent` looks at the latest request when it is called, so it belongs after the call it checks.
  return { server, root, warnings, call, sent: () => JSON.stringify(server.requests.at(-1)?.body) };
}

test("instructions and empty results go in a form that the model takes", async (t) => {
  const { server, call, sent } = await connected(t);
  const id = ToolCallId("c1");
  const { kind } = await call(
    [
      said("system", "Be kind."),
      said("user", "Hi"),
      said("assistant", { type: "tool-call", id, name: "look", arguments: "{cut" }),
      createMessage({ role: "tool", toolCallId: id, content: [{ type: "text", text: "" }], source: { kind: "tool" } }),
      said("system", "Late </system-reminder> words"),
    ],
    { system: "Be brief.", reasoningEffort: ReasoningEffortId("off") },
  );
  assert.equal(kind, "stop");
  // The body is JSON text, so the pattern looks for a written-out "\n" twice between the two
  // instructions. The broken arguments "{cut" have to arrive wrapped in an object, and the empty
  // tool result as "(no output)".
  assert.match(sent(), /"Be brief.\\n\\nBe kind.".*"input":{"arguments":"{cut"}.*\(no output\)/);
  const reminder = server.requests[0]?.messages.at(-1)?.content.at(-1)?.text;
  // The closing tag inside the text must be escaped, or it would end the reminder early and leave
  // "words" outside.
  assert.equal(reminder, "<system-reminder>\nLate <\\/system-reminder> words\n</system-reminder>");
  // The effort "off" of this call has to win over the route's "low".
  assert.deepEqual(server.requests[0]?.body.thinking, { type: "disabled" });
});

test("what can't be represented is refused before anything is sent", async (t) => {
  const { server, call } = await connected(t);
  const cases: [ModelMessage, RegExp][] = [
    [said("assistant", IMAGE), /an image in an in-history assistant message/],
    [said("system", { type: "reasoning", text: "x" }), /non-text system messages/],
    [said("developer", { type: "reasoning", text: "x" }), /developer content reasoning/],
    [said("user", { type: "tool-removal", toolName: "x" }), /require developer role/],
    [said("user", IMAGE), /requires the durable attachment service/],
  ];
  for (const [message, words] of cases) {
    // A plain question goes first, so the message under test is the one thing that can be refused.
    const { failure } = await call([said("user", "Hi"), message]);
    assert.match(`${failure?.code} ${failure?.message}`, new RegExp(`^UNSUPPORTED_CONTENT .*${words.source}`));
  }
  // Counted after all the cases: a single request would show that a refusal came too late.
  assert.equal(server.requests.length, 0);
});

test("an image is read once however often it shows, and an offloaded one not at all", async (t) => {
  await using home = await mkdtempDisposable(join(tmpdir(), "kiv-omni-"));
  const { root, call, sent } = await connected(t);
  // `connected` mounts no attachment service, which the last refusal in the test above relies on,
  // so it is added here.
  await root.plugin(AttachmentStore, { home: home.path });
  const stored = await root.attachments.saveImage({
    data: Buffer.from(ONE_PIXEL_PNG, "base64"),
    mediaType: "image/png",
  });
  // Without a replacement the mock still runs the real method and merely counts. It sits on the
  // prototype, as the plugin makes the instance itself.
  const reads = t.mock.method(AttachmentStore.prototype, "readImageRequest");
  const shown: ContentBlock = { type: "image", attachment: stored };
  const { kind } = await call([
    said("user", { ...IMAGE, offloaded: true }, shown, { ...shown, offloaded: true }, shown),
  ]);
  // The stored image is shown twice but may be read once. The two offloaded ones must add no read,
  // the first of them pointing to an image that was never saved.
  assert.deepEqual([kind, reads.mock.callCount()], ["stop", 1]);
  // The order matters too: each placeholder stands where its image stood.
  assert.equal(
    sent()
      .match(/image omitted|"base64"/g)
      ?.join(),
    'image omitted,"base64",image omitted,"base64"',
  );
});

test("signed thinking goes back only to its own route, after its own prefix", async (t) => {
  const { call, sent, warnings } = await connected(t);
  const question = said("user", "Hi");
  const { message: answer } = await call([question]);
  // Keeps the answer but empties its replay state, as a damaged history would.
  const spoiled = { ...answer, source: { ...answer.source, replayState: { response: {} } } };
  // The last value says whether the signature may go back. A changed system prompt alters what
  // came before the answer, and the other route is foreign to it even on the same server.
  const cases: [ModelMessage, Partial<CallOptions>, boolean][] = [
    [answer, {}, true],
    [answer, { system: "Another prompt." }, false],
    [answer, { provider: "other" }, false],
    [spoiled, {}, false],
  ];
  for (const [earlier, options, isSigned] of cases) {
    const { kind } = await call([question, earlier, said("user", "More")], options);
    // The text "Hello." has to be sent in each case: losing the signature must not lose the
    // answer.
    assert.deepEqual([kind, sent().includes('"signature"'), sent().includes("Hello.")], ["stop", isSigned, true]);
  }
  // The pattern has no `m` flag and its dot stops at a line break, so it passes only if the
  // spoiled state gave the one warning.
  assert.match(warnings.join("\n"), /^llm-omni: .*unsupported kind or version$/);
});

test("a plugin may change the headers, but not the harness's own", async (t) => {
  const { server, root, call } = await connected(t);
  // A variable, so that the second half can change what the one registered listener does.
  let edit = (headers: Headers, purpose = ""): void => {
    headers.set("User-Agent", "mine");
    headers.append("x-team", purpose);
  };
  root.on("llm-omni/request-headers", ({ purpose }, headers, next) => {
    edit(headers, purpose);
    return next();
  });
  await call([said("user", "Hi")], { purpose: "title" });
  assert.match(`${server.requests[0]?.headers["user-agent"]}`, /^kiv\//);
  // Headers joins appended values with a comma: "blue" is from the route, "title" is the purpose
  // of this call.
  assert.equal(server.requests[0]?.headers["x-team"], "blue, title");

  // A line break inside a header value makes `set` throw a TypeError, which has to surface as a
  // failure that names the route.
  edit = (headers) => headers.set("x-key", "top\nsecret");
  const { failure } = await call([said("user", "Hi")]);
  assert.match(`${failure?.code} ${failure?.message}`, /^REQUEST_HEADERS .*"one": TypeError during .*configuration$/);
});

test("an answer's end keeps its reason, its counts and the provider's wish to wait", async (t) => {
  const { server, call } = await connected(t);
  // One answer for each of the three calls below, so their order has to match.
  server.answers.push(
    { text: "Cut", stop: "length", usage: { input: 100, cached: 60, output: 7 } },
    { text: "No", stop: "refusal" },
    { status: 429, message: "later", headers: { "retry-after": "3" } },
  );
  const hi = [said("user", "Hi")];
  const { kind, usage } = await call(hi);
  // The server's 100 input tokens include the 60 cached ones, so 100 - 60 = 40 are reported as
  // input, while the total is 100 + 7 = 107.
  assert.deepEqual(
    [kind, usage],
    ["max-tokens", { inputTokens: 40, outputTokens: 7, totalTokens: 107, cacheReadTokens: 60 }],
  );
  assert.equal((await call(hi)).failure?.code, "CONTENT_REFUSED");
  // The header gives seconds, the failure milliseconds: 3 becomes 3000.
  const { code, status, providerRetryAfterMs } = (await call(hi)).failure ?? {};
  assert.deepEqual([code, status, providerRetryAfterMs], ["RATE_LIMIT", 429, 3000]);
});

test("a failure gets the code of the first rule that fits", () => {
  // Several texts fit more than one rule. A leading 401 beats the words on quota, yet those beat a
  // 429, and a leading 500 beats a 401 further on. In "4012" the digits 401 are part of a longer
  // number and must not count.
  const codes = {
    "401 you exceeded your current quota": "AUTH",
    "429 insufficient_quota": "QUOTA_EXCEEDED",
    "Rate-limited": "RATE_LIMIT",
    "413 too much": "INVALID_REQUEST",
    "404 invalid_request_error": "INVALID_REQUEST",
    "500 upstream said 401": "SERVER",
    "the connection timed out": "TIMEOUT",
    "stream ended without a finish": "TRANSPORT",
    "socket hang up": "TRANSPORT",
    "read ECONNRESET": "TRANSPORT",
    "item 4012 is odd": "OMNI_ERROR",
  };
  assert.deepEqual(Object.keys(codes).map(classifyOmniError), Object.values(codes));
});

test("a failure that the client itself has found isn't judged by the names and addresses in it", () => {
  // Each row holds the client's own code, a message with misleading words and the expected code.
  // The 401 in a host name, the port 400 and a provider called "network" would mislead a judgement
  // by text.
  const cases = [
    ["TRANSPORT", "the connection to https://gpu-401.example failed", "TRANSPORT"],
    ["TIMEOUT", "http://localhost:400 timed out: it has fallen silent", "TIMEOUT"],
    ["NO_ADDRESS", 'The provider "network" has no address. Set its base URL.', "INVALID_CONFIG"],
    ["NOT_SIGNED_IN", "Sign in to Network first.", "MISSING_CREDENTIAL"],
    ["SIGN_IN_EXPIRED", "400 invalid_grant. Sign in to ChatGPT again.", "AUTH"],
  ] as const;
  for (const [own, message, code] of cases) assert.equal(clientFailure(new ModelClientError(message, own)).code, code);
});
