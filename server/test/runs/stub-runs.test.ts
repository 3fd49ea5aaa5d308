/*
 * Runs a server whose agent runs go through a stub runtime and whose cloud chat model follows a
 * script, then checks what reaches the cards, the timeline and the chat. Each test builds its own
 * server with startStubbed, which starts the cloud, points the server at it and signs the owner
 * in. The mail test follows one conversation from an incoming message, over the merchant's
 * decision, to a staged refund and a reply. The other two send fixed phrases and match the
 * answers, and each test ends by requiring that the server reported nothing.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { sampleMail } from "@plenvaro/channels/testing";
import { recordOf } from "@plenvaro/contracts/lenient";
import { serveCloud } from "@plenvaro/stand-ins/cloud";
import { createScriptedModel, createStubRuntime, standInWebSearch } from "@plenvaro/stand-ins/runtime";
import type { Brand } from "../../src/assembly/brand.ts";
import { defineFeature, type Feature } from "../../src/assembly/feature.ts";
import { supportBoundaries } from "../../src/support/boundaries/feature.ts";
import { connectMailbox, dataOf, givePosition, startTestServer } from "../../src/testing/index.ts";
import { Chat } from "../assistant/chat-kit.ts";
import { approve, cardsOf, conversationsOf, NEEDS_DOVECOT, sharedMailWorld, takeInMail } from "../mail/mail-kit.ts";
import { brandOf, openMatter, say, settled, timelineOf } from "./run-kit.ts";

const world = sharedMailWorld();

/**
 * The stub's get_order tool answers with this order whatever it is asked. Its total, currency and
 * email come back in the mail test as the refund of 80 USD and as the reply's recipient.
 */
const ORDER = {
  id: "1001",
  name: "#1001",
  currency: "USD",
  total_price: 80,
  financial_status: "paid",
  fulfillment_status: "fulfilled",
  email: "ann@customer.example",
  delivered_at: "2026-02-27T10:00:00.000Z",
};

/** The stub in place of the direct runner, with a shop. */
const stubbed: Feature<Brand> = defineFeature<Brand>({
  name: "stubbed",
  install: async (brand) => brand,
  tools: { get_order: async () => ({ status: "ok", data: ORDER }) },
  offers: { get_order: { isFor: () => true } },
  runs: {
    async agentRuntime({ id, clock, server, halt }, operations) {
      const boundaries = await server.brands.forWorkspace(id).use(supportBoundaries);
      const roleNameOf = (role_id: string) => server.roles.roles.require(role_id).name.zh;
      // This and answeredBoundaries are handed over as functions, so a caller gets the state at
      // the moment it asks. A plain value would freeze the halt switch as it stood when the
      // runtime was made.
      const halted = () => halt.isHalted("model");
      const answeredBoundaries = () => boundaries.answered();
      return createStubRuntime({ operations, clock, answeredBoundaries, roleNameOf, halted });
    },
    webSearch: () => async (query) => standInWebSearch(query),
  },
});

/** A server that is linked to a cloud, whose models follow the script. */
async function startStubbed(t: TestContext) {
  // The cloud has to be up before the server, whose environment takes the cloud's address.
  const cloud = await serveCloud();
  t.after(() => cloud.close());
  cloud.chat.script = createScriptedModel({ provider: "plenvaro-cloud", model: "scripted-v1" });
  const server = await startTestServer(t, { features: [stubbed], env: { PLENVARO_CLOUD_BASE_URL: cloud.url } });
  const { owner } = server;
  // The cloud's frame reads the server's time from here on, so a test that moves the clock moves
  // both.
  cloud.frame.now = () => server.now();
  const email = "mei@brand.example";
  await dataOf(owner.post("/v1/cloud/account/code", { email }));
  // The code is read from the last mail the cloud's sign-in sent, so the request for a code has to
  // be finished first.
  await dataOf(owner.post("/v1/cloud/account/login", { email, code: cloud.signIn.mails.at(-1)?.code }));
  return { server, owner, desk: await givePosition(server, owner, "customer-care") };
}

test("a refund mail waits for the merchant's rule, and then as a refund and a reply", NEEDS_DOVECOT, async (t) => {
  const { server, owner, desk } = await startStubbed(t);
  const mailbox = await connectMailbox(owner, world());
  const text = "I want a refund for order #1001.";
  await mailbox.deliver(sampleMail({ to: mailbox.address, subject: "My lamp", text }));
  await takeInMail(server);
  const [conversation] = await conversationsOf(server);
  const [question, ...others] = cardsOf(server, "policy_change");
  assert.ok(conversation && question);
  // Until the merchant has answered, the one question is all there is: no second policy card, no
  // refund and no draft.
  assert.deepEqual([others, cardsOf(server, "staged_change"), cardsOf(server, "outbound_draft")], [[], [], []]);
  assert.equal((await timelineOf(owner, conversation.id)).at(-1)?.next_suggestion, "接着做");

  await approve(owner, question.id, { selected_option_id: "days_30" });
  // The approval settles the rule, and the desk then sends the very words that the timeline
  // suggested as the next step.
  await say(desk, conversation.id, "接着做");
  await settled(owner, conversation.id);
  const [refund] = cardsOf(server, "staged_change");
  const [reply] = cardsOf(server, "outbound_draft");
  assert.partialDeepStrictEqual(refund?.payload, { kind: "refund", money: { amount: 80, currency: "USD" } });
  assert.partialDeepStrictEqual(reply?.payload, { recipients: [ORDER.email], body: { subject: "Re: My lamp" } });
  // The class [^] also matches line breaks, so any text may stand between the two phrases, but the
  // rule has to come before the refund. The 30 days are the option chosen above, the 80 USD the
  // order's total.
  assert.match(JSON.stringify(reply?.payload), /within 30 days[^]*refund of 80 USD/);

  await mailbox.deliver(sampleMail({ to: mailbox.address, subject: "Again", text }));
  await takeInMail(server);
  const replies = cardsOf(server, "outbound_draft").map(({ payload }) => recordOf(payload).child_change_ids);
  const change = recordOf(refund?.payload).change_id;
  // A second mail about the same order stages no second refund. There are now two replies, and
  // both name the one change_id as their child.
  assert.deepEqual([cardsOf(server, "staged_change").length, replies], [1, [[change], [change]]]);

  await mailbox.deliver(sampleMail({ to: mailbox.address, text: "How long is the cable of the lamp?" }));
  await takeInMail(server);
  // A question about the product adds neither a refund nor a draft, so the counts stay at 1 and 2.
  assert.deepEqual([cardsOf(server, "staged_change").length, cardsOf(server, "outbound_draft").length], [1, 2]);
  assert.deepEqual(server.reports, []);
});

test("what people ask for goes through the server's own tools", async (t) => {
  const { server, owner, desk } = await startStubbed(t);
  const social = await givePosition(server, owner, "social");
  // The asks run one after the other, and some build on earlier ones. The third sets a reminder
  // with the items ① 看销量 ② 看退款, and the fourth moves the second item to the front, which gives
  // ①看退款 ②看销量.
  const asks = [
    [owner, "各岗位都是谁在做？", /- 客服（邮件客服.*：主人/],
    [owner, "帮我连上 Shopify", /^要先连上Shopify/],
    [owner, "每天下午3点提醒我：① 看销量 ② 看退款", /^设好了：.*T15:00:00/],
    [owner, "把第二条放到最前面", /①看退款 ②看销量$/],
    [owner, "有没有产品图精修的服务", /^有人能做：\n- 产品图精修：.*（4 积分起）/],
    [owner, "下单「产品图精修」3张", /^「产品图精修」的下单卡出好了/],
    [desk, "以后 @spam.example 的邮件都直接当通知", /^「spam.example 发来」：[^]*确认卡已经发到卡片流/],
    [social, "上网搜一下夏季台灯的行情", /找到 3 条来源/],
  ] as const;
  for (const [person, brief, expected] of asks) {
    const timeline = await settled(person, (await openMatter(person, brief)).id);
    // Without an agent message the text falls back to an empty string, which none of the patterns
    // accepts, so the test fails on a mismatch that shows the pattern.
    assert.match(timeline.findLast(({ kind }) => kind === "agent_message")?.text ?? "", expected);
  }
  // Of all the asks only the order stages a change. Its price follows from the service found just
  // before: 3 pictures at 4 credits make 12.
  assert.deepEqual(
    cardsOf(server, "staged_change").map(({ title }) => title),
    ["下单：产品图精修（12 积分）"],
  );
  // Opens a new matter for the brief, requires that its run logged neither a tool call nor a
  // proposal, and returns the last text on the timeline.
  const withoutCalls = async (brief: string): Promise<string | undefined> => {
    const { id, run_id } = await openMatter(owner, brief);
    const timeline = await settled(owner, id);
    assert.deepEqual(brandOf(server).events.read({ run_id, types: ["tool.call", "proposal.created"] }), []);
    return timeline.at(-1)?.text;
  };
  assert.match((await withoutCalls("画一张海报")) ?? "", /^演示里没有这段：「公司设置与授权」/);
  await dataOf(owner.put("/v1/halt", { scope: "model", on: true }));
  // The same words got the list of positions at the start of this test. With the model halted they
  // get a notice of the stop, and no tool is called.
  assert.match((await withoutCalls("各岗位都是谁在做？")) ?? "", /急停/);
  assert.deepEqual(server.reports, []);
});

test("the scripted model answers in the assistant's chat with what its tools say", async (t) => {
  const { server, owner } = await startStubbed(t);
  const chat = await Chat.open(owner);
  const asks = {
    "有什么等我处理的？": /^现在没有等你处理的。$/,
    让客服看看今天的来信: /^交过去了/,
    "客服在做什么？": /- 客服：在做 \d/,
    你好: /^演示里没有接真的模型/,
  };
  // All the words go to one chat, in the order written, since string keys like these keep their
  // order. The work is handed to 客服 before the question of what it is doing.
  for (const [words, expected] of Object.entries(asks)) assert.match((await chat.say(words)).text, expected);
  assert.deepEqual(server.reports, []);
});
