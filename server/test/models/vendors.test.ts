/*
 * Checks the sources that need treatment of their own: the cloud paid by credits, an account
 * signed in by token, a Google key, and a vendor's price page. Fixed hosts are replaced by
 * catching `fetch`, other sources by a local fake server. The cloud and the account are first
 * saved as ordinary sources and then given their real kind in the settings, so that step has to
 * come before the first ask. The tests then compare what the caller gets with the requests,
 * events, files and prices left behind.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { test, type TestContext } from "node:test";
import type { ChatFacts, ModelChoice, PriceCatalogView } from "@plenvaro/api";
import { type DecisionRequest, sourceFallbackOffOf } from "@plenvaro/model-gateway";
import { ONE_PIXEL_PNG, startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import { startModelServer as startMessagesServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { RATE_CARD_FILE } from "../../src/models/files.ts";
import type { ProviderConfig } from "../../src/models/settings/settings-document.ts";
import { addModelSource, dataOf, type InProcessServer, startTestServer } from "../../src/testing/index.ts";
import { Chat } from "../assistant/chat-kit.ts";
import { ask, DEFAULTS, eventsOf, filesHolding, metaOf, modelsOf, PROVIDERS } from "./models-kit.ts";

/** No route makes a source of the cloud or of an account: they come from signing in. */
async function turnInto(server: InProcessServer, id: string, kind: ProviderConfig["kind"]): Promise<void> {
  const { settings } = await modelsOf(server);
  // Copies the one source with its new kind and passes the others through. An id that matches no
  // source changes nothing and raises no error.
  const providers = settings.read().providers.map((source) => (source.id === id ? { ...source, kind } : source));
  settings.write({ ...settings.read(), providers });
}

/** Some sources are known by their host. What is sent there goes to `answer` instead. */
function standInFor(t: TestContext, origin: string, answer: (path: string, init?: RequestInit) => Promise<Response>) {
  // The real `fetch` has to be kept before the mock replaces it, or passing a request on would
  // call the mock again without end. The mock ends with the test.
  const send = fetch;
  t.mock.method(globalThis, "fetch", (url: string, init?: RequestInit) =>
    String(url).startsWith(origin) ? answer(url.slice(origin.length), init) : send(url, init),
  );
}

const isSpam = (server: InProcessServer): DecisionRequest => ({
  purpose: "triage",
  meta: metaOf(server.owner),
  input: [{ type: "text", text: "Buy now" }],
  questions: [{ id: "spam", kind: "noul", prompt: "Spam?" }],
});

test("the cloud stands in only when allowed, decides and draws, and tells when its credits are gone", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  await addModelSource(t, owner, { source: { api_key: "sk-rejected" } });
  const cloud = await addModelSource(t, owner, { id: "cloud", otherwise: { text: "on credits" } });
  await turnInto(server, "cloud", "plenvaro_cloud");
  // The first source rejects its key and the cloud isn't allowed to step in, so the error has to
  // say both that the fallback is off and why it was needed.
  await assert.rejects(ask(server), (error) => sourceFallbackOffOf(error)?.reason === "auth");
  assert.equal(cloud.requests.length, 0);

  await dataOf(owner.put(DEFAULTS, { fallback_to_cloud: true }));
  assert.match((await ask(server)).switch_message ?? "", /这一轮用Plenvaro积分$/);
  const gateway = (await modelsOf(server)).gateway();
  assert.equal((await gateway.decide(isSpam(server))).route, "cloud");
  assert.equal((await gateway.images.generate({ prompt: "A maple", meta: metaOf(owner) })).images.length, 1);
  // The provider's message quotes the key itself. It must come out redacted in the error, and the
  // key must not turn up in a file either.
  cloud.answers.push({ status: 402, json: { message: `no credits for ${cloud.apiKey}` } });
  await assert.rejects(ask(server), { code: "budget_exhausted", message: /^no credits for \[redacted/ });
  assert.deepEqual(filesHolding(server, cloud.apiKey), []);
});

test("the cloud's models show their rates from the cached price list, unless that is damaged", async (t) => {
  const server = await startTestServer(t);
  const cloud = await addModelSource(t, server.owner, {
    source: { model: "base", models: ["base", "large", "unlisted"] },
  });
  await turnInto(server, "local", "plenvaro_cloud");
  const models = [
    { model: "base", in: 1, out: 2, cached: 0.1 },
    { model: "large", in: 3, out: 6 },
  ];
  // The null entry is there to be skipped: one bad entry must not cost the good one its rates.
  const entries = [null, { capability: "ai.chat", credits_per_unit: 1, models }];
  const pricing = { entries, as_of: "2026-03-01" };
  // The file is written under a running server and read again for each request, so no restart is
  // needed. The result is the base rate followed by one price per model.
  const shownWith = async (text: string) => {
    writeFileSync(server.inside.pathOf(RATE_CARD_FILE), text);
    const { choices, rate_base } = await dataOf(server.owner.get<ChatFacts>("/v1/assistant/models"));
    return [rate_base, ...choices.map(({ price }: ModelChoice) => price)];
  };
  const cached = (catalog: object) => JSON.stringify({ fetched_at: "2026-03-01T00:00:00Z", catalog });

  // "large" lists no cached rate, so cached input costs its full 3. Its multiplier compares it
  // with the base model: 3 / 1, and likewise 6 / 2, is 3. The unlisted model has no price at all.
  assert.deepEqual(await shownWith(cached({ pricing, topup_tiers: { tiers: [] } })), [
    { model: "base" },
    { kind: "credits", in: 1, out: 2, cached: 0.1, multiplier: 1 },
    { kind: "credits", in: 3, out: 6, cached: 3, multiplier: 3 },
    undefined,
  ]);
  cloud.answers.push({ text: "ok", usage: { input: 1000, cached: 200, output: 100 } });
  // (800 × 1 + 200 × 0.1 + 100 × 2) / 1000 = 1.02, so the rates count credits per thousand tokens.
  assert.equal((await (await Chat.open(server.owner)).say("hi")).all("answer")[0]?.answer.credits, 1.02);
  // A list without its top-up tiers, broken JSON and a bare null are treated alike: base rate and
  // prices all go missing, while the route still answers.
  for (const text of [cached({ pricing }), "{", "null"]) assert.deepEqual((await shownWith(text)).filter(Boolean), []);
});

test("an account answers with its token on the Messages wire, and asks for a new sign-in when that fails", async (t) => {
  // The answers are used in order, so the first ask succeeds and the second finds the token
  // expired.
  const peer = await startMessagesServer({ answers: [{ text: "signed in" }, { status: 401, message: "expired" }] });
  t.after(() => peer.close());
  const server = await startTestServer(t, { env: { QUORVANE_BASE_URL: peer.baseURL } });
  const source = { kind: "quorvane", base_url: peer.baseURL, api_key: peer.accountToken };
  await dataOf(server.owner.put(`${PROVIDERS}/account`, source));
  await turnInto(server, "account", "quorvane_account");
  assert.equal((await ask(server)).text, "signed in");
  // The token is stored in the place of an API key, but for this kind it travels in a header of
  // its own.
  assert.equal(peer.requests[0]?.headers["x-kiv-auth-token"], peer.accountToken);
  // To the caller it is a source that can't be reached for now; the call to sign in again goes out
  // as a separate event.
  await assert.rejects(ask(server), { code: "provider_unavailable" });
  assert.equal(eventsOf(server, "model_source.relogin_needed").length, 1);
});

test("a Google key decides and draws at Google's own API, and both are booked", async (t) => {
  // One answer for the decision and one for the picture, so the two calls below must keep this
  // order.
  const answers = [{ text: '{"answers":{"spam":{"noul":true}}}' }, { images: [ONE_PIXEL_PNG] }];
  const peer = await startModelServer({ answers });
  t.after(() => peer.close());
  const origin = "https://generativelanguage.googleapis.com";
  // The peer's address doesn't begin with Google's origin, so this inner `fetch` passes through
  // the mock to the real one.
  standInFor(t, origin, (path, init) => fetch(peer.origin + path, init));
  const server = await startTestServer(t);
  const source = { base_url: `${origin}/v1beta/openai`, model: "gemini-2.5-pro", api_key: peer.apiKey };
  await dataOf(server.owner.put(`${PROVIDERS}/g`, source));
  const gateway = (await modelsOf(server)).gateway();
  // The model's `true` comes back as a `yes` of 1. Only the fields named here are compared.
  assert.partialDeepStrictEqual(await gateway.decide(isSpam(server)), { route: "own_google", answers: [{ yes: 1 }] });
  await gateway.images.generate({ prompt: "A maple", meta: metaOf(server.owner) });
  const { groups } = await (await modelsOf(server)).desk.usage({});
  // The source was saved without prices, yet both calls cost something. They land in separate
  // groups although no grouping was asked for.
  assert.equal(groups.filter(({ cost_base }) => cost_base > 0).length, 2);
});

test("a refresh takes a vendor's page into the budget's prices, which outlast a restart and a dead page", async (t) => {
  // Each refresh takes one page from the list: first a good one, then a 503. A further request
  // would get a network error.
  const pages = [new Response('[[0,"gpt-4o"],[0,3],[0,1.5],[0,12]]'), new Response("", { status: 503 })];
  standInFor(t, "https://platform.openai.com", async () => pages.shift() ?? Response.error());
  const server = await startTestServer(t);
  const { owner } = server;
  await dataOf(owner.put(`${PROVIDERS}/o`, { base_url: "https://api.openai.com/v1", model: "gpt-4o", api_key: "k" }));
  const refresh = () => dataOf(owner.post("/v1/models/prices/refresh"));
  assert.partialDeepStrictEqual(await refresh(), { vendors: [{ ok: true }], updated_providers: ["o"] });
  await server.restart();
  assert.partialDeepStrictEqual(await refresh(), { vendors: [{ ok: false }] });
  // The page's row reads input 3, cached 1.5, output 12. These values survive both the restart and
  // the failed refresh, which only leaves its reason with the vendor.
  const price = (await modelsOf(server)).priceOf({ provider: "o", model: "gpt-4o" });
  assert.deepEqual(price, { in: 3, out: 12, cached: 1.5 });
  const { vendors } = await dataOf(owner.get<PriceCatalogView>("/v1/models/prices"));
  assert.match(vendors.find(({ id }) => id === "openai")?.last_refresh?.reason ?? "", /HTTP 503/);
});
