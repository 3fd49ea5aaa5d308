/*
 * Tests what a token may reach and what the runtime refuses, from calls with the wrong kind of
 * token to credentials that a shop rejects and starts with bad settings. Most checks compare the
 * code of a refusal, because several limits can stop the same call and the code tells which one
 * did. The last test fixes the order of two overlapping requests with promises, so that it doesn't
 * depend on timing.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { SHOPIFY_READS } from "@plenvaro/connect-adapter";
import type { Action } from "@plenvaro/connect-runtime";
import { startRuntime, startShopify } from "@plenvaro/connect-runtime/testing";
import { connectionsOf, connectShop, tokenFor } from "./runtime-kit.ts";

const MUTATION = { query: "mutation { productDelete(input: {}) { deletedProductId } }" };

test("a token reaches its own connections, with the documents it may run, until it is deleted", async (t) => {
  // The shops differ in their country, which shows whose data came back, and the second grants
  // only read_markets, so that a read can fail at the shop itself.
  const shopify = await startShopify(t, [{ countries: ["DE"] }, { countries: ["FR"], scopes: ["read_markets"] }]);
  const runtime = await startRuntime(t, { origins: shopify.origins });
  const [one, two] = shopify.shops;
  assert.ok(one && two);
  const [a, b] = [await connectShop(runtime, one, "default--a"), await connectShop(runtime, two, "default--b")];
  const allowedDocuments = SHOPIFY_READS.map(({ document }) => document);
  const { id, token } = await tokenFor(runtime, a, { allowedActions: ["shopify.graphql"], allowedDocuments });
  // The key is left out altogether when none is given, so that a call without one can be tested.
  const ask = (input: object, connection = a, key?: string) =>
    runtime.execute("shopify.graphql", { ...input }, { token, connection, ...(key && { key }) });

  for (const query of allowedDocuments) {
    const { status, data } = await ask({ query });
    // GraphQL reports errors in a member beside "data", so a lone "data" shows that the document
    // ran without any.
    assert.deepEqual([status, Object.keys(data as object)], [200, ["data"]]);
  }
  assert.match(JSON.stringify((await ask({ query: allowedDocuments[0] })).data), /"DE"/);
  // A connection outside the token's scope is answered as if it didn't exist.
  assert.equal((await ask({ query: allowedDocuments[0] }, b)).code, "connection_not_found");
  assert.equal((await ask({ query: "query { shop { name } }" })).code, "action_not_allowed");
  // The key is given so that only the limit on documents can refuse this. Without a key, a
  // mutation may be refused for that alone, as with the other token below.
  assert.equal((await ask(MUTATION, a, "key")).code, "action_not_allowed");

  // This token names its connection by connection name, while the calls below use the id. It also
  // has no limit on documents.
  const all = await tokenFor(runtime, "default--b");
  const asB = (input: object, key?: string) =>
    runtime.execute("shopify.graphql", { ...input }, { token: all.token, connection: b, ...(key && { key }) });
  // The token allows this document, but the shop's own scopes don't. The shop's refusal arrives in
  // the data of the answer.
  assert.match(JSON.stringify((await asB({ query: allowedDocuments[1] })).data), /Access denied/);
  assert.equal((await asB(MUTATION)).code, "idempotency_key_required");
  assert.equal((await asB(MUTATION, "key")).status, 200);

  assert.equal((await runtime.admin("DELETE", `/api/runtime-tokens/${id}`)).status, 200);
  // The second deletion finds nothing, and the token is refused from then on.
  assert.equal((await runtime.admin("DELETE", `/api/runtime-tokens/${id}`)).status, 404);
  assert.equal((await ask({ query: allowedDocuments[0] })).code, "unauthenticated");
});

test("without a token of the right kind nothing is told", async (t) => {
  const shopify = await startShopify(t);
  const runtime = await startRuntime(t, { origins: shopify.origins });
  // Also before any runtime token exists.
  assert.equal((await runtime.admin("GET", "/v1/providers")).status, 401);
  // A token can be minted for a connection that doesn't exist. It may run nothing, yet it can read
  // the lists of providers and actions, and still doesn't open the admin paths.
  const { token } = await tokenFor(runtime, "none", { allowedActions: ["no.action"], blockedActions: ["*"] });
  assert.equal((await runtime.ask("GET", "/api/connections", token)).status, 401);
  assert.equal((await runtime.ask("GET", "/api/connections", "")).status, 401);

  const services = (await runtime.ask<{ service: string }[]>("GET", "/v1/providers?service=gmail&service=meta", token))
    .data;
  assert.deepEqual(
    services.map(({ service }) => service),
    ["gmail", "meta"],
  );
  const actions = (await runtime.ask<Action[]>("GET", "/v1/actions?service=gmail", token)).data;
  assert.equal(actions.find(({ id }) => id === "gmail.send_message")?.inputSchema.type, "object");
  assert.equal((await runtime.execute("gmail.get_profile", {}, { token })).code, "action_not_allowed");

  const short = await tokenFor(runtime, "x", { expiresInSeconds: 1 });
  // The wait is 50 ms longer than the token's life of one second.
  await new Promise((resolve) => setTimeout(resolve, 1_050));
  assert.equal((await runtime.ask("GET", "/v1/providers", short.token)).status, 401);
});

test("typed credentials are tried first, and a shop's address can lead nowhere else", async (t) => {
  const shopify = await startShopify(t);
  const runtime = await startRuntime(t, { origins: shopify.origins });
  const [shop] = shopify.shops;
  assert.ok(shop);
  // Gives only the code of the answer, which is undefined when the connection was made.
  const connect = async (fields: object, more = {}) =>
    (
      await runtime.admin("POST", "/api/connections", {
        service: "shopify",
        connectionName: "x",
        authType: "api_key",
        fields,
        ...more,
      })
    ).code;
  const good = { apiKey: shop.token, shopDomain: shop.domain };
  // The text ends like a shop's domain, but in a URL the host would be evil.test and the rest a
  // path.
  assert.equal(await connect({ ...good, shopDomain: "evil.test/x.myshopify.com" }), "invalid_input");
  assert.equal(await connect({ ...good, apiKey: " " }), "invalid_input");
  assert.equal(await connect({ ...good, apiKey: "shpat_wrong" }), "invalid_input");
  // Good credentials don't help when the connect request they name is unknown.
  assert.equal(await connect(good, { requestId: "creq_unknown" }), "not_found");
  // None of the four refused attempts left a connection behind.
  assert.deepEqual(await connectionsOf(runtime), []);
  assert.equal(await connect(good), undefined);
  const [{ profile } = { profile: {} }] = await connectionsOf(runtime);
  assert.deepEqual(profile, { accountId: shop.domain, displayName: shop.name, grantedScopes: shop.scopes });
});

test("the runtime doesn't start without its secrets, or with another key", async (t) => {
  const runtime = await startRuntime(t);
  const wrong: Record<string, string>[] = [
    { REVEV_CONNECT_ADMIN_TOKEN: "" },
    { REVEV_CONNECT_ENCRYPTION_KEY: "short" },
    { REVEV_CONNECT_ENCRYPTION_KEY: "0".repeat(64) },
  ];
  for (const env of wrong) {
    // The runtime is running at first, so it has to be stopped before each start. After a refused
    // start, kill is called on one that has already ended.
    await runtime.kill();
    await assert.rejects(runtime.start(env), /ended with 78/);
  }
});

test("credentials that are replaced while the old ones are refused stay good", async (t) => {
  const shopify = await startShopify(t);
  const runtime = await startRuntime(t, { origins: shopify.origins });
  const [shop] = shopify.shops;
  assert.ok(shop);
  const id = await connectShop(runtime, shop, "x");
  const { token } = await tokenFor(runtime, id);
  // The shop changes its token while the runtime still holds the old one, so the next read starts
  // with credentials that the shop no longer takes.
  shop.token = "the-next-token";
  const [refused, replaced] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // Tells the test that the hook was reached, then holds it there until the new credentials are
  // stored.
  shopify.hold = () => {
    refused.resolve();
    return replaced.promise;
  };
  const reading = runtime.execute("shopify.graphql", { query: "query { shop { name } }" }, { token });
  // Without this wait, the new credentials could be stored before the read used the old ones, and
  // the overlap would never happen.
  await refused.promise;
  await connectShop(runtime, shop, "x");
  replaced.resolve();
  assert.equal((await reading).status, 200);
  // The refusal belonged to the old credentials, so it must not mark the connection that now holds
  // the new ones.
  assert.equal((await connectionsOf(runtime))[0]?.configured, true);
});
