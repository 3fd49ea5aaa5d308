/*
 * Follows a question that the knowledge base can't answer from its opening as a gap, through the
 * route a person chose for it, to the reply that comes back. Routes are saved in conversation by
 * scripted model calls, and a pass then sends questions out and collects answers from sheets; chat
 * replies are handed in directly. An answer becomes a card awaiting approval, not a fact. Model
 * answers are queued, so each test has to push them in the order in which they will be used.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { AskView } from "@plenvaro/api/routes/knowledge/asks";
import type { JsonObject } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { addModelSource, dataOf, givePosition, startTestServer, until } from "@plenvaro/server/testing";
import { knowledge } from "../../../src/knowledge/feature.ts";
import { gapQuestions } from "../../../src/knowledge/gaps/feature.ts";
import type { FeishuClient } from "../../../src/knowledge/gaps/routes/feishu.ts";
import { approve } from "../../mail/mail-kit.ts";
import { brandOf, calling, openMatter, settled, timelineOf } from "../../runs/run-kit.ts";
import { openCards, statements } from "../import-kit.ts";

const GROUP = { kind: "feishu_group", name: "售后群" };
const QUESTION = { question: "灯泡能单独保修吗" };

async function start(t: TestContext) {
  const server = await startTestServer(t);
  const { owner } = server;
  const model = await addModelSource(t, owner);
  // Says something in a new matter while the scripted model calls one tool with the given input
  // and then closes with a short text. It waits for the run to settle, so the tool's effects can
  // be checked right after.
  async function call(said: string, tool: string, input: Parameters<typeof calling>[1]) {
    model.answers.push(calling(tool, input), { text: "好。" });
    await settled(owner, (await openMatter(owner, said)).id);
  }
  const asks = async () => (await dataOf(owner.get<{ items: AskView[] }>("/v1/knowledge/asks"))).items;
  const questions = await brandOf(server).use(gapQuestions);
  return { server, owner, model, call, asks, questions, slots: server.inside.shared(gapQuestions) };
}

/**
 * A Feishu client that records each body it is asked to send. The group names are a trap for loose
 * matching: one contains the wanted name with a prefix, the other equals it except for a space.
 */
function feishuKeeping(sent: JsonObject[]): FeishuClient {
  const items = [
    { name: "老售后群", chat_id: "oc_old" },
    { name: "售后 群", chat_id: "oc_1" },
  ];
  return {
    async call(method, path, body = {}) {
      if (path.includes("batch_get_id")) return { ok: true, data: { user_list: [{ user_id: "ou_li" }] } };
      // push returns the new length, so the first message gets the id om_1. The reply below refers
      // to it by that id.
      return { ok: true, data: method === "GET" ? { items } : { message_id: `om_${sent.push(body)}` } };
    },
  };
}

test("a question goes by the route that its person named, once, and the reply waits on a card", async (t) => {
  const { server, owner, model, call, asks, questions, slots } = await start(t);
  await call("查一下灯泡", "note_knowledge_gap", QUESTION);
  const [{ gap_id, conversation_id = "" } = assert.fail()] = await asks();
  assert.match((await timelineOf(owner, conversation_id)).at(-1)?.text ?? "", /（关于 售后）[^]*这类问题平时找谁/);

  // The person only said to do as it sees fit, which names no group and nobody. Whatever channel
  // the model then fills in, the question has to stay without a route.
  for (const channel of [GROUP, { ...GROUP, name: "…" }, { kind: "feishu_dm", name: "小李" }]) {
    await call("你看着办吧", "ask_route_save", { channels: [channel] });
    assert.equal((await asks())[0]?.state, "needs_route");
  }
  await call("以后在售后群里问", "ask_route_save", {
    channels: [{ ...GROUP, chat_id: "oc_stranger" }],
    category: "保修",
  });
  assert.match((await asks())[0]?.line ?? "", /库里没有 · 没问出去：.*还没接飞书/);

  const sent: JsonObject[] = [];
  slots.feishu = () => feishuKeeping(sent);
  await call("售后群接通了，再试", "ask_route_try", { channel: GROUP });
  // The question has already gone out through the retry. The pass must not send it a second time,
  // which the single entry in sent confirms.
  await questions.pass(t.signal);
  assert.deepEqual(
    sent.map(({ receive_id }) => receive_id),
    ["oc_1"],
  );
  assert.equal((await asks())[0]?.line, "客户问「灯泡能单独保修吗」 · 库里没有 · 已飞书群「售后群」，等回答");

  assert.equal(await questions.captureReply({ text: "可以", parent_id: "om_other", chat_type: "group" }), undefined);
  // This isn't the JSON verdict that the other tests script. The reply is still taken, and its
  // card carries a note that the model's check didn't succeed.
  model.answers.push({ text: "好的" });
  assert.equal((await questions.captureReply({ text: "可以，一年", root_id: "om_1" }))?.gap_id, gap_id);
  assert.match(openCards(server, "knowledge_update")[0]?.summary ?? "", /可以，一年\n· AI 没核成/);
  assert.equal((await (await server.addBrand()).get(`/v1/knowledge/asks/${gap_id}`)).status, 404);
});

test("the pass registers a question in a sheet, not under the halt, and reads its answer from there", async (t) => {
  const { server, owner, model, call, questions, slots } = await start(t);
  const rows: unknown[][] = [["回答人", "问题分类", "客户的问题", "官方口径"]];
  slots.sheets = () => ({
    read: async () => ({ ok: true, rows }),
    // The row number is the length after the push, so it counts from one and includes the header:
    // the first question lands in row 2.
    append: async (_url, cells) => ({ ok: true, row: rows.push(cells) }),
  });
  const url = "https://sheets.example/q";
  await call(`都登记到 ${url}`, "ask_route_save", { channels: [{ kind: "sheet", url }], all_roles: true });
  // The leading equals sign would make a spreadsheet read the cell as a formula. The cell expected
  // below holds the question without it.
  await dataOf(owner.post("/v1/knowledge/gaps", { question: "=运费多少" }));
  // With the brand halted, the pass must leave the sheet at its header row. The mock is restored
  // before the clock moves, otherwise the question would never be registered.
  const halted = t.mock.method(brandOf(server).halt, "isHalted", () => true);
  await questions.pass(t.signal);
  halted.mock.restore();
  assert.equal(rows.length, 1);

  await server.advance(11 * MINUTE_MS);
  assert.deepEqual(await until(() => rows[1] ?? false), ["", "物流", "运费多少", ""]);
  // Puts another question where ours was and moves ours one row down, as if somebody had sorted
  // the sheet. The answer has to be found by the question's text, not by the remembered row, and
  // cells may be lists or objects instead of plain strings.
  rows.splice(1, 1, ["", "", "别的问题", "别的答案"], [[{ name: "小李" }], "", "运费多少", { text: "包邮" }]);
  model.answers.push({ text: '{"ok":true}' });
  await questions.pass(t.signal);
  assert.equal(openCards(server, "knowledge_update")[0]?.summary, "小李答：包邮");
});

test("a question is sorted by the model, and a new category asks only who hasn't been asked", async (t) => {
  const { server, owner, model, call, asks, questions, slots } = await start(t);
  const sent: JsonObject[] = [];
  slots.feishu = () => feishuKeeping(sent);
  const li = { kind: "feishu_dm", name: "小李", email: "li@lamp.example" };
  await call("物流私信 li@lamp.example", "ask_route_save", { channels: [li], category: "物流", all_roles: true });
  await call("售后在售后群问", "ask_route_save", { channels: [GROUP], category: "售后", all_roles: true });
  await dataOf(owner.post("/v1/knowledge/gaps", { question: "能到冰岛吗" }));
  // The model wraps the category in quotation marks and a full stop, and it still has to match the
  // saved category.
  model.answers.push({ text: "「物流」。" });
  await questions.pass(t.signal);
  const [{ gap_id } = assert.fail()] = await asks();
  // Switches to the group, back to the person and to the group again. Only the first switch
  // reaches somebody new, so two messages go out in total.
  for (const category of ["售后", "物流", "售后"])
    await dataOf(owner.post(`/v1/knowledge/asks/${gap_id}/category`, { category }));
  assert.deepEqual(
    sent.map(({ receive_id }) => receive_id),
    ["ou_li", "oc_1"],
  );

  const fromLi = (text: string) => questions.captureReply({ text, chat_type: "p2p", open_id: "ou_li" });
  // "Received" only acknowledges the question. It must not be taken as the answer or use up the
  // verdict queued next.
  assert.equal(await fromLi("收到"), undefined);
  model.answers.push({ text: '{"ok":true}' });
  // The same answer arrives twice at once. The first call claims the gap and the other gets
  // undefined, so there is one card and one verdict is enough.
  const landed = await Promise.all([fromLi("能到"), fromLi("能到")]);
  assert.deepEqual(
    landed.map((one) => one?.gap_id),
    [gap_id, undefined],
  );
  assert.equal(openCards(server, "knowledge_update").length, 1);
});

test("two customers' questions in the same words don't share a sheet's answer", async (t) => {
  const { server, call, questions, slots } = await start(t);
  const rows = [["问题", "答案"]];
  slots.sheets = () => ({
    read: async () => ({ ok: true, rows }),
    append: async (_url, cells) => ({ ok: true, row: rows.push(cells) }),
  });
  const url = "https://sheets.example/q";
  await call(`都登记到 ${url}`, "ask_route_save", { channels: [{ kind: "sheet", url }], all_roles: true });
  const { intake } = await brandOf(server).use(knowledge);
  const question = "这个订单的运单号";
  const asked_by = { kind: "person", id: server.owner.person_id } as const;
  const gaps = ["ann", "bo"].map((id) =>
    intake.openGap({ question, subject: { type: "need.once", key: question, id }, asked_by }),
  );
  await questions.pass(t.signal);
  // Row 0 is the header and rows 1 and 2 are the two gaps in the order they were opened, so this
  // fills in the answer for the second customer only.
  rows[2]?.splice(1, 1, "SF200");
  await questions.pass(t.signal);
  assert.deepEqual(
    gaps.map(({ id }) => intake.requireGap(id).answer),
    [undefined, "SF200"],
  );
});

test("an answer has one card: none for a gap that closed meanwhile, and no second after a crash", async (t) => {
  const { server, owner, model, questions } = await start(t);
  const member = await server.addPerson();
  const open = async (question: string) =>
    `/v1/knowledge/gaps/${(await dataOf(owner.post<{ id: string }>("/v1/knowledge/gaps", { question }))).id}`;
  const dismissed = await open("能开发票吗");
  // The scripted answer is a function that dismisses the gap while the model is still checking.
  // The gap is therefore open when the answer comes in and closed when the verdict returns, and no
  // card may follow.
  model.answers.push(async () => {
    await dataOf(owner.post(`${dismissed}/dismiss`));
    return { text: '{"ok":true}' };
  });
  assert.equal((await member.post(`${dismissed}/answer`, { answer: "能" })).status, 400);
  assert.deepEqual(openCards(server, "knowledge_update"), []);

  const cutOff = await open("能自提吗");
  const { intake } = await brandOf(server).use(knowledge);
  // Fails once, after the card has been raised and before the gap is marked as answered. The card
  // is then approved, and answering again is refused with 400, leaves the gap answered and raises
  // no further card.
  t.mock.method(intake, "answerGap", () => assert.fail("Stopped between the card and the gap"), { times: 1 });
  await assert.rejects(questions.answer(cutOff.split("/").at(-1) ?? "", "能", { actor: owner }));
  await approve(owner, openCards(server, "knowledge_update")[0]?.id ?? "");
  await until(async () => (await statements(owner)).length > 0);
  assert.equal((await owner.post(`${cutOff}/answer`, { answer: "能" })).status, 400);
  assert.partialDeepStrictEqual(await dataOf(owner.get(cutOff)), { status: "answered", answer: "能" });
  assert.deepEqual(openCards(server, "knowledge_update"), []);
});

test("a waiting customer gets the model's sentence, or the fixed one when that promises something", async (t) => {
  const { server, owner, model, questions } = await start(t);
  const compose = () => questions.expectation.compose({ preset: "checking", customer_text: "防水吗", ref: "c1" });
  // Nobody holds a position yet and no model answer is queued, so the fixed sentence is used. Once
  // the position is given, a harmless reply passes, while the one that offers a refund falls back
  // again.
  assert.equal((await compose()).source, "fallback");
  await givePosition(server, owner, "customer-care");
  model.answers.push({ text: '{"reply":"我去确认一下。"}' }, { text: '{"reply":"不行就给您退款。"}' });
  assert.deepEqual(await compose(), { text: "我去确认一下。", source: "ai" });
  assert.equal((await compose()).source, "fallback");
});
