import assert from "node:assert/strict";
import { test } from "node:test";
import type { ConnectAnswer, ConnectionRow, RequestAnswer } from "@plenvaro/api/routes/connections/connections";
import { startGoogle, startShopify } from "@plenvaro/connect-runtime/testing";
import { type Client, dataOf } from "@plenvaro/server/testing";
import { brandConnections, connectShop, setGoogleClient, startWorld } from "./connections-kit.ts";

const namesOf = async (owner: Client) =>
  (await dataOf(owner.get<ConnectionRow[]>("/v1/connections"))).map(({ identity }) => identity?.display_name);

test("two shops that are connected at the same time get a connection each", async (t) => {
  const shopify = await startShopify(t, [{ name: "Lamps" }, { name: "Chairs" }]);
  const { server, owner } = await startWorld(t, [shopify]);
  // The list is read while both shops are being connected, so reading overlaps with writing as
  // well.
  const made = await Promise.all([connectShop(owner, shopify, 0), connectShop(owner, shopify, 1), namesOf(owner)]);
  assert.notEqual(made[0].id, made[1].id);
  // Compared as sets, because either shop may be finished first.
  assert.deepEqual(new Set(await namesOf(owner)), new Set(["Chairs", "Lamps"]));
  assert.deepEqual([shopify.trades, server.reports], [2, []]);
});

test("an account that is authorised at the same time as another says that it has to be connected again", async (t) => {
  const google = await startGoogle(t);
  const { owner } = await startWorld(t, [google]);
  await setGoogleClient(owner);
  const begin = async () => {
    const begun = await dataOf(owner.post<ConnectAnswer>("/v1/connections", { service: "gmail" }));
    // `assert.fail` never returns, so the type narrows to the answer that has a link, and any
    // other answer is shown in the failure.
    return "authorization_url" in begun ? begun : assert.fail(JSON.stringify(begun));
  };
  const finish = async (account: string, { authorization_url, request_id }: Awaited<ReturnType<typeof begin>>) => {
    // The account has to be set before authorising, because both requests share the one `google`.
    google.account = account;
    await google.authorize(authorization_url);
    return dataOf(owner.get<RequestAnswer>(`/v1/connections/requests/${request_id}`));
  };
  // Both requests are opened before either is finished. The one finished second fails, and a fresh
  // request for the same account then succeeds.
  const [first, second] = [await begin(), await begin()];
  assert.equal((await finish("one@gmail.com", first)).status, "connected");
  const late = await finish("two@gmail.com", second);
  assert.deepEqual([late.status, late.failure?.message], ["failed", "没连上，重新连一次。"]);
  await finish("two@gmail.com", await begin());
  assert.deepEqual(await namesOf(owner), ["one@gmail.com", "two@gmail.com"]);
});

test("a shop that is removed while its token is renewed stays removed", async (t) => {
  const shopify = await startShopify(t);
  const { server, owner } = await startWorld(t, [shopify]);
  const { id } = await connectShop(owner, shopify);
  // `asked` tells that the renewal has reached the shop, and `answered` holds back the shop's
  // reply until the test lets it go.
  const [asked, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  shopify.hold = () => {
    asked.resolve();
    return answered.promise;
  };
  const { broker } = await brandConnections(server);
  const renewing = broker.refresh(id);
  // Makes sure that the renewal is under way before the removal begins.
  await asked.promise;
  // Not awaited here: the removal waits for the renewal, whose reply is released only further
  // down, so awaiting it would block for good.
  const removing = owner.delete(`/v1/connections/${id}`);
  // It waits for the renewal, and must not be done before it.
  await Promise.race([removing, new Promise((resolve) => setTimeout(resolve, 300))]);
  answered.resolve();
  await renewing;
  assert.equal((await removing).status, 200);
  // Both the route and the broker are asked, to show that the finished renewal didn't write the
  // connection back.
  assert.deepEqual([await namesOf(owner), broker.list()], [[], []]);
});
