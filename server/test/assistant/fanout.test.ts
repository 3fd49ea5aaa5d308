/*
 * Follows a plan of items from the model's tool call, through confirmation over HTTP, into work
 * matters, knowledge notes and memories, then on to the reports in the chat. The second test calls
 * the assistant module directly to post a meeting's plan and to replay a confirmation whose record
 * was lost. Both rest on the same rule: the plan stores what became of each item, and repeating a
 * confirmation must not repeat its effects. The last test checks the word-matching helper alone.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { FanoutPlan } from "@plenvaro/api";
import { saidByUser } from "../../src/assistant/fanout/said-by-user.ts";
import { assistant } from "../../src/assistant/feature.ts";
import { knowledge } from "../../src/knowledge/feature.ts";
import { dataOf, givePosition, until } from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import { cardsOf, draftFor } from "../cards/card-kit.ts";
import { sentText, startChat } from "./chat-kit.ts";

const DONE = { text: "整理好了。" };

test("a plan sends nothing until it is confirmed, then each item once, and the work is reported on", async (t) => {
  // Four of these five reach the plan. The one that is just a space is dropped, and "zzz", which
  // has no kind, stays but is marked unsure, so the flags below read false, false, false, true.
  const items: Record<string, string>[] = [
    { kind: "todo", text: "整理退货原因", position: "客服", due: "周五", quote: "退货太多\n查一下" },
    { kind: "note", text: "保修是两年", position: "品牌" },
    { kind: "memory", text: "回答要简短" },
    { text: "zzz" },
    { text: " " },
  ];
  // Replies are used up in order: the tool call and the first DONE belong to the planning turn,
  // and the rest are there for the work that confirmation starts.
  const answers = [{ toolCalls: [{ name: "plan_fanout", arguments: { title: "周会", items } }] }, DONE, DONE, DONE];
  const { server, model, chat } = await startChat(t, { answers });
  const { owner } = server;
  await givePosition(server, owner, "customer-care");
  const brand = server.inside.brands.forWorkspace(owner.workspace_id);
  const matters = async () => (await brand.use(work)).work.listMatters({});
  const plan = (await chat.say("把这几件事分一下")).all("answer").at(-1)?.answer.fanout;
  assert.deepEqual(
    [plan?.items.map(({ unsure }) => Boolean(unsure)), await matters()],
    [[false, false, false, true], []],
  );

  const path = `${chat.path}/fanouts/${plan?.batch_id}`;
  const confirm = (picks: object[] = []) => owner.post<{ plan: FanoutPlan }>(`${path}/confirm`, { picks });
  // A person who doesn't own the chat gets 404, which doesn't reveal that the plan exists.
  assert.equal((await (await server.addPerson()).post(`${path}/confirm`, {})).status, 404);
  // i4 is the unsure "zzz". A position the plan can't use is refused with 400, and the single
  // matter found further down shows that this attempt opened nothing.
  assert.equal((await confirm([{ id: "i4", position_id: "owner" }])).status, 400);
  // Two confirmations race, and a third follows below once work has begun. Finding exactly one
  // matter afterwards proves that neither overlap nor repetition sends the item twice.
  await Promise.all([confirm(), confirm()]);
  // The quote has two lines, and each needs its own "> ", or the second would read as part of the
  // instruction instead of the quotation.
  assert.match(sentText(await model.received(3)), /整理退货原因\n\n截止：周五\n来自「周会」：\n> 退货太多\n> 查一下/);
  await dataOf(confirm());
  const [matter, ...others] = await matters();
  assert.deepEqual(others, []);
  const reports = async () => (await chat.messages()).flatMap(({ report }) => report?.kind ?? []);
  // The work goes on after the confirm request has returned, so the report has to be waited for.
  await until(async () => (await reports()).length > 0);

  const subject = { object: { type: "thread", id: "t" }, matter_id: matter?.id };
  const card = await cardsOf(server).propose(draftFor([owner], { body: { text: "Hi" } }, { subject }));
  const line = { kind: "card", text: "卡", actor: { kind: "system", id: "t" }, approval_item_id: card.id } as const;
  (await brand.use(work)).work.appendEvent(matter?.id ?? "", line);
  // This read is thrown away on purpose. The next one must still give one "done" and one "decide",
  // so reading the chat again can't add a report twice.
  await reports();
  assert.deepEqual(await reports(), ["done", "decide"]);

  // Giving i4 a position later sends that item alone: the total goes from one matter to two,
  // although the whole plan is confirmed again.
  await dataOf(confirm([{ id: "i4", position_id: plan?.positions?.[0]?.position_id }]));
  assert.equal((await matters()).length, 2);
  // The counts add up to the plan's four items: one matter, one note, one memory and one left
  // over. The message dates from before i4 was placed, hence a search through all texts.
  assert.ok(
    (await chat.texts()).includes(
      "「周会」分下去了：1 件事交给了岗位，1 条口径记进了知识库，1 条偏好我记下了，1 条还没分出去。",
    ),
  );
  const { store } = await brand.use(knowledge);
  const statuses = () => store.listUnchecked({ subject_type: "position_note" }).map(({ status }) => status);
  assert.deepEqual(statuses(), ["active"]);
  // Undoing keeps the note's record and turns its status from active to retired, so the list still
  // has one entry.
  await dataOf(owner.post(`${path}/undo-notes`));
  assert.deepEqual(statuses(), ["retired"]);
});

test("a meeting's flagged item is held, and a confirmation that was cut off opens no second matter", async (t) => {
  const { server } = await startChat(t, { answers: [DONE] });
  const { owner } = server;
  await givePosition(server, owner, "customer-care");
  const brand = server.inside.brands.forWorkspace(owner.workspace_id);
  const module = await brand.use(assistant);
  // Sixty characters, to go past the title limit: the plan's title is expected to have 40.
  const meeting = { meeting_id: "m", title: "会".repeat(60), source_name: "录音" };
  assert.equal(await module.postMeetingPlan(owner, { ...meeting, items: [] }), undefined);
  const task = { kind: "task", position: "客服" } as const;
  // Both items name the same position and differ in the flag. The flagged one comes out without a
  // position_id, so confirming with no picks leaves it unsent.
  const items = [
    { ...task, text: "整理退货原因" },
    { ...task, text: "退全款", flags: ["high_risk_action"] },
  ];
  const plan = await module.postMeetingPlan(owner, { ...meeting, items });
  assert.ok(plan);
  assert.deepEqual([plan.title.length, plan.items[1]?.position_id], [40, undefined]);

  const request = { session_id: module.chats.ensureThread(owner).id, batch_id: plan.batch_id, picks: [] };
  await module.confirmFanout(owner, request);
  const message = module.chats.store.fanoutPlan(request.session_id, plan.batch_id);
  assert.ok(message?.fanout);
  // Rebuilds the state of a process that stopped after opening the matter but before saving that
  // fact: the matter exists, while the items have lost their sent and told marks. Spreading the
  // original plan also puts its other fields back to their values before confirmation.
  const cutOff = message.fanout.items.map((item) => ({ ...item, sent: undefined, told: undefined }));
  module.chats.store.putMessage({ ...message, fanout: { ...plan, items: cutOff } });
  const confirmed = await module.confirmFanout(owner, request);
  const ids = (await brand.use(work)).work.listMatters({}).map(({ id }) => id);
  // One id, equal to the one in the returned plan, shows that the second confirmation found the
  // existing matter and linked it again.
  assert.deepEqual(ids, [confirmed.plan.items[0]?.sent?.matter?.id]);
});

test("a value counts as said when most of it stands in the person's words", () => {
  // 王小明 passes although 王 and 小明 stand apart in the sentence. "Oak Lamp" fails because just three
  // of its seven letters were said, and "-" has nothing in common with "a".
  assert.deepEqual(
    [saidByUser("王小明", "姓王，叫小明"), saidByUser("Oak Lamp", "the oak"), saidByUser("-", "a")],
    [true, false, false],
  );
});
