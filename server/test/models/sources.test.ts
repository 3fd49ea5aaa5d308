/*
 * Checks how model sources are added, tested, chosen, changed and dropped, against scripted model
 * servers instead of real providers. The peers record their requests, so a test can tell which
 * source was asked and for which model. Most changes go in through the HTTP settings endpoints,
 * while completions go through the gateway inside the process. Several tests restart the server or
 * alter its settings file to see what survives on disk.
 */
import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { inspect } from "node:util";
import type { DefaultsView, EnabledModelsView, ModelChoice, SourceTestView, SourceView } from "@plenvaro/api";
import { VISION_PROBE_WORD } from "@plenvaro/model-gateway";
import { startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import { startModelServer as startMessagesServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { addModelSource, type Client, dataOf, startTestServer } from "../../src/testing/index.ts";
import { ask, DEFAULTS, eventsOf, filesHolding, metaOf, modelsOf, PROVIDERS } from "./models-kit.ts";

const sourcesOf = async (client: Client) =>
  (await dataOf(client.get<{ providers: SourceView[] }>(PROVIDERS))).providers;
const choicesOf = async (client: Client) =>
  (await dataOf(client.get<{ choices: ModelChoice[] }>("/v1/models"))).choices;

test("without a source nothing is configured and nothing answers", async (t) => {
  const server = await startTestServer(t);
  // The handle is taken before there is a source and used again after one is added, so it has to
  // reflect new settings without being fetched anew.
  const models = await modelsOf(server);
  assert.deepEqual(
    [models.configured(), models.defaultRef().provider, models.modelFunction()],
    [false, "stub", undefined],
  );
  await assert.rejects(ask(server), { code: "invalid_input" });

  await addModelSource(t, server.owner, { answers: [{ text: "now" }] });
  const answer = await models.modelFunction()?.({
    messages: [{ role: "user", content: "?" }],
    meta: metaOf(server.owner),
  });
  assert.equal(answer?.text, "now");
});

for (const [kind, wire] of [
  ["openai_compatible", "chat"],
  ["anthropic_compatible", "messages"],
] as const) {
  test(`a source of the kind ${kind} answers, also after a restart, and its key is shown and stored nowhere`, async (t) => {
    const server = await startTestServer(t);
    const peer = await addModelSource(t, server.owner, { source: { kind }, otherwise: { text: "Hi" } });
    await server.restart();
    assert.equal((await ask(server)).text, "Hi");
    assert.equal(peer.requests[0]?.wire, wire);

    // From now on the provider refuses the key, and echoes it.
    const key = peer.apiKey;
    // The old key was copied first, as it is what the later searches look for.
    peer.apiKey = "another";
    const failure: unknown = await ask(server).catch((error: unknown) => error);
    const tested = await dataOf(server.owner.post<SourceTestView>(`${PROVIDERS}/local/test`));
    const listing = await server.owner.post(`${PROVIDERS}/local/models/refresh`);
    assert.deepEqual([tested.ok, tested.status, listing.error?.code], [false, 401, "provider_error"]);
    assert.match(tested.error ?? "", /Incorrect API key/);
    const shown = [
      failure,
      listing,
      await sourcesOf(server.owner),
      await server.owner.get("/v1/events"),
      server.reports,
    ];
    // By default inspect cuts off deep nesting and long strings, and a leaked key could hide
    // there, so both limits are lifted.
    assert.ok(!inspect(shown, { depth: null, maxStringLength: null }).includes(key));
    await server.stop();
    // This looks for the key as plain text, so a stored but encrypted form passes.
    assert.deepEqual(filesHolding(server, key), []);
  });
}

test("the environment's key is a source that can't be removed, on either wire", async (t) => {
  const chat = await startModelServer({ answers: [{ text: "chat" }] });
  const messages = await startMessagesServer({ answers: [{ text: "messages" }] });
  t.after(() => Promise.all([chat.close(), messages.close()]));
  const server = await startTestServer(t, { env: { QUORVANE_BASE_URL: chat.baseURL, QUORVANE_API_KEY: chat.apiKey } });
  assert.equal((await ask(server)).text, "chat");
  // The message names the variable, as this source comes from the environment and not from saved
  // settings.
  assert.match((await server.owner.delete(`${PROVIDERS}/env`)).error?.message ?? "", /环境变量 QUORVANE_API_KEY/);

  await server.restart({ ...messages.environment, PLENVARO_QUORVANE_MESSAGES: "1" });
  assert.equal((await ask(server)).text, "messages");
  assert.notEqual(messages.requests[0]?.body.stream, true);
  assert.deepEqual(filesHolding(server, messages.apiKey), []);
});

test("only an owner changes the settings", async (t) => {
  const server = await startTestServer(t);
  const peer = await addModelSource(t, server.owner);
  const colleague = await server.addPerson();
  const attempts = await Promise.all([
    colleague.put(`${PROVIDERS}/local`, { model: "other" }),
    colleague.delete(`${PROVIDERS}/local`),
    colleague.post(`${PROVIDERS}/local/test`),
    colleague.put(DEFAULTS, { budget: {} }),
    colleague.get("/v1/models/usage"),
  ]);
  assert.deepEqual(new Set(attempts.map(({ status }) => status)), new Set([403]));
  assert.deepEqual(
    (await choicesOf(colleague)).map(({ id }) => id),
    ["local/test-model"],
  );
  // The refused source test must not have reached the provider either.
  assert.equal(peer.requests.length, 0);
});

test("a key never follows its source to another origin", async (t) => {
  const server = await startTestServer(t);
  const first = await addModelSource(t, server.owner, { otherwise: { text: "first" } });
  const other = await startModelServer();
  t.after(() => other.close());
  // A new address without a new key is refused, since keeping the old key would send it to another
  // server.
  assert.equal((await server.owner.put(`${PROVIDERS}/local`, { base_url: other.baseURL })).status, 400);
  await dataOf(server.owner.put(`${PROVIDERS}/local`, { label: "Renamed" }));
  assert.equal((await ask(server)).text, "first");

  await server.stop();
  const file = join(server.dataDir, "models.json");
  // The address is changed in the saved file, where no endpoint can refuse it. After the restart
  // the source no longer counts as configured, so its key isn't used with the new address.
  writeFileSync(file, readFileSync(file, "utf8").replace(first.baseURL, other.baseURL));
  await server.restart();
  assert.equal((await modelsOf(server)).configured(), false);
});

test("a change that is refused, or can't be written, changes nothing", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  await addModelSource(t, owner, { otherwise: { text: "as before" } });
  const before = await Promise.all([sourcesOf(owner), dataOf(owner.get(DEFAULTS))]);

  // The default is valid and the judge's model isn't; the whole change must be refused, not half
  // applied.
  const refused = await owner.put(DEFAULTS, { default: "local", by_purpose: { judge: "gone/model" } });
  assert.equal(refused.error?.message, "这个模型现在用不了：gone/model");
  const file = join(server.dataDir, "models.json");
  rmSync(file);
  // A directory in the file's place makes writing fail, so the three changes below end in a 500.
  mkdirSync(file);
  const unwritten = [
    await owner.put(`${PROVIDERS}/local`, { model: "other", api_key: "sk-a-wrong-key" }),
    await owner.put(DEFAULTS, { budget: { per_day: 0 } }),
    await owner.delete(`${PROVIDERS}/local`),
  ];
  assert.deepEqual(
    unwritten.map(({ status }) => status),
    [500, 500, 500],
  );
  // The views must equal those from before, so a failed write may not leave its change in memory.
  assert.deepEqual(await Promise.all([sourcesOf(owner), dataOf(owner.get(DEFAULTS))]), before);

  rmSync(file, { recursive: true });
  await dataOf(owner.put(`${PROVIDERS}/local`, { label: "Again" }));
  // An answer shows that the wrong key from the failed change was not kept.
  assert.equal((await ask(server)).text, "as before");
});

test("a damaged settings file is set aside and reported", async (t) => {
  const server = await startTestServer(t);
  // The file is damaged after the server has started, and is noticed while the source is being
  // added.
  writeFileSync(join(server.dataDir, "models.json"), '{"version": 1, "providers": [');
  await addModelSource(t, server.owner);
  assert.equal(readdirSync(server.dataDir).filter((name) => name.startsWith("models.json.damaged")).length, 1);
  assert.match(server.reports[0]?.what ?? "", /models\.json is damaged/);
});

test("listed models can be enabled and chosen, and leave the defaults with their source", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const peer = await addModelSource(t, owner, { models: ["org/small", "big", "unused"], otherwise: { text: "ok" } });
  await dataOf(owner.post(`${PROVIDERS}/local/models/refresh`));
  await dataOf(owner.put(`${PROVIDERS}/local/models`, { enabled: ["big", "unknown"] }));
  // An empty choice for a purpose drops it. In the order, names are trimmed and blanks and repeats
  // removed, which leaves local and b, though b is no source here.
  const input = {
    default: "local/big",
    by_purpose: { run: "local/org/small", judge: "" },
    source_order: [" local ", "b", "local", ""],
  };
  const saved = await dataOf(owner.put<DefaultsView>(DEFAULTS, input));
  assert.deepEqual([saved.by_purpose, saved.source_order], [{ run: "local/org/small" }, ["local", "b"]]);
  // The source's main model comes first. org/small wasn't in the enabled list, but is offered
  // because runs use it.
  assert.deepEqual(
    (await choicesOf(owner)).map(({ id }) => id),
    ["local/test-model", "local/big", "local/org/small"],
  );
  await ask(server);
  // The call's purpose is run, so that choice wins over the default. The reference splits at its
  // first slash, which leaves org/small for the provider.
  assert.equal(peer.requests[0]?.body.model, "org/small");

  await dataOf(owner.delete(`${PROVIDERS}/local`));
  const left = await dataOf(owner.get<DefaultsView>(DEFAULTS));
  assert.deepEqual([left.default, left.by_purpose], [undefined, {}]);
  // Reusing the id doesn't bring the deleted source's key back.
  const again = await dataOf(owner.put<SourceView>(`${PROVIDERS}/local`, { base_url: peer.baseURL, model: "big" }));
  assert.equal(again.has_key, false);
});

test("a catalogue's first reading is no news, a later model is, and the main model stays enabled", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const source = { kind: "quorvane", model: "quorvane-1" } as const;
  const peer = await addModelSource(t, owner, { source, models: ["quorvane-1", "quorvane-1-fast"] });
  const path = `${PROVIDERS}/local/models`;
  // Enabling needs the catalogue, which hasn't been read yet, so the request is refused.
  assert.match((await owner.put(path, { enabled: [] })).error?.message ?? "", /还没读进来/);
  assert.equal((await dataOf(owner.post<EnabledModelsView>(`${path}/refresh`))).notice, undefined);
  peer.models = [...peer.models, "quorvane-2"];
  // Compared with the reading before, just quorvane-2 is new; marking it as seen clears the
  // notice.
  assert.deepEqual((await dataOf(owner.post<EnabledModelsView>(`${path}/refresh`))).notice?.models, ["quorvane-2"]);
  assert.equal((await dataOf(owner.post<EnabledModelsView>(`${path}/seen`))).notice, undefined);

  // An empty list can't switch off the source's own main model.
  await dataOf(owner.put(path, { enabled: [] }));
  assert.deepEqual(
    (await choicesOf(owner)).map(({ id, thinking }) => [id, thinking?.options.length]),
    [["local/quorvane-1", 3]],
  );
});

test("a test asks its own source alone, and the vision test tells the chooser", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const peer = await addModelSource(t, owner, { answers: [{ status: 503, message: "busy" }] });
  const spare = await addModelSource(t, owner, { id: "spare", otherwise: { text: "ok" } });
  assert.equal((await dataOf(owner.post<SourceTestView>(`${PROVIDERS}/local/test`))).ok, false);
  assert.deepEqual([peer.requests.length, spare.requests.length], [1, 0]);

  // A busy server proves nothing, so the verdict stays open. A refused request, or a text without
  // the probe word, counts as no.
  const verdicts = [
    [{ status: 503, message: "busy" }, "unknown"],
    [{ status: 400, message: "no images" }, "no"],
    [{ text: VISION_PROBE_WORD }, "yes"],
    [{ text: "I see no picture." }, "no"],
  ] as const;
  for (const [answer, vision] of verdicts) {
    peer.answers.push(answer);
    await dataOf(owner.post(`${PROVIDERS}/local/vision-test`));
    assert.equal((await choicesOf(owner))[0]?.vision, vision);
  }
  // Five requests were made, and the two that brought back text are recorded as usage.
  assert.equal(eventsOf(server, "model.usage").length, 2);
});

test("decisions and images take the user's Google key, unless another source is chosen for images", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const peer = await addModelSource(t, owner);
  const models = await modelsOf(server);
  assert.deepEqual([models.decisionRoute().route, models.gateway().images.available], ["fallback", false]);

  const google = {
    base_url: "https://generativelanguage.googleapis.com/v1beta/openai",
    model: "gemini-2.5-pro",
    api_key: "google-key",
  };
  for (const id of ["g1", "g2"]) await dataOf(owner.put(`${PROVIDERS}/${id}`, google));
  // Both sources hold the same key, and the default decides that g2 is the one used.
  const { image } = await dataOf(owner.put<DefaultsView>(DEFAULTS, { default: "g2" }));
  assert.deepEqual([image?.label, image?.edit_mask], ["你的 Google 账号（Nano Banana 2.1）", false]);
  assert.deepEqual([models.gateway().decisions?.route, models.gateway().decisions?.ref.provider], ["own_google", "g2"]);

  await dataOf(owner.put("/v1/models/image", { provider_id: "local", generate: "gpt-image-1" }));
  const drawn = await models.gateway().images.generate({ prompt: "A maple", meta: metaOf(owner) });
  // The image request is the first to reach this source, under the model chosen for images.
  assert.deepEqual([drawn.images.length, peer.requests[0]?.body.model], [1, "gpt-image-1"]);
});

test("imported settings seed only an empty brand, brought up to date; an expired account loses its sources", async (t) => {
  const server = await startTestServer(t);
  const { settings } = await modelsOf(server);
  const row = {
    label: "",
    region: "global",
    base_url: "https://api.anthropic.com/v1/",
    model: "claude-3-5-sonnet-20241022",
  } as const;
  const account = { ...row, kind: "quorvane_account", base_url: "https://account.invalid" } as const;
  // The first row's kind doesn't match its address and its model is outdated; the import corrects
  // both, as the listing further down shows.
  const providers = [
    { ...row, id: "a", kind: "openai_compatible" } as const,
    { ...account, id: "q1" },
    { ...account, id: "q2" },
  ];
  // The calls run in order: the first adds three sources, and the second adds none because the
  // brand is no longer empty.
  assert.deepEqual(
    [settings.importSettings({ providers, defaults: {} }), settings.importSettings({ providers, defaults: {} })],
    [3, 0],
  );

  // One call drops both account sources, so the second finds nothing. That makes one sign-out
  // event, but two asking for a new login, for q1 and q2.
  assert.deepEqual([settings.dropAccountProvider("expired"), settings.dropAccountProvider("expired")], [true, false]);
  assert.deepEqual(
    ["model.account_signed_out", "model_source.relogin_needed"].map((type) => eventsOf(server, type).length),
    [1, 2],
  );
  assert.deepEqual(
    (await sourcesOf(server.owner)).map(({ kind, model }) => [kind, model]),
    [["anthropic_compatible", "claude-sonnet-4-5"]],
  );
  const swaps = async () => (await dataOf(server.owner.get<DefaultsView>(DEFAULTS))).retired_swaps.length;
  assert.equal(await swaps(), 1);
  await dataOf(server.owner.put(`${PROVIDERS}/a`, { model: "claude-opus-4-1" }));
  // Choosing a model by hand clears the note about the automatic swap.
  assert.equal(await swaps(), 0);
});
