/*
 * Lets agents work for a linked brand and checks both what they do and what it costs. In the first
 * test the cloud itself supplies the model, and then the model source and the link are taken away
 * one after the other. In the second a scripted model source answers, and a service is followed
 * from its first mention to a drafted order. Both tests open a matter, wait until its timeline has
 * settled, and then compare what the server shows with what the cloud has received.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ModelChoice } from "@plenvaro/api";
import type { MemberUsage } from "@plenvaro/api/routes/cloud/credits";
import { addModelSource, dataOf, startTestServer, until } from "@plenvaro/server/testing";
import { serveCloud } from "@plenvaro/stand-ins/cloud";
import { models } from "../../src/models/feature.ts";
import { brandOf, calling, openMatter, promptOf, say, settled } from "../runs/run-kit.ts";
import { startLinked } from "./cloud-kit.ts";

test("a linked brand's runs are paid with credits, and the usage names who ran them", async (t) => {
  const cloud = await serveCloud();
  t.after(() => cloud.close());
  const server = await startTestServer(t, { env: { PLENVARO_CLOUD_BASE_URL: cloud.url } });
  const { owner } = server;
  cloud.frame.now = () => server.now();
  // The gateway has seen the brand without a model before.
  const choices = async () => (await dataOf(owner.get<{ choices: ModelChoice[] }>("/v1/models"))).choices;
  assert.deepEqual(await choices(), []);
  const email = "mei@brand.example";
  await dataOf(owner.post("/v1/cloud/account/code", { email }));
  // The code comes from the mail that the request before has sent, so that request must be
  // finished first.
  await dataOf(owner.post("/v1/cloud/account/login", { email, code: cloud.signIn.mails.at(-1)?.code }));

  assert.deepEqual((await choices())[0]?.price, { kind: "credits", in: 0.02, out: 0.1, cached: 0.005, multiplier: 1 });
  const matter = await openMatter(owner, "Hello");
  const timeline = await settled(owner, matter.id);
  assert.equal(timeline.findLast(({ kind }) => kind === "agent_message")?.text, "好的。");
  // The cloud gets the person and the assignment with the call, which lets the usage be told apart
  // by member.
  assert.deepEqual(
    cloud.chat.calls.map(({ member, position }) => [member, position]),
    [[owner.person_id, owner.assignment_id]],
  );
  const usage = await dataOf(owner.get<MemberUsage>("/v1/cloud/usage"));
  assert.deepEqual(usage.rows[0]?.blocks, { ai: 0.03 });
  const module = await brandOf(server).use(models);
  // The prices listed above are for a thousand tokens: 1000 in at 0.02 and 1000 out at 0.1 make
  // 0.12.
  assert.equal(module.chatCredits({ input_tokens: 1000, output_tokens: 1000 }), 0.12);

  // The link answers decisions also without a source.
  await dataOf(owner.delete("/v1/models/providers/plenvaro-cloud"));
  // Deleting the source leaves the link in place, so no model is configured while decisions still
  // go to the cloud. Only unlinking the account sends them to the fallback.
  assert.deepEqual([module.configured(), module.decisionRoute().route], [false, "cloud"]);
  await dataOf(owner.delete("/v1/cloud/account"));
  assert.equal(module.decisionRoute().route, "fallback");
  assert.deepEqual(await choices(), []);
});

test("an agent finds a service and mentions it once, and orders only what it was asked to", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const order = { service_id: "product-photos", lines: [{ item_id: "photo", quantity: 2 }] };
  // The answers are used up in order. A run that calls a tool takes two, the call and the text
  // after it, and a plain reply takes one: 2 + 1 + 1 + 2 + 2 for the five messages below. One
  // model call more or less would shift all that follow.
  const model = await addModelSource(t, owner, {
    answers: [
      calling("find_service", { need: "产品图精修" }),
      { text: "有这样的服务。" },
      { text: "好，不提了。" },
      { text: "产品图可以自己拍。" },
      calling("find_service", { need: "给月亮刷漆" }),
      { text: "没有这样的服务。" },
      calling("draft_service_order", order),
      { text: "下单卡出好了。" },
    ],
  });
  const { id } = await openMatter(owner, "谁能做产品图精修？");
  // Gives one entry for each reply of the agent, undefined where it offered nothing, so the list
  // also shows how many replies there were.
  const offers = async () =>
    (await settled(owner, id)).flatMap(({ kind, service_offer }) =>
      kind === "agent_message" ? [service_offer?.service_id] : [],
    );
  assert.deepEqual(await offers(), ["product-photos"]);
  // These words stand neither in the question nor in the scripted answers, so the prompt must have
  // got them from the service that was found.
  assert.match(promptOf(await model.received(2)), /白底、去瑕疵/);
  await say(owner, id, "不用了，谢谢");
  assert.deepEqual(await offers(), ["product-photos", undefined]);

  // Declined, it isn't offered elsewhere either.
  const other = await openMatter(owner, "产品图精修怎么弄？");
  const [answer] = (await settled(owner, other.id)).filter(({ kind }) => kind === "agent_message");
  assert.equal(answer?.service_offer, undefined);

  await say(owner, other.id, "给月亮刷漆呢？");
  await settled(owner, other.id);
  const { intents } = cloud.services.ordersOf(owner.workspace_id);
  // The need that no service meets is noted at the cloud. The note may arrive after the timeline
  // has settled, hence the wait.
  assert.equal((await until(() => intents[0]))?.phrase, "给月亮刷漆");

  await say(owner, other.id, "那就下单两张产品图精修");
  await settled(owner, other.id);
  const [change] = brandOf(server).cards.listChanges({ kind: "plenvaro_service_order" });
  assert.deepEqual([change?.money, change?.run_id !== undefined], [{ amount: 8, currency: "credits" }, true]);
  // The order exists only as a card on the server, with its 8 credits for two photos. The cloud
  // has not received any order.
  assert.equal(cloud.services.ordersOf(owner.workspace_id).orders.size, 0);
  assert.deepEqual(server.reports, []);
});
