import assert from "node:assert/strict";
import { test } from "node:test";
import type { ConnectableService, ConnectionRow } from "@plenvaro/api/routes/connections/connections";
import { startShopify } from "@plenvaro/connect-runtime/testing";
import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { dataOf, until } from "@plenvaro/server/testing";
import { profile } from "../../src/onboarding/profile/feature.ts";
import { brandConnections, connectShop, startWorld } from "./connections-kit.ts";

test("two brands that connect a shop each read their own, and find nothing of the other's", async (t) => {
  const shopify = await startShopify(t, [{ name: "Lamps" }, { name: "Chairs", countries: ["FR"] }]);
  const { server, owner } = await startWorld(t, [shopify]);
  const other = await server.addBrand();
  // The same shop is connected twice on purpose: the list below must still hold a single row for
  // it.
  await connectShop(owner, shopify, 0);
  const lamps = await connectShop(owner, shopify, 0);
  const chairs = await connectShop(other, shopify, 1);
  // An alias is unique within a brand and not across brands, so both get "default".
  assert.deepEqual([lamps.alias, chairs.alias], ["default", "default"]);

  const listed = async (who: typeof other) =>
    (await dataOf(who.get<ConnectionRow[]>("/v1/connections"))).map(({ id }) => id);
  assert.deepEqual([await listed(server.owner), await listed(other)], [[lamps.id], [chairs.id]]);
  // The brand's own check comes first and shows that the route works; the 404s after it are then
  // due to the brand alone.
  assert.partialDeepStrictEqual(await dataOf(other.post(`/v1/connections/${chairs.id}/check`)), { ok: true });
  assert.equal((await other.post(`/v1/connections/${lamps.id}/check`)).status, 404);
  assert.equal((await other.delete(`/v1/connections/${lamps.id}`)).status, 404);

  const reads = await brandConnections(server, other.workspace_id);
  const token = await reads.connect.mintToken(other.assignment_id, "role-read");
  // No connection is named, so the token's brand decides which shop is read. Only Chairs was given
  // FR, which makes the match below proof of the right shop.
  const markets = await reads.connect.execute("shopify.ws_read_markets", {}, { token });
  assert.match(JSON.stringify(markets.data), /"FR"/);
  // Naming the other brand's connection outright doesn't widen the token: it is as if that id
  // didn't exist.
  await assert.rejects(reads.connect.execute("shopify.ws_read_markets", {}, { token, connection: lamps.id }), {
    code: "not_found",
  });
});

test("the runtime itself holds a role's token to its reads, and to its assignment's life", async (t) => {
  const shopify = await startShopify(t);
  const { server, runtime, owner } = await startWorld(t, [shopify]);
  const { id: connection } = await connectShop(owner, shopify);
  const colleague = await server.addPerson({ role_id: "dtc.store" });
  const { connect } = await brandConnections(server);
  const token = await connect.mintToken(colleague.assignment_id, "role-read");

  // This goes straight to the runtime, past the checks in connect, so a refusal here is the
  // runtime's own.
  const ask = (query: string) => runtime.execute("shopify.graphql", { query }, { token, connection, key: "k" });
  // The harmless query is refused with the same code as the mutation, so it is the action that is
  // barred and not the text of the query.
  const codes = [await ask("mutation { productDelete }"), await ask("query { shop { name } }")].map(({ code }) => code);
  assert.deepEqual(codes, ["action_not_allowed", "action_not_allowed"]);
  // Through connect the same call throws, with the server's own code and message, where the
  // runtime returned a code.
  await assert.rejects(connect.execute("shopify.graphql", { query: "query { shop { name } }" }, { token }), {
    code: "forbidden",
    message: /只开放核对过的读口/,
  });
  await assert.rejects(connect.execute("shopify.proxy", {}, { token }), {
    message: "role-read token 禁 proxy（allowed_proxies 为空）",
  });

  await dataOf(server.owner.post(`/v1/org/assignments/${colleague.assignment_id}/revoke`));
  // The tokens are withdrawn apart from the answer to the revoke, so the event has to be awaited
  // or the 401 below would be a race.
  await server.waitForEvent("connect.tokens_revoked");
  assert.equal((await runtime.ask("GET", "/v1/providers", token)).status, 401);
  const { tokens } = await brandConnections(server);
  // Besides the old token's end, no new one may be had for a revoked assignment.
  await assert.rejects(tokens.tokenFor(colleague.assignment_id, "role-read"), { code: "forbidden" });
});

test("a shop's token is renewed before it runs out, and a shop that the runtime lost is made anew", async (t) => {
  const shopify = await startShopify(t, [{ countries: ["FR", "DE"] }]);
  const { server, runtime, owner } = await startWorld(t, [shopify]);
  // A function, so that each poll looks the profile up again and doesn't hold on to an old one.
  const brandProfile = () => server.inside.shared(profile).of(server.owner.workspace_id);
  // The US market gives the shop something to replace: "DE,FR" can then only come from the
  // connected shop's countries. The comparison sorts them, so their order is free.
  brandProfile().saveForm({ markets: ["US"], markets_source: { from: "site", at: server.now() } });
  const first = await connectShop(owner, shopify);
  await until(() => brandProfile().brandProfile().markets?.toSorted().join() === "DE,FR");

  // The clock stops at 23 hours 50 minutes. The second trade must have happened by then, so a
  // renewal that waits for the full day fails here.
  await server.advance(DAY_MS - 10 * MINUTE_MS);
  await until(() => shopify.trades === 2);
  assert.partialDeepStrictEqual(await dataOf(owner.post(`/v1/connections/${first.id}/check`)), { ok: true });

  // The connection is deleted in the runtime behind the server's back.
  await runtime.admin("DELETE", `/api/connections/${first.id}`);
  // This answer is dropped. The read gives the server the occasion to notice the loss, and the
  // event tells when the replacement exists; only then is the list worth comparing.
  await dataOf(owner.get("/v1/connections"));
  const { payload } = await server.waitForEvent("connect.shopify_reissued_after_upgrade");
  assert.partialDeepStrictEqual(payload, { from_connection_id: first.id });
  const [second, ...more] = await dataOf(owner.get<ConnectionRow[]>("/v1/connections"));
  assert.notEqual(second?.id, first.id);
  assert.deepEqual(more, []);
  const services = await dataOf(owner.get<ConnectableService[]>("/v1/connections/services"));
  const [shop] = shopify.shops;
  // The comparison is exact, so a client secret among the saved fields would fail it.
  assert.deepEqual(services.find(({ service }) => service === "shopify")?.saved_fields, [
    { shop_domain: shop?.domain, client_id: shop?.client.id },
  ]);
  assert.deepEqual(server.reports, []);
});

test("a further shop takes no other's place, not even that of one that stopped working", async (t) => {
  const shopify = await startShopify(t, [{ name: "Lamps" }, { name: "Chairs" }]);
  const { owner } = await startWorld(t, [shopify]);
  const lamps = await connectShop(owner, shopify, 0);
  const [first] = shopify.shops;
  assert.ok(first);
  first.token = "withdrawn";
  assert.partialDeepStrictEqual(await dataOf(owner.post(`/v1/connections/${lamps.id}/check`)), { ok: false });
  // Lamps is broken at this point, yet keeps its alias, so Chairs becomes "default-2".
  const chairs = await connectShop(owner, shopify, 1);
  // Connecting the broken shop again repairs it in place: same id, active once more, and no third
  // row.
  const again = await connectShop(owner, shopify, 0);
  assert.deepEqual([chairs.alias, again.id, again.status], ["default-2", lamps.id, "active"]);
  const names = (await dataOf(owner.get<ConnectionRow[]>("/v1/connections"))).map(({ identity }) => identity);
  assert.deepEqual(names, [{ display_name: "Lamps" }, { display_name: "Chairs" }]);
});

test("a shop that can't be connected leaves nothing behind, and says why", async (t) => {
  const shopify = await startShopify(t);
  const { server, runtime, owner } = await startWorld(t, [shopify]);
  const [{ domain, client } = { domain: "", client: { id: "", secret: "" } }] = shopify.shops;
  const good = { shop_domain: domain, client_id: client.id, client_secret: client.secret };
  // Gives the error, or undefined if the shop was connected. Each case overrides one field of a
  // sound form, so the refusal can have one cause only.
  const connect = async (fields: object, who = owner) =>
    (await who.post("/v1/connections", { service: "shopify", fields: { ...good, ...fields } })).error;
  assert.partialDeepStrictEqual(await connect({ client_secret: " " }), { message: "「客户端密钥」还没填" });
  assert.match((await connect({ shop_domain: "lamps.example" }))?.message ?? "", /^店铺域名看不懂/);
  assert.match((await connect({ client_secret: "wrong" }))?.message ?? "", /^Shopify 不认/);
  const member = await server.addPerson();
  // The fields are all sound here, so it is the person who is refused.
  assert.equal((await connect({}, member))?.code, "forbidden");
  // Killed last, because the cases above expect a running runtime.
  await runtime.kill();
  assert.equal((await connect({}))?.code, "conflict");
  assert.deepEqual(await dataOf(owner.get("/v1/connections")), []);
  // The broker is asked too, since an empty list from the route alone wouldn't show that nothing
  // was stored below it.
  assert.deepEqual((await brandConnections(server)).broker.list(), []);
});
