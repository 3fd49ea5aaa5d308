/*
 * Plays whole runs against a scripted model to see when the shop's markets can be read. Answers
 * are used up in order across all runs of a test, and `received(n)` counts the model's requests
 * from 1. Adding a step to an early run therefore shifts the numbers used after it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startShopify } from "@plenvaro/connect-runtime/testing";
import { addModelSource } from "@plenvaro/server/testing";
import { calling, openMatter, promptOf, settled, toolNamesOf } from "../runs/run-kit.ts";
import { connectShop, startWorld } from "./connections-kit.ts";

test("a run of a shop's role reads the connected shop, and no other role is offered that", async (t) => {
  const shopify = await startShopify(t, [{ countries: ["NZ"] }]);
  const { server, owner } = await startWorld(t, [shopify]);
  const answers = [calling("ws_read_markets"), { text: "新西兰。" }, { text: "好。" }];
  const model = await addModelSource(t, owner, { answers });
  const keeper = await server.addPerson({ role_id: "dtc.store" });
  await connectShop(owner, shopify);

  await settled(keeper, (await openMatter(keeper, "我们卖到哪些国家？")).id);
  assert.ok(toolNamesOf(await model.received(1)).includes("ws_read_markets"));
  // The second request carries the tool's result back to the model, so the country must be in it.
  assert.match(promptOf(await model.received(2)), /"?NZ"?/);

  const writer = await server.addPerson({ role_id: "pr.press" });
  await settled(writer, (await openMatter(writer, "写一篇稿子")).id);
  // The first run used requests 1 and 2, so the writer's is the third.
  assert.ok(!toolNamesOf(await model.received(3)).includes("ws_read_markets"));
  assert.deepEqual(server.reports, []);
});

test("a run that wants to read a shop where none is connected asks for it, and goes on once it is", async (t) => {
  const shopify = await startShopify(t, [{ countries: ["NZ"] }]);
  const { server, owner } = await startWorld(t, [shopify]);
  const read = calling("ws_read_markets");
  // The read is scripted twice: the first is blocked because no shop is connected, and the second
  // belongs to the run that goes on afterwards.
  const model = await addModelSource(t, owner, {
    answers: [read, { text: "等店铺连上。" }, read, { text: "新西兰。" }],
  });
  const keeper = await server.addPerson({ role_id: "dtc.store" });
  const { id } = await openMatter(keeper, "我们卖到哪些国家？");
  const blocked = (await settled(keeper, id)).find((entry) => entry.blocked);
  assert.match(blocked?.text ?? "", /还没连上Shopify 店铺/);
  await connectShop(owner, shopify);
  // Nobody writes again; connecting the shop is enough to bring about requests 3 and 4. The fourth
  // holds what the repeated read returned.
  assert.match(promptOf(await model.received(4)), /"?NZ"?/);
});
