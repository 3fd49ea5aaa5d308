/*
 * Drives a subscription account through sign-in, use, expiry and sign-out, with a local fake that
 * plays both the account's sign-in pages and its model endpoint. The server finds the fake through
 * environment settings, so they have to be in place before it starts. A sign-in belongs to one
 * person: later calls carry that person's token, and the tests tell people apart by the
 * authorization header the fake received. The rest covers what happens when a subscription can't
 * serve a call: another source, the next model in the chain, or a swap for a model that is gone.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { SubscriptionView } from "@plenvaro/api";
import { type ModelServerOptions, startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import { models } from "../../src/models/feature.ts";
import { addModelSource, type Client, dataOf, startTestServer, until } from "../../src/testing/index.ts";
import { Chat } from "../assistant/chat-kit.ts";
import { openMatter, settled } from "../runs/run-kit.ts";
import { ask, filesHolding, metaOf, modelsOf } from "./models-kit.ts";

const PATH = "/v1/models/subscription";
const viewOf = (client: Client) => dataOf(client.get<SubscriptionView>(PATH));

/**
 * The fake has to run first, since its addresses become the server's settings. `script` is spread
 * last, so a test can replace the default answer or put other answers before it.
 */
async function startWithSubscription(t: TestContext, script: ModelServerOptions = {}) {
  const peer = await startModelServer({ otherwise: { text: "subscribed" }, ...script });
  t.after(() => peer.close());
  const { settings } = peer.account;
  const env = {
    PLENVARO_CHATGPT_BASE_URL: settings.baseUrl,
    PLENVARO_CHATGPT_AUTHORIZE_URL: settings.authorizeUrl,
    PLENVARO_CHATGPT_TOKEN_URL: settings.tokenUrl,
    PLENVARO_CHATGPT_REDIRECT_URI: settings.redirectUri,
    PLENVARO_CHATGPT_CLIENT_ID: settings.clientId,
  };
  return { peer, server: await startTestServer(t, { env }) };
}

/** As from a browser on another machine: the person pastes the address at which it ended. */
async function signIn(client: Client): Promise<void> {
  const { sign_in } = await dataOf(client.post<SubscriptionView>(`${PATH}/sign-in`));
  // The redirect isn't followed: its location is the address a person would paste. Following it
  // would let the callback finish the sign-in by itself, as the restart test below does.
  const page = await fetch(sign_in?.url ?? "", { redirect: "manual" });
  const view = await dataOf(client.post<SubscriptionView>(`${PATH}/answer`, { value: page.headers.get("location") }));
  assert.equal(view.signed_in, true);
  // Signing in and refreshing the models don't count as model requests at the peer, so tests can
  // still expect zero requests after this.
  await dataOf(client.post(`${PATH}/models/refresh`));
}

test("without its settings the subscription is unavailable", async (t) => {
  const { owner } = await startTestServer(t);
  assert.equal((await viewOf(owner)).available, false);
  // The message has to name the settings' prefix, so that whoever runs the server can tell what to
  // set.
  assert.match((await owner.post(`${PATH}/sign-in`)).error?.message ?? "", /PLENVARO_CHATGPT_/);
});

test("signing in makes a source that outlasts a restart, sealed, and signing out ends it", async (t) => {
  const { server, peer } = await startWithSubscription(t);
  const { owner } = server;
  const { sign_in } = await dataOf(owner.post<SubscriptionView>(`${PATH}/sign-in`));
  // Here the redirect is followed to the server's own callback, so no answer is posted. The
  // callback finishes apart from this request, hence the polling on the next line.
  await (await fetch(sign_in?.url ?? "")).text();
  await until(async () => (await viewOf(owner)).signed_in);
  await server.restart();
  assert.equal((await ask(server)).text, "subscribed");
  // Takes the token the server really sent, without its "Bearer " prefix, and expects no file to
  // contain it in the clear.
  assert.deepEqual(filesHolding(server, peer.requests[0]?.headers.authorization?.slice("Bearer ".length) ?? ""), []);

  peer.account.revoke();
  // `expired` tells an account that was signed in and then revoked from one that never was, which
  // gives `sign_in` further down.
  await assert.rejects(ask(server), { code: "unauthenticated", details: { subscription: "expired" } });
  await dataOf(owner.delete(PATH));
  assert.equal((await modelsOf(server)).configured(), false);
  // The restart shows that the sign-out was stored and the account doesn't come back from disk.
  await server.restart();
  assert.equal((await viewOf(owner)).signed_in, false);
});

test("signing out cancels a sign-in that is running", async (t) => {
  const { owner } = (await startWithSubscription(t)).server;
  await dataOf(owner.post(`${PATH}/sign-in`));
  await dataOf(owner.delete(PATH));
  // With the sign-in cancelled there is no open question, so even a value that arrives late is
  // turned down for that reason and not for its content.
  assert.match(
    (await owner.post(`${PATH}/answer`, { value: "late" })).error?.message ?? "",
    /现在没有在等你回答的问题/,
  );
});

test("a subscription serves its own person, and calls that name nobody when it is the owner's", async (t) => {
  const { server, peer } = await startWithSubscription(t);
  const { owner } = server;
  const colleague = await server.addPerson();
  // The owner's call data with the person taken out, as for work that runs in nobody's name.
  const nobody = { meta: { ...metaOf(owner), person_id: undefined } };
  const refusal = { code: "unauthenticated", details: { subscription: "sign_in" } };
  const subscription = await server.inside.shared(models).subscription();

  // At this point the colleague's is the only subscription. Neither the owner nor a call without a
  // person may borrow it, which is why both are refused.
  await signIn(colleague);
  await assert.rejects(ask(server, owner), refusal);
  await assert.rejects(ask(server, owner, nobody), refusal);
  await assert.rejects(subscription.nativeSearch(owner.person_id, { query: "q" }), {
    code: "WEB_PROVIDER_CREDENTIAL_MISSING",
  });
  assert.deepEqual([peer.requests.length, (await modelsOf(server)).chatChoices(owner.person_id)], [0, []]);
  // This search is the first request to reach the peer, so the list of headers below skips its
  // first entry.
  assert.equal((await subscription.nativeSearch(colleague.person_id, { query: "q" })).text, "subscribed");

  await signIn(owner);
  await ask(server, colleague);
  await ask(server, owner);
  await ask(server, owner, nobody);
  // The requests come in the order of the calls: search, colleague, owner, nobody. The last two
  // share one token, so a call without a person uses the owner's subscription.
  const [, colleagues, owners, nobodys] = peer.requests.map(({ headers }) => headers.authorization);
  assert.notEqual(colleagues, owners);
  assert.equal(nobodys, owners);
});

test("colleagues who have no subscription don't put the owner's to rest", async (t) => {
  const { server } = await startWithSubscription(t);
  const colleague = await server.addPerson();
  await signIn(server.owner);
  await addModelSource(t, server.owner, { otherwise: { text: "by key" } });
  // The subscription becomes everyone's default, so the colleague's calls start at a source that
  // can't serve them and move on to the one with a key.
  await dataOf(server.owner.put("/v1/models/defaults", { default: "openai-codex" }));
  // Four misses in a row, to show that one person's missing subscription isn't held against the
  // source: the owner's next ask still gets it.
  for (let call = 0; call < 4; call += 1) assert.equal((await ask(server, colleague)).text, "by key");
  assert.equal((await ask(server)).text, "subscribed");

  // After the first two lines the answer must be the only one left. A line about switching sources
  // would make the comparison fail.
  const [, , ...lines] = await settled(colleague, (await openMatter(colleague, "在吗")).id);
  assert.deepEqual(
    lines.map(({ text }) => text),
    ["by key"],
  );
  const turn = await (await Chat.open(colleague)).say("在吗");
  assert.deepEqual([turn.text, turn.all("notice")], ["by key", []]);
});

test("the default moves down its chain when the account can't use a model", async (t) => {
  // Just the first call is answered with the error; later ones get the default text.
  const { server } = await startWithSubscription(t, { answers: [{ status: 400, message: "model_not_found" }] });
  await signIn(server.owner);
  const [best, next] = (await viewOf(server.owner)).models.map(({ id }) => id);
  // The failing call isn't repeated with another model. It only teaches the server to start the
  // next call one step down.
  await assert.rejects(ask(server));
  assert.equal((await ask(server)).model.model, next);
  const { default_fallback } = await viewOf(server.owner);
  assert.deepEqual([default_fallback?.from, default_fallback?.to], [best, next]);
  await server.moveClock(60_000);
  assert.deepEqual((await viewOf(server.owner)).default_fallback, default_fallback);
  // A minute later the fallback still stands. After another day it has lapsed and the best model
  // is tried again.
  await server.moveClock(24 * 3_600_000);
  assert.equal((await ask(server)).model.model, best);
});

test("the catalogue takes listed and hand-added models, and a chosen one that goes is swapped", async (t) => {
  const { server, peer } = await startWithSubscription(t, { models: ["gpt-6"] });
  const { owner } = server;
  await signIn(owner);
  const add = async (model: string) =>
    (await owner.post<{ already: boolean } | undefined>(`${PATH}/models`, { model })).data?.already;
  // The calls run in order and build on each other: the padded name is trimmed and new, the same
  // name without spaces is then known, "gpt-6" came from the account's list, and a name with a
  // space inside is an error without data.
  assert.deepEqual(
    [await add(" gpt-6.1-terra "), await add("gpt-6.1-terra"), await add("gpt-6"), await add("a b")],
    [false, true, true, undefined],
  );
  await dataOf(owner.put(`${PATH}/model`, { model: "gpt-6" }));
  assert.equal((await ask(server)).model.model, "gpt-6");

  peer.models = [];
  // With outbound traffic halted the refresh reports itself as skipped instead of failing, so the
  // emptied list isn't taken over until the second refresh.
  await dataOf(owner.put("/v1/halt", { scope: "outbound", on: true }));
  assert.deepEqual(await dataOf(owner.post(`${PATH}/models/refresh`)), { ok: false, skipped: true });
  await dataOf(owner.put("/v1/halt", { scope: "outbound", on: false }));
  await dataOf(owner.post(`${PATH}/models/refresh`));
  assert.deepEqual(
    (await viewOf(owner)).retired_swaps.map(({ from, to }) => [from, to]),
    [["gpt-6", (await viewOf(owner)).models[0]?.id]],
  );
  // Choosing a model by hand settles the matter, and the note about the swap goes away.
  const chosen = await dataOf(owner.put<SubscriptionView>(`${PATH}/model`, { model: "gpt-6.1-terra" }));
  assert.deepEqual(chosen.retired_swaps, []);
});
