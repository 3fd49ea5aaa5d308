/*
 * These tests drive one chat through a scripted model and look at what happens when people write,
 * leave or ask again while a turn is under way. The first argument of control is the model's
 * script: answers are used up in order, and a held or stalled one keeps the turn open long enough
 * to act on it. Results are then read from three sides: the frames of a reply, the stored
 * messages, and the requests the model received.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Hold } from "@quorvane-ai/kiv-llm-client/testing";
import { MAX_STEPS } from "../../src/assistant/turn/answer-steps.ts";
import { MAX_FOLLOWUPS } from "../../src/assistant/turn/turn.ts";
import { assistant } from "../../src/index.ts";
import { until } from "../../src/testing/index.ts";
import { sentMessages, sentText, startChat, upload } from "./chat-kit.ts";

const BUSY = "这条对话还在答上一句，先停下它或者等它答完";

/** A distiller that waits: while it does, the reply has closed and the turn still runs. */
function slowDistiller() {
  // One finisher per distiller that is waiting, oldest first. Each call of reached takes one off,
  // so a round can only let go the turn it waited for.
  const waiting: (() => void)[] = [];
  const distill = () => new Promise<{ keep: false }>((resolve) => waiting.push(() => resolve({ keep: false })));
  return { ports: { distill: () => distill }, reached: () => until(() => waiting.shift()) };
}

test("a message during the answer is inserted, and what can't steer is refused", async (t) => {
  const hold = new Hold();
  const { model, chat } = await startChat(t, {
    answers: [{ text: hold.between("一", "二") }, { text: "English now" }],
  });
  // Reading up to the first text frame proves that the answer is open at "一" before the next
  // message goes out. Without it the message could arrive too early or too late to be inserted.
  const turn = await (await chat.begin("数数")).readTo("text");

  const steering = await chat.say({ text: "用英文", files: [upload("a.zip", "PK\0\0")] });
  assert.deepEqual(steering.frames[0], { type: "notice", text: "「a.zip」：这不是一个 zip 包，或者它不完整" });
  assert.equal(steering.all("steered")[0]?.mode, "inserted");
  // Redoing an answer or going back to an earlier message would rewrite what the open turn builds
  // on, so both get the busy error. The blank text gets its own reason, which shows that it is
  // checked during a turn as well.
  for (const [input, message] of [
    [{ regenerate: true }, BUSY],
    [{ target: "fmsg_1" }, BUSY],
    [{ text: " " }, "说一句再发（现在是空的）"],
  ] as const) {
    assert.deepEqual((await chat.say(input)).frames, [{ type: "error", message }]);
  }
  assert.equal((await chat.client.delete(chat.path)).status, 409);

  hold.release();
  await turn.readTo();
  assert.deepEqual(await chat.texts(), ["数数", "一二", "用英文", "English now"]);
  // The id in the steered frame is the stored one, so a client can match the two.
  assert.equal((await chat.messages())[2]?.id, steering.all("steered")[0]?.user.id);
  assert.match(sentMessages(model.requests[1]).at(-1)?.content ?? "", /^用英文\n\n附件「a.zip」：读不出文字/);
});

test("late messages become one follow-up, and after the last follow-up they stay unanswered", async (t) => {
  const { ports, reached } = slowDistiller();
  // The remember part is cut from what is stored: the texts below hold just "好".
  const { model, chat } = await startChat(t, { ports, otherwise: { text: "好<remember>回答要简短一些</remember>" } });
  const turn = await chat.begin("开始");
  for (let round = 1; round <= MAX_FOLLOWUPS; round += 1) {
    const goOn = await reached();
    // Both messages must come in before goOn, since the follow-up starts once the distiller has
    // finished and takes along what is queued by then.
    for (const text of [`甲${round}`, `乙${round}`])
      assert.equal((await chat.say(text)).all("steered")[0]?.mode, "queued");
    goOn();
  }
  await turn.readTo();
  const texts = await chat.texts();
  assert.deepEqual(texts.slice(0, 4), ["开始", "好", "甲1\n\n乙1", "好"]);
  // The last pair stays as two separate messages, while an answered pair is joined by a blank
  // line. The limit counts the first answer too: if it were 3, there would be three requests, and
  // the messages of round 3 would stay open.
  assert.deepEqual(texts.slice(-3), ["好", `甲${MAX_FOLLOWUPS}`, `乙${MAX_FOLLOWUPS}`]);
  assert.equal(model.requests.length, MAX_FOLLOWUPS);
});

test("leaving stops the turn: what was written and what was inserted stay", async (t) => {
  const { server, chat } = await startChat(t, { answers: [{ text: "写到一半", end: "stall" }, { text: "好。" }] });
  const leave = new AbortController();
  await (await chat.begin("写一篇", leave.signal)).readTo("text");
  await chat.say("短一点");
  leave.abort();
  const { chats } = await server.inside.brands.forWorkspace(server.owner.workspace_id).use(assistant);
  // The client that left gets no closing frame, so the end of the turn is watched inside the
  // server. Reading the messages earlier could miss the stopped mark.
  await until(() => chats.inflight.size === 0);
  assert.deepEqual(
    (await chat.messages()).map(({ text, stopped }) => [text, stopped]),
    [
      ["写一篇", undefined],
      ["写到一半", true],
      ["短一点", undefined],
    ],
  );
  // A new message gets the second scripted answer, so the stopped turn no longer blocks the chat.
  assert.equal((await chat.say("继续")).text, "好。");
});

test("a brand that closes ends its turns and keeps what they wrote", async (t) => {
  const { server, chat } = await startChat(t, { answers: [{ text: "写到一半", end: "stall" }] });
  const turn = await (await chat.begin("写一篇")).readTo("text");
  await server.inside.brands.dispose(server.owner.workspace_id);
  await turn.readTo();
  assert.deepEqual(await chat.texts(), ["写一篇", "写到一半"]);
  assert.deepEqual(server.reports, []);
});

test("a model that never stops calling tools is told to answer, and then cut off", async (t) => {
  // The tool fails on each call, and the model asks for it again every time, so nothing but the
  // step limit can end this turn.
  const tool = { name: "look", description: "", run: () => Promise.reject(new Error("broken")) };
  const { model, chat } = await startChat(t, {
    ports: { tools: () => [tool] },
    otherwise: { toolCalls: [{ name: "look" }] },
  });
  assert.equal((await chat.say("查")).frames.at(-1)?.type, "error");
  assert.equal(model.requests.length, MAX_STEPS);
  // The last request carries both the failed tool result and, after it, the word that tools are
  // over. The [^]* lets the match run across line breaks.
  assert.match(sentText(model.requests.at(-1)), /tool_failed[^]*不能再用工具了/);
});

test("an answer is replaced only by one that succeeds, and an earlier message is answered without what followed", async (t) => {
  // One answer per request, in order: the third makes the first regeneration fail, the fourth
  // serves the second one, and the fifth answers the first question anew.
  const answers = [
    { text: "答一" },
    { text: "答二" },
    { status: 400, message: "no" },
    { text: "重答二" },
    { text: "再答一" },
  ];
  const { model, chat } = await startChat(t, { answers });
  const [first] = (await chat.say("问一")).all("user");
  await chat.say("问二");
  await chat.say({ regenerate: true });
  assert.ok((await chat.texts()).includes("答二"));
  await chat.say({ regenerate: true });
  assert.deepEqual(await chat.texts(), ["问一", "答一", "问二", "重答二"]);
  // The model must not see the answer it is replacing, or it might just repeat it.
  assert.doesNotMatch(sentText(model.requests[3]), /答二/);

  const [again] = (await chat.say({ target: first?.user.id })).all("answer");
  assert.equal(again?.answer.reply_to, first?.user.id);
  assert.doesNotMatch(sentText(model.requests[4]), /答一|问二/);
});
