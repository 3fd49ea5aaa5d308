/*
 * Tests recording and replaying over the whole path and on their own. The first test runs the
 * adapter against a started runtime and shop, stops the runtime and repeats the same calls from
 * the cassette. The second uses a scripted `fetch` to pin down which requests count as equal and
 * in what order their answers come.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  CassetteMissError,
  createRecordingFetch,
  createReplayFetch,
  SecretRegistry,
} from "@plenvaro/connect-adapter/testing";
import { ADAPTER_STATE_FORM, RevevConnectorAdapter } from "@plenvaro/connect-adapter";
import type { JsonFile } from "@plenvaro/core";
import { startRuntime, startShopify } from "@plenvaro/connect-runtime/testing";

const NOW = "2026-01-01T00:00:00.000Z";

/**
 * Keeps the state in a variable, so each adapter starts from the initial state and leaves no file
 * behind.
 */
function inMemory<Value>(initial: Value): JsonFile<Value> {
  let current = initial;
  return { read: () => current, write: (value) => void (current = value) };
}

function adapterWith(fetchImpl: typeof fetch, baseUrl: string, adminToken: string) {
  return new RevevConnectorAdapter({
    baseUrl: () => baseUrl,
    adminTokenEnv: "ADMIN",
    env: { ADMIN: adminToken },
    stateFile: inMemory(ADAPTER_STATE_FORM.initial),
    clock: { now: () => NOW },
    eventSink: { emit: () => {} },
    workspaceId: "ws_x",
    fetchImpl,
  });
}

/** What a feature would ask. */
async function readMarkets(adapter: RevevConnectorAdapter): Promise<unknown> {
  const token = await adapter.mintToken("asg_1", "role-read");
  return (await adapter.execute("shopify.ws_read_markets", {}, { token })).data;
}

test("what was recorded over the real runtime is replayed without it, and holds no secret", async (t) => {
  const shopify = await startShopify(t);
  const runtime = await startRuntime(t, { origins: shopify.origins });
  const secrets = new SecretRegistry();
  // Registered before the first request, so that the token is already replaced in the first
  // recorded key. The placeholder returned here later serves as the admin token of the replaying
  // adapter.
  const admin = secrets.register(runtime.adminToken, "admin_token");
  const recorder = createRecordingFetch({ base: fetch, secrets, now: () => NOW });
  const live = adapterWith(recorder.fetch, runtime.url, runtime.adminToken);
  const [{ domain, token: apiKey } = { domain: "", token: "" }] = shopify.shops;
  // The connection is made outside the recorder, so this request with the API key isn't part of
  // the cassette.
  await runtime.admin("POST", "/api/connections", {
    service: "shopify",
    connectionName: "default",
    authType: "api_key",
    fields: { shopDomain: domain, apiKey },
  });
  const markets = await readMarkets(live);
  assert.match(JSON.stringify(markets), /"DE"/);
  const cassette = recorder.cassette();
  // With the runtime gone, the replay below can't get an answer from it by accident.
  await runtime.kill();

  const kept = JSON.stringify(cassette);
  // The prefix `rvc_` also finds tokens that the runtime minted during the run and the test never
  // held itself.
  for (const secret of [runtime.adminToken, apiKey, "rvc_"]) assert.ok(!kept.includes(secret), secret);
  assert.equal(cassette.placeholders.admin_token, admin);
  // The address stays the same although nothing answers there: the key holds the path but not the
  // host.
  const replayed = adapterWith(createReplayFetch(cassette), runtime.url, admin);
  assert.deepEqual(await readMarkets(replayed), markets);
  await assert.rejects(createReplayFetch(cassette)(`${runtime.url}/api/other`), CassetteMissError);
});

test("repeated requests are answered in their order, whatever the order of their query", async () => {
  const answers = ["1", "2"];
  // Ignores the request and hands out `1`, then `2`, so a replayed body tells which recording it
  // came from.
  const base = async () => new Response(answers.shift());
  const recorder = createRecordingFetch({ base, secrets: new SecretRegistry(), now: () => NOW });
  await recorder.fetch("http://a/x?b=2&a=1&a=0");
  // The other place of `b` and the lower-case method must lead to the same key as the request
  // before.
  await recorder.fetch("http://a/x?a=1&a=0&b=2", { method: "get" });
  const replay = createReplayFetch(recorder.cassette());
  const seen = [];
  // The third round goes beyond the two recordings and gets the last answer again.
  for (let count = 0; count < 3; count++) seen.push(await (await replay("http://a/x?a=1&b=2&a=0")).text());
  assert.deepEqual(seen, ["1", "2", "2"]);
  // Swapping the two values of `a` makes another request, since their order is kept in the key.
  await assert.rejects(replay("http://a/x?a=0&a=1&b=2"), CassetteMissError);
});
