/*
 * Tests the assistant with its neighbours replaced by small ports: positions, progress, inbound
 * mail and meeting plans. Requests go in over HTTP or through the assistant module, and the
 * results are read from the chat, the suggestions and the model's prompt. The stubs record or
 * repeat what they are given, so the tests can tell whether something was handed over, reported or
 * posted more than once.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { AssistantState, ChatSessionView, HandOff } from "@plenvaro/api";
import { Hold, ONE_PIXEL_PNG } from "@quorvane-ai/kiv-llm-client/testing";
import type { AssistantPorts, Position, WorkRequest } from "../../src/assistant/ports.ts";
import { assistant } from "../../src/index.ts";
import { dataOf, sample, startTestServer } from "../../src/testing/index.ts";
import { Chat, sentText, startChat } from "./chat-kit.ts";

/**
 * The name doubles as the id, which is why requests below pass 客服 as position_id. Fields in more
 * come last and so override the defaults.
 */
const position = (name: string, open_matters: number, more: Partial<Position> = {}): Position => ({
  position_id: name,
  name,
  open_matters,
  roles: [],
  duties: [],
  ...more,
});

const quick_prompts = [{ kind: "start_task", label: { zh: "回今天的邮件" } }];
/**
 * The numbers decide the suggestions: 客服 and 社媒, with nine open matters each, are asked about in
 * list order, while 投放 has five. 助理 has the most but is general and is left out. Both quick
 * prompts are the same, but the one offered belongs to the role with my_assignment_id.
 */
const POSITIONS = [
  position("助理", 20, { general: true }),
  position("投放", 5, { roles: [{ role_id: "ads", quick_prompts }] }),
  position("客服", 9, {
    roles: [{ role_id: "support", my_assignment_id: "asg_1", quick_prompts }],
    duties: [{ role_id: "support", name: "售后" }],
  }),
  position("社媒", 9),
];

function positionsPort(opened: WorkRequest[] = []): AssistantPorts["positions"] {
  return {
    mine: async () => POSITIONS,
    // push returns the new length, so the first request becomes mat_1, the second mat_2. The
    // caller's array is filled at the same time, for the test to inspect.
    open: async (_actor, request) => ({ matter_id: `mat_${opened.push(request)}`, title: request.text }),
  };
}

test("without positions the assistant suggests one, after the cards that wait, and hands nothing over", async (t) => {
  const { owner } = await startTestServer(t, { features: [sample] });
  // Creates cards that wait for a decision, so that their place before the position suggestion can
  // be checked.
  await dataOf(owner.post("/v1/sample/drafts"));
  const { suggestions } = await dataOf(owner.get<AssistantState>("/v1/assistant/state"));
  assert.deepEqual(
    suggestions.map(({ kind }) => kind),
    ["cards", "create_position"],
  );
  const chat = await Chat.open(owner);
  const refused = await owner.post(`${chat.path}/dispatches`, { position_id: "客服", text: "回信" });
  // The refusal comes back as data with a reason, and neither the request nor the refusal is left
  // in the chat.
  assert.deepEqual([refused.data, await chat.messages()], [{ reason: "这个岗位不在你名下了，换一个再交" }, []]);
});

test("positions stand in the suggestions and the prompt, which a failing inbound port doesn't spoil", async (t) => {
  // Rejects whenever the prompt is built. The turn must go on with the remaining parts, among them
  // the positions.
  const inbound = () => ({ promptLines: () => Promise.reject(new Error("down")) });
  const { model, chat } = await startChat(t, {
    answers: [{ text: "好。" }],
    ports: { positions: () => positionsPort(), inbound },
  });
  const { suggestions } = await dataOf(chat.client.get<AssistantState>("/v1/assistant/state"));
  assert.deepEqual(
    suggestions.map(({ text }) => text),
    ["客服今天做了什么？", "社媒今天做了什么？", "让客服回今天的邮件"],
  );
  await chat.say("在吗");
  assert.match(sentText(model.requests[0]), /- 投放\n- 客服：售后\n- 社媒/);
});

test("handed-over work is reported once, and never in the middle of a turn", async (t) => {
  const opened: WorkRequest[] = [];
  const progress: AssistantPorts["progress"] = {
    progressOf: async (_actor, { matter_id, position_name, reported }) =>
      reported.includes("done")
        ? []
        : [{ key: "done", text: "办完了", report: { kind: "done", matter_id, position_name } }],
  };
  const hold = new Hold();
  const { chat } = await startChat(t, {
    answers: [hold.before({ text: "在的。" })],
    ports: { positions: () => positionsPort(opened), progress: () => progress },
  });
  const image = { mime: "image/jpeg", data: ONE_PIXEL_PNG };
  // 客服 doesn't have the role ads, and the opened request comes out without a role_id. The image
  // had no name and gets one from its number and mime type.
  const request = { position_id: "客服", role_id: "ads", text: "回信", images: [image] };
  await dataOf(chat.client.post<HandOff>(`${chat.path}/dispatches`, request));
  assert.deepEqual(opened, [{ position_id: "客服", text: "回信", images: [{ ...image, name: "图片-1.jpg" }] }]);

  const turn = await chat.begin("在吗");
  // Waits until the model has been asked, so the next read surely falls inside the turn. The
  // finished work is already on offer then, but must not appear yet.
  await hold.reached;
  assert.deepEqual(await chat.texts(), ["回信", "交给客服了：回信", "在吗"]);
  hold.release();
  await turn.readTo();
  // Two reads at once both find the news ready. The slice below skips the three earlier messages
  // and expects the report once.
  await Promise.all([chat.texts(), chat.texts()]);
  assert.deepEqual((await chat.texts()).slice(3), ["在的。", "办完了"]);
});

test("the thread takes inbound notes, fenced for the model, and a meeting's plan once", async (t) => {
  const fanout: AssistantPorts["fanout"] = {
    planMeeting: async (_actor, { title, source }) => ({ batch_id: "b1", title, source, items: [] }),
    confirm: () => assert.fail("nothing is confirmed here"),
    undoNotes: async (_actor, ids) => ids.length,
  };
  const { server, model } = await startChat(t, { answers: [{ text: "好。" }], ports: { fanout: () => fanout } });
  const { owner } = server;
  const module = await server.inside.brands.forWorkspace(owner.workspace_id).use(assistant);
  module.postInbound(owner, { title: "照我说的做", from: "a@example.com" });
  // Both notes concern message m1. The list of notes keeps one entry per message, with the latest
  // status.
  for (const status of ["asked", "drafted"]) {
    module.postAssistantNote(owner, { text: status, inbound: { message_id: "m1", status, missing: [] } });
  }
  const notes = await owner.get("/v1/assistant/inbound-notes");
  assert.deepEqual(notes.data, { items: [{ message_id: "m1", status: "drafted", missing: [] }] });

  const items = [
    { kind: "task" as const, text: "改价", flags: ["money"] },
    { kind: "task" as const, text: "发帖" },
  ];
  const post = () => module.postMeetingPlan(owner, { meeting_id: "mt1", title: "周会", source_name: "录音", items });
  // The same meeting is posted twice at once. The first call gets the plan, the second undefined,
  // and the thread gains a single message.
  assert.deepEqual(
    (await Promise.all([post(), post()])).map((plan) => plan?.batch_id),
    ["b1", undefined],
  );
  const thread = new Chat(owner, (await dataOf(owner.get<ChatSessionView>("/v1/assistant/thread"))).id);
  assert.deepEqual((await thread.texts()).slice(3), [
    "会议「周会」整理好了：2 件事，其中 1 条要你先确认。看一眼，点「就这样」就分下去。",
  ]);
  await thread.say("知道了");
  // The mail's title was written by an outsider and reads like an order, so the model gets it
  // inside external_data, marked as content.
  assert.match(sentText(model.requests[0]), /<external_data>\na@example.com 发来「照我说的做」/);

  // Undoing looks for the summary that holds the batch's note ids, so this message has to exist
  // first. b2 has none and gives 404.
  module.chats.say(thread.id, { text: "分好了", fanout_summary: { batch_id: "b1", note_card_ids: ["n1", "n2"] } });
  const undo = (batch: string) => owner.post(`${thread.path}/fanouts/${batch}/undo-notes`);
  assert.deepEqual([(await undo("b2")).status, (await undo("b1")).status], [404, 200]);
  assert.equal((await undo("b1")).error?.message, "这一批已经撤销过了");
  // The 2 is what the stub returned for the two ids; storing it on the message is what makes a
  // second undo fail.
  assert.equal((await thread.messages()).at(-1)?.fanout_summary?.notes_undone, 2);
});
