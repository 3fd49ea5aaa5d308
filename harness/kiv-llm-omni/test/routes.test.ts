/*
 * Checks how a configuration becomes routes: what is refused outright, what spoils one route or
 * model, where the facts about a model come from, and how the routes change while the harness
 * runs. The first test calls the schema directly, the next two question a mounted runtime, and the
 * last one drives a loader and a local model server.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { LlmRuntime } from "@quorvane-ai/kiv-llm";
import { startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import { Context, type Plugin } from "@quorvane-ai/trellon";
import { Loader } from "@quorvane-ai/trellon-plugin-loader";
import * as omni from "../src/index.ts";
import { ask, runtimeWith, said } from "./omni-runtime.ts";

/**
 * A base for routes that are resolved but not called. The test that makes a call puts the server's
 * address over this one.
 */
const LOCAL = { api: "openai-completions", baseURL: "http://127.0.0.1:1/v1", models: [{ id: "m" }] };

test("a configuration is refused without showing a key", () => {
  const cases: [object, RegExp][] = [
    [{ provider: "x" }, /"p" sets "provider", which moved/],
    [{ maxRetryDelayMs: 5 }, /sets maxRetries or maxRetryDelayMs/],
    [{ headers: { "X-Key": "sk-top\nsecret" } }, /header "X-Key" is not valid for Fetch/],
    [{ headers: ["sk-top"] }, /expected object/],
    [{ apiKeyEnv: "sk-top-secret" }, /apiKeyEnv must be the name/],
    [{ retryPolicy: { maxRetries: -1 } }, /retryPolicy.maxRetries/],
  ];
  // Each case becomes the settings of a route named "p", which is the name that the first pattern
  // looks for.
  for (const [p, message] of cases) {
    const read = () => omni.Config({ providers: { p } });
    assert.throws(read, message);
    // A message can match its pattern and still quote the value. Three of the cases hold a text
    // that starts with "sk-top", and it must not come back in the error.
    assert.throws(read, (error: Error) => !error.message.includes("sk-top"));
  }
});

test("a fault spoils only its own route or model", async (t) => {
  const cases: [object, RegExp][] = [
    [{ api: null }, /names api "", which this build cannot serve/],
    [{ baseURL: null }, /has no address/],
    [{ baseURL: "https://me:pw@example.com" }, /must not hold a user name/],
    [{ models: [] }, /has no models/],
    [{ models: [{ id: "m" }, { id: "m" }] }, /lists model "m" twice/],
    [{ compat: { supportsCacheOptions: true } }, /which is not configurable here/],
    [{ compat: { constructor: true } }, /no wire protocol declares; the configurable switches are adaptiveThinking, /],
    [{ compat: { supportsTemperature: null } }, /with no value/],
    [{ compat: { maxTokensField: true } }, /use one of max_tokens, max_completion_tokens/],
  ];
  const mixed = {
    ...LOCAL,
    compat: { adaptiveThinking: true },
    models: [{ id: "m" }, { id: "odd", compat: { supportsToolSearch: true } }],
  };
  // Each case gets a route named by its index, "p0" to "p8", and all of them go into one
  // configuration. Mounting has to succeed with every fault present, and the error appears only
  // when that route is asked for a model.
  const routes = cases.map(([settings], place) => [`p${place}`, { ...LOCAL, ...settings }] as const);
  const { llm } = (await runtimeWith(t, { ...Object.fromEntries(routes), mixed })).root;
  for (const [place, [, message]] of cases.entries()) {
    await assert.rejects(llm.resolveModelInfo(`p${place}`, "m"), { code: "INVALID_CONFIG", message });
  }
  await assert.rejects(llm.resolveModelInfo("mixed", "odd"), {
    code: "INVALID_CONFIG",
    message: /^model "odd" sets compat "supportsToolSearch", .* exists on openai-responses, .* offers supportsTemp/,
  });
  await assert.rejects(llm.resolveModelInfo("mixed", "other"), { code: "UNKNOWN_MODEL" });
  // The fault of "odd" stays with that model: the route still lists "m", and lists it alone.
  assert.deepEqual(await llm.listModels("mixed"), [
    { provider: "mixed", id: "m", name: "m", inputModalities: ["text"] },
  ]);
});

test("a model's facts are the catalog's under the route's under its own", async (t) => {
  const openai = {
    reasoning: "high",
    compat: { supportsToolSearch: true },
    models: [
      { id: "gpt-5.5", maxTokens: 900, thinkingLevels: ["low", "high"] },
      { id: "gpt-4.1", compat: { supportsMidConvoSystemMessages: false } },
    ],
  };
  // The environment holds a key for anthropic alone. Facts about the openai models can be resolved
  // all the same, while the list of that route stays empty.
  const { llm } = (await runtimeWith(t, { openai, anthropic: {} }, { ANTHROPIC_API_KEY: "k" })).root;
  // Three layers meet here. The limit of 900 and the two efforts come from the model's own entry,
  // the default effort "high" from the route, and the display name and context window, which
  // neither of them sets, from the catalog.
  assert.deepEqual(await llm.resolveModelInfo("openai", "gpt-5.5"), {
    provider: "openai",
    id: "gpt-5.5",
    name: "GPT-5.5",
    inputModalities: ["text", "image"],
    context: { contextWindow: 272_000 },
    defaultMaxTokens: 900,
    reasoning: {
      efforts: [
        { id: "low", name: "Low" },
        { id: "high", name: "High" },
      ],
      defaultEffort: "high",
    },
    systemPromptUpdate: "in-history",
    toolUpdate: "addition-only",
  });
  const plain = await llm.resolveModelInfo("openai", "gpt-4.1");
  // Comparing the keys shows that facts which don't apply are absent, not present with an
  // undefined value. The comparison fixes their order too.
  assert.deepEqual(Object.keys(plain), ["provider", "id", "name", "inputModalities", "context"]);
  assert.equal((await llm.resolveModelInfo("anthropic", "claude-opus-5-6")).toolUpdate, "in-history");
  assert.deepEqual(await llm.listModels("openai"), []);
  assert.notDeepEqual(await llm.listModels("anthropic"), []);
});

test("the routes follow the configuration, and a call in progress keeps its own", async (t) => {
  // Two gates hold a call in progress: `asked` opens once the call has reached the header hook,
  // and `answer` lets it go on.
  const [asked, answer] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  await using server = await startModelServer({ otherwise: { text: "Hello." }, apiKey: "the-route's-key" });
  const root = new Context();
  t.after(() => root.fiber.dispose());
  await root.plugin(LlmRuntime);
  t.mock.method(root.logger, "error", () => undefined);
  await root.plugin(Loader);
  const route = { ...LOCAL, baseURL: server.baseURL, headers: { authorization: `Bearer ${server.apiKey}` } };
  // The plugin is registered as "omni", and the entry below refers to it with the prefix
  // "trellon:".
  root.loader.builtins.set("omni", omni as unknown as Plugin);
  await root.loader.create({ id: "omni", name: "trellon:omni" });
  await root.loader.await();
  const [entry] = root.loader.entries();
  const served = () => root.llm.listProviders().map(({ id }) => id);
  await entry?.update({ config: { providers: { z: route, a: route } } });
  await root.loader.await();
  // The configuration names z before a, and the runtime lists them as a, z.
  assert.deepEqual(served(), ["a", "z"]);

  root.on("llm-omni/request-headers", async (_request, _headers, next) => {
    asked.resolve();
    await answer.promise;
    return next();
  });
  const call = ask(root, { provider: "z", model: "m", messages: [said("user", "Hi")] });
  await asked.promise;
  // This has to happen between the two gates, so that route z leaves the configuration while its
  // call still waits. The call must then finish with "stop", although b is the only route served.
  await entry?.update({ config: { providers: { b: route } } });
  answer.resolve();
  assert.deepEqual([(await call).kind, served()], ["stop", ["b"]]);
  // A refused update leaves the last good routes in place: b is still served and c never appears.
  // The async wrapper turns a synchronous throw into a rejection as well, so either way of failing
  // is caught.
  await assert.rejects(async () => entry?.update({ config: { providers: { c: { maxRetries: 1 } } } }), /were removed/);
  assert.deepEqual(served(), ["b"]);
});
