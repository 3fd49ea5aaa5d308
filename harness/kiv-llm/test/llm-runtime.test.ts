/*
 * Runs LlmRuntime as a plugin of a fresh root context, with scripted adapters in the place of real
 * providers. The tests cover the registration of routes, the defaults of a call, the way streams
 * end, the filtering of replay state and the lookups for settings. Many compare by identity as
 * well as by content: where nothing has to change, the runtime must hand back the very object it
 * was given.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { MessageId, ReasoningEffortId } from "@quorvane-ai/kiv-brand";
import { Context } from "@quorvane-ai/trellon";
import {
  type CallOptions,
  type ConfigurableProvider,
  LlmError,
  LlmRuntime,
  type ModelInfo,
  type ModelMessage,
  ScriptedAdapter,
  type ScriptedCall,
  type StreamChunk,
} from "../src/index.ts";

/**
 * The cleanup is registered before the plugin is loaded, so the context is disposed of even if
 * loading or a later assertion fails.
 */
async function startRuntime(t: TestContext): Promise<Context> {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  await root.plugin(LlmRuntime);
  return root;
}

/**
 * In the order of the listing, which the tests compare too.
 */
function routesOf(root: Context): string[] {
  return root.llm.listProviders().map((provider) => provider.id);
}

async function chunksOf(chunks: AsyncIterable<StreamChunk>): Promise<StreamChunk[]> {
  return Array.fromAsync(chunks);
}

test("routes change as a whole, or not at all", async (t) => {
  const root = await startRuntime(t);
  let updates = 0;
  root.on("llm/adapters-updated", () => {
    updates += 1;
  });
  const adapter = new ScriptedAdapter([]);
  const first = root.llm.registerAdapter(["a"], adapter);
  const other = root.llm.registerAdapter(["x"], adapter);
  // "a" belongs to this registration already, so keeping it is no duplicate. The replaced routes
  // move behind "x", as the next assertion shows.
  first.replace(["b", "a"]);
  assert.deepEqual(routesOf(root), ["x", "b", "a"]);
  // Two registrations and one replacement, each announced once, though the replacement touched two
  // routes.
  assert.equal(updates, 3);

  const misnamed = new ScriptedAdapter([]);
  misnamed.providerInfo = (id) => ({ id, name: "" });
  // Most of these lists begin with "c", which is free. A change applied only in part would leave
  // "c" among the routes checked below.
  const refusals: [act: () => unknown, code: string][] = [
    [() => root.llm.registerAdapter([], adapter), "INVALID_ADAPTER"],
    [() => root.llm.registerAdapter(["c", ""], adapter), "INVALID_ADAPTER"],
    [() => root.llm.registerAdapter(["c"], misnamed), "INVALID_ADAPTER"],
    [() => root.llm.registerAdapter(["c", "c"], adapter), "DUPLICATE_ADAPTER"],
    [() => root.llm.registerAdapter(["c", "a"], adapter), "DUPLICATE_ADAPTER"],
    [() => first.replace(["c", "x"]), "DUPLICATE_ADAPTER"],
  ];
  for (const [act, code] of refusals) assert.throws(act, { code });
  assert.deepEqual(routesOf(root), ["x", "b", "a"]);

  // An empty list is refused for a new registration but allowed here. The registration stays
  // alive, so it can take "a" again further down.
  first.replace([]);
  await other();
  // Withdrawing twice is harmless and announces nothing: the count goes from 3 to 5, one for the
  // empty replacement and one for the first withdrawal.
  await other();
  assert.deepEqual(routesOf(root), []);
  assert.equal(updates, 5);
  first.replace(["a"]);
  // Withdrawal is final, in contrast to a replacement with nothing.
  assert.throws(() => other.replace(["x"]), { code: "REGISTRATION_DISPOSED" });
});

test("a plugin's routes leave with it, and a failing listener keeps the news from nobody", async (t) => {
  const root = await startRuntime(t);
  const warnings: unknown[][] = [];
  root.logger.warn = (...values) => void warnings.push(values);
  const heard: string[][] = [];
  root.on("llm/adapters-updated", () => {
    throw new Error("deaf");
  });
  // Fails only after the listener has returned, so catching what it throws directly wouldn't be
  // enough. The cast gets the promise past the listener's type.
  root.on("llm/adapters-updated", () => Promise.reject(new Error("deaf later")) as never);
  // Registered last, so it hears the news only if the two failures before it don't stop the round.
  root.on("llm/adapters-updated", () => void heard.push(routesOf(root)));
  const plugin = root.inject(["llm"], (ctx) => ctx.llm.registerAdapter(["a"], new ScriptedAdapter([])));
  await plugin;
  await plugin.dispose();
  assert.deepEqual(heard, [["a"], []]);
  // Two failing listeners times two updates, the arrival of the route and its removal.
  assert.equal(warnings.length, 4);
});

test("a call takes what it leaves open from the model's facts", async (t) => {
  const root = await startRuntime(t);
  const [low, high] = [ReasoningEffortId("low"), ReasoningEffortId("high")];
  const thinking: Partial<ModelInfo> = {
    defaultMaxTokens: 8192,
    context: { contextWindow: 1000 },
    reasoning: { efforts: [low, high].map((id) => ({ id, name: id })), defaultEffort: high },
  };
  root.llm.registerAdapter(["thinking"], new ScriptedAdapter([], thinking));
  root.llm.registerAdapter(["plain"], new ScriptedAdapter([]));
  const call = { provider: "thinking", model: "m" };
  assert.deepEqual(await root.llm.resolveCallConfig(call), { ...call, maxTokens: 8192, reasoningEffort: high });
  const explicit = { ...call, maxTokens: 5, reasoningEffort: low };
  // Strict equality: a call that leaves nothing open comes back as the same object, not as a copy.
  assert.equal(await root.llm.resolveCallConfig(explicit), explicit);
  const plain = { provider: "plain", model: "m" };
  // Here the model has no defaults to offer, so nothing is added and the object is again the same.
  assert.equal(await root.llm.resolveCallConfig(plain), plain);

  // An effort that the model lacks is refused, not silently dropped.
  await assert.rejects(root.llm.resolveCallConfig({ ...plain, reasoningEffort: low }), {
    code: "UNSUPPORTED_REASONING_EFFORT",
    message: 'provider "plain" model "m" does not support reasoning effort "low"',
  });
  await assert.rejects(root.llm.resolveCallConfig({ ...call, reasoningEffort: ReasoningEffortId("max") }), {
    code: "UNSUPPORTED_REASONING_EFFORT",
  });
  await assert.rejects(root.llm.resolveModelInfo("nobody", "m"), { code: "NO_ADAPTER" });
  assert.equal(root.llm.retryPolicy("plain")?.mode, "bounded");
  assert.equal(root.llm.retryPolicy("nobody"), undefined);
});

test("every answer ends with one finish, whatever the adapter does", async (t) => {
  const root = await startRuntime(t);
  const hello: StreamChunk = { type: "text-delta", index: 0, text: "Hello" };
  const stop: StreamChunk = { type: "finish", reason: { kind: "stop" } };
  // One entry per call, in order: a chunk after the finish, an end without a finish, and an
  // exception midway.
  const script: ScriptedCall[] = [
    async function* () {
      yield hello;
      yield stop;
      yield hello;
    },
    async function* () {
      yield hello;
    },
    async function* () {
      yield hello;
      throw new LlmError("slow down", "RATE_LIMIT", { status: 429 });
    },
  ];
  root.llm.registerAdapter(["a"], new ScriptedAdapter(script));
  const options: CallOptions = { provider: "a", model: "m", messages: [] };
  // The second hello came after the finish and must not get through.
  assert.deepEqual(await chunksOf(root.llm.stream(options)), [hello, stop]);

  const failed = (failure: object): object => ({ type: "finish", reason: { kind: "error", failure } });
  const cut = { message: "the model's answer broke off", code: "TRANSPORT" };
  const limited = { message: "slow down", code: "RATE_LIMIT", status: 429 };
  // What arrived before the break is kept, and the missing finish is supplied as an error.
  assert.deepEqual(await chunksOf(root.llm.stream(options)), [hello, failed(cut)]);
  assert.deepEqual(await chunksOf(root.llm.stream(options)), [hello, failed(limited)]);
  // Even a missing adapter is reported as a chunk, so callers have a single place to look for
  // failures.
  const [unserved] = await chunksOf(root.llm.stream({ ...options, provider: "nobody" }));
  assert.match(JSON.stringify(unserved), /"kind":"error".+"NO_ADAPTER"/);
});

test("an aborted call ends at once, even when the adapter is deaf to the signal", async (t) => {
  const root = await startRuntime(t);
  const controller = new AbortController();
  const deaf: ScriptedCall = async function* () {
    yield { type: "text-delta", index: 0, text: "Hello" };
    // Never settles, so nothing but the abort can end this call.
    await new Promise(() => undefined);
  };
  root.llm.registerAdapter(["a"], new ScriptedAdapter([deaf]));
  const options: CallOptions = { provider: "a", model: "m", messages: [], signal: controller.signal };
  const kinds: string[] = [];
  for await (const chunk of root.llm.stream(options)) {
    kinds.push(chunk.type === "finish" ? chunk.reason.kind : chunk.type);
    // Runs again after the finish chunk, where a second abort has no effect.
    controller.abort({ kind: "user" });
  }
  assert.deepEqual(kinds, ["text-delta", "aborted"]);
  // The signal is already aborted when this call starts, so its first chunk is the finish.
  const [refused] = await chunksOf(root.llm.stream(options));
  assert.match(JSON.stringify(refused), /"kind":"aborted".+"ABORTED"/);
});

test("a caller that leaves early closes the adapter's stream", async (t) => {
  const root = await startRuntime(t);
  let isClosed = false;
  const endless: ScriptedCall = async function* () {
    try {
      for (;;) yield { type: "text-delta", index: 0, text: "again" };
    } finally {
      isClosed = true;
    }
  };
  root.llm.registerAdapter(["a"], new ScriptedAdapter([endless]));
  // Leaving the loop calls `return` on the runtime's iterator and waits for it. The flag is set by
  // the next line only if the runtime passes that on to the adapter's generator.
  for await (const _ of root.llm.stream({ provider: "a", model: "m", messages: [] })) break;
  assert.ok(isClosed);
});

test("replay state goes back to the adapter that wrote it and to no other", async (t) => {
  const root = await startRuntime(t);
  // One adapter serves both "own" and "own-too", so state written under one route must still reach
  // it through the other.
  const [own, foreign] = [new ScriptedAdapter([]), new ScriptedAdapter([])];
  root.llm.registerAdapter(["own", "own-too"], own);
  root.llm.registerAdapter(["foreign"], foreign);
  const answerOf = (provider: string): ModelMessage => ({
    id: MessageId(provider),
    role: "assistant",
    content: [],
    source: { kind: "model", provider, model: "m", replayState: { signed: 1 }, note: "x" },
  });
  // Frozen to show that the input isn't modified, and that the result is then frozen as well.
  const options: CallOptions = Object.freeze({
    provider: "own",
    model: "m",
    messages: [answerOf("own-too"), answerOf("foreign"), answerOf("gone")],
  });
  const sent = root.llm.forAdapter(options, own);
  assert.equal(sent.messages[0], options.messages[0]);
  // Both `replayState` and `note` are gone. That also holds for "gone", a provider without a
  // registered adapter.
  assert.deepEqual(
    sent.messages.slice(1).map((message) => message.source),
    ["foreign", "gone"].map((provider) => ({ kind: "model", provider, model: "m" })),
  );
  assert.ok(Object.isFrozen(sent) && Object.isFrozen(sent.messages));
  // With only its own answer left there is nothing to strip, so no copy is made.
  const harmless = { ...options, messages: options.messages.slice(0, 1) };
  assert.equal(root.llm.forAdapter(harmless, own), harmless);
});

test("settings pages find the providers to set up and the models of an endpoint", async (t) => {
  const root = await startRuntime(t);
  const entry: ConfigurableProvider = {
    provider: "p",
    displayName: "P",
    settingsNs: "llm-p",
    settingsPath: ["providers", "p"],
    declared: true,
  };
  root.llm.registerConfigurableProviders(() => [entry]);
  const [copy] = root.llm.listConfigurableProviders();
  // Changes the nested array of a listed entry. The function above returns the same `entry` each
  // time, so without a deep enough copy the next listing would contain "changed".
  (copy?.settingsPath as string[] | undefined)?.push("changed");
  assert.deepEqual(root.llm.listConfigurableProviders(), [entry]);

  const withdraw = root.llm.registerModelDiscovery("llm-p", async ({ baseURL }) => {
    if (baseURL === undefined) throw new Error("no endpoint");
    return [{ id: "m", name: "M" }];
  });
  // A namespace has room for one discovery at a time, and the empty name is refused outright.
  assert.throws(() => root.llm.registerModelDiscovery("llm-p", async () => []), { code: "DUPLICATE_DISCOVERY" });
  assert.throws(() => root.llm.registerModelDiscovery("", async () => []), { code: "INVALID_DISCOVERY" });
  const baseURL = "https://models.invalid";
  assert.deepEqual(await root.llm.remoteDiscoverModels("llm-p", { baseURL }), [{ id: "m", name: "M" }]);
  const code = "llm/model-discovery-rejected";
  // The plain error from the callback reaches the caller under a fixed code, with its message kept
  // and the request's namespace added.
  await assert.rejects(root.llm.remoteDiscoverModels("llm-p", {}), {
    code,
    message: "no endpoint",
    details: { settingsNs: "llm-p" },
  });
  await withdraw();
  // Once withdrawn, the same request that succeeded above is rejected, and the details now include
  // the endpoint it asked for.
  await assert.rejects(root.llm.remoteDiscoverModels("llm-p", { baseURL }), {
    code,
    details: { settingsNs: "llm-p", baseURL },
  });
});
