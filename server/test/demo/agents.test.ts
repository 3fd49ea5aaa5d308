/*
 * Plays a merchant and the customers against the demo's world and compares the cards and answers
 * that come out. openShop sets up a shop that is signed in but has decided nothing. The tests then
 * send customer mail, open matters or talk to the assistant, and wait for a run to settle before
 * they read its result. Each of them ends by checking that the server reported no errors.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { recordOf } from "@plenvaro/contracts/lenient";
import { CLOUD_STAND_IN_BASE_URL } from "@plenvaro/contracts/cloud/addresses";
import { connections } from "../../src/connections/feature.ts";
import { demoFeature } from "../../src/demo/feature.ts";
import { createDemoWorld } from "../../src/demo/world.ts";
import { dataOf, givePosition, startTestServer, until } from "../../src/testing/index.ts";
import { Chat } from "../assistant/chat-kit.ts";
import { approve, cardsOf, conversationsOf } from "../mail/mail-kit.ts";
import { brandOf, openMatter, say, settled, timelineOf } from "../runs/run-kit.ts";

/** The demo's shop before its owner has decided anything. */
async function openShop(t: TestContext) {
  const world = createDemoWorld();
  const env = { PLENVARO_CLOUD_BASE_URL: CLOUD_STAND_IN_BASE_URL };
  const server = await startTestServer(t, { env, features: [demoFeature(world)], standIns: world.standIns });
  const { owner } = server;
  // Ties the cloud's clock to the server's, so that server.advance moves both. This has to wait
  // until the server exists.
  world.cloud.frame.now = () => server.now();
  const email = "mei@shop.example";
  await dataOf(owner.post("/v1/cloud/account/code", { email }));
  await dataOf(owner.post("/v1/cloud/account/login", { email, code: world.cloud.signIn.mails.at(-1)?.code }));
  await (await brandOf(server).use(connections)).refresh();
  // Sends a mail and waits for the run it sets off. The number of conversations is noted
  // beforehand, as the post can be answered before the new one is listed; the first in the list is
  // then taken as the new one.
  const write = async (from: string, body: string): Promise<void> => {
    const before = (await conversationsOf(server)).length;
    await dataOf(owner.post("/v1/demo/mail", { from, subject: "My order", body }));
    const [newest] = await until(async () => {
      const all = await conversationsOf(server);
      return all.length > before && all;
    });
    await settled(owner, newest?.id ?? "");
  };
  return { server, owner, write, desk: await givePosition(server, owner, "customer-care") };
}

test("a refund waits for the merchant's rule, and is proposed once for all who wait for it", async (t) => {
  const { server, owner, desk, write } = await openShop(t);
  await write("ann.lee@example.com", "I want a refund for order #1001.");
  const [conversation] = await conversationsOf(server);
  // Without a rule for refunds there is a single question to the merchant, and neither a refund
  // nor a reply is proposed yet.
  const [question, ...others] = cardsOf(server, "policy_change");
  assert.ok(conversation && question);
  assert.deepEqual([others, cardsOf(server, "staged_change"), cardsOf(server, "outbound_draft")], [[], [], []]);
  assert.equal((await timelineOf(owner, conversation.id)).at(-1)?.next_suggestion, "接着做");

  await approve(owner, question.id, { selected_option_id: "days_30" });
  // Says what the timeline has just suggested as the next step, which takes the waiting
  // conversation up again under the new rule.
  await say(desk, conversation.id, "接着做");
  await settled(owner, conversation.id);
  const [refund] = cardsOf(server, "staged_change");
  const [reply] = cardsOf(server, "outbound_draft");
  assert.partialDeepStrictEqual(refund?.payload, { kind: "refund", money: { amount: 59, currency: "USD" } });
  assert.partialDeepStrictEqual(reply?.payload, { recipients: ["ann.lee@example.com"] });
  assert.match(JSON.stringify(reply?.payload), /within 30 days[^]*refund of 59 USD/);

  await write("ann.lee@example.com", "Please send me the refund for order #1001.");
  const change = recordOf(refund?.payload).change_id;
  const waiting = cardsOf(server, "outbound_draft").map(({ payload }) => recordOf(payload).child_change_ids);
  // The second mail about the same order gets a reply of its own but no second refund: one staged
  // change, and two drafts that both name it as the change they wait for.
  assert.deepEqual([cardsOf(server, "staged_change").length, waiting], [1, [[change], [change]]]);
  assert.deepEqual(server.reports, []);
});

test("what people ask for goes through the server's own tools", async (t) => {
  const { server, owner, desk } = await openShop(t);
  const social = await givePosition(server, owner, "social");
  // The order matters. "把第二条放到最前面" refers to the two points of the reminder before it and must
  // turn ① 看销量 ② 看退款 around, although each request opens a matter of its own.
  const asks = [
    [owner, "各岗位都是谁在做？", /- 客服（邮件客服.*：主人/],
    [owner, "帮我连上 GA4", /^要先连上/],
    [owner, "帮我连上 Shopify", /已经连上了。$/],
    [owner, "每天下午3点提醒我：① 看销量 ② 看退款", /^设好了：.*T15:00:00/],
    [owner, "把第二条放到最前面", /①看退款 ②看销量$/],
    [owner, "有没有产品图精修的服务", /^有人能做：\n- 产品图精修：.*（4 积分起）/],
    [owner, "下单「产品图精修」3张", /^「产品图精修」的下单卡出好了/],
    [desk, "以后 @spam.example 的邮件都直接当通知", /^「spam.example 发来」：[^]*确认卡已经发到卡片流/],
    [social, "上网搜一下夏季台灯的行情", /找到 3 条来源/],
  ] as const;
  for (const [person, brief, expected] of asks) {
    const timeline = await settled(person, (await openMatter(person, brief)).id);
    // Takes the agent's last message. If there is none, the empty text matches none of the
    // patterns and the test fails.
    assert.match(timeline.findLast(({ kind }) => kind === "agent_message")?.text ?? "", expected);
  }
  // Of all these requests just the order leads to a staged change: 3 pictures at 4 credits make
  // the 12 in its title.
  assert.deepEqual(
    cardsOf(server, "staged_change").map(({ title }) => title),
    ["下单：产品图精修（12 积分）"],
  );
  await dataOf(owner.put("/v1/halt", { scope: "model", on: true }));
  const { id, run_id } = await openMatter(owner, "各岗位都是谁在做？");
  assert.match((await settled(owner, id)).at(-1)?.text ?? "", /急停/);
  // Reads this run alone, since the brand's log still holds the tool calls of the requests above.
  assert.deepEqual(brandOf(server).events.read({ run_id, types: ["tool.call"] }), []);
  assert.deepEqual(server.reports, []);
});

test("the assistant's chat answers with what its tools say", async (t) => {
  const { server, owner } = await openShop(t);
  const chat = await Chat.open(owner);
  // The questions go to one chat in this order. Nothing waits for a decision at first, and the
  // work handed over in the second is what the third finds in progress.
  const asks = {
    "有什么等我处理的？": /^现在没有等你处理的。$/,
    让客服看看今天的来信: /^交过去了/,
    "客服在做什么？": /- 客服：在做 \d/,
    你好: /^演示里没有接真的模型/,
  };
  for (const [words, expected] of Object.entries(asks)) assert.match((await chat.say(words)).text, expected);
  assert.deepEqual(server.reports, []);
});
