/*
 * Runs whole chat turns against scripted model servers and compares what the listener was streamed
 * with what the chat stored. The first test starts the program as a process, kills it and starts
 * it again on the same data; the others use a test server and vary the source, the failure or the
 * halt. Scripted answers are consumed in order across turns, so the number and order of model
 * calls matter throughout.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { Hold, startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import { startModelServer as startMessagesServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { NO_MODEL_MESSAGE } from "../../src/models/no-model.ts";
import { addModelSource, Computer, dataOf, startTestServer } from "../../src/testing/index.ts";
import { Chat, sentMessages, sentText, startChat } from "./chat-kit.ts";

/**
 * Searches the raw bytes of each file below the directory for the text in UTF-8 and returns bare
 * file names. An empty list means the text is nowhere in plain form. A missing directory throws,
 * so a wrong path can't pass as an empty result.
 */
function filesHolding(directory: string, text: string): string[] {
  return readdirSync(directory, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && readFileSync(join(entry.parentPath, entry.name)).includes(text))
    .map(({ name }) => name);
}

test("the program streams an answer, and after a kill the chat is there, sealed, and goes on", async (t) => {
  const computer = new Computer(t);
  const program = await computer.serve();
  const owner = await program.signIn();
  const hold = new Hold();
  // The model stops after the first half until the hold is released. That makes the check for the
  // first half meaningful: it arrives while the second hasn't been sent.
  const answers = [{ text: hold.between("先写标题，", "再写正文。") }, { text: "好。" }];
  const model = await addModelSource(t, owner, { answers });
  const chat = await Chat.open(owner);

  const turn = await (await chat.begin("黑五邮件怎么写")).readTo("text");
  assert.equal(turn.text, "先写标题，");
  // Must come before reading to the end, which would otherwise wait for a second half that stays
  // held.
  hold.release();
  await turn.readTo();
  assert.deepEqual(turn.all("answer")[0]?.answer.model, { id: "local/test-model" });

  await program.process.kill();
  // The key, the question and the answer must all have been written unreadably. The restart below
  // shows that the chat can still be read back from those same files.
  for (const secret of [model.apiKey, "黑五邮件", "再写正文"])
    assert.deepEqual(filesHolding(computer.dataDir, secret), []);
  const again = new Chat(await (await computer.serve()).signIn(), chat.id);
  assert.deepEqual(await again.texts(), ["黑五邮件怎么写", "先写标题，再写正文。"]);
  await again.say("短一点");
  // The slice skips the leading message and takes the two that follow: the old question and its
  // answer. So the restarted program gives the model the history as well as showing it to the
  // person.
  assert.deepEqual(sentMessages(model.requests[1]).slice(1, 3), [
    { role: "user", content: "黑五邮件怎么写" },
    { role: "assistant", content: "先写标题，再写正文。" },
  ]);
});

test("an Anthropic-compatible source answers", async (t) => {
  const { owner } = await startTestServer(t);
  await using model = await startModelServer({ otherwise: { text: "在的。" } });
  const source = { kind: "anthropic_compatible", base_url: model.origin, model: "test-model", api_key: model.apiKey };
  await dataOf(owner.put("/v1/models/providers/other", source));
  const chat = await Chat.open(owner);
  // Two turns, because the second request also carries an earlier assistant reply, which must fit
  // this wire format too.
  for (const text of ["在吗", "还在吗"]) assert.equal((await chat.say(text)).text, "在的。");
  assert.equal(model.requests[1]?.wire, "messages");
});

test("the environment's source answers on the Messages wire, also after a question that got no answer", async (t) => {
  await using model = await startMessagesServer({ answers: [{ status: 400, message: "no" }, { text: "在的。" }] });
  const { owner } = await startTestServer(t, { env: { ...model.environment, PLENVARO_QUORVANE_MESSAGES: "1" } });
  const chat = await Chat.open(owner);
  // The refused question remains in the history without a reply, so the next request has to cope
  // with two questions in a row.
  assert.equal((await chat.say("在吗")).frames.at(-1)?.type, "error");
  assert.equal((await chat.say("还在吗")).text, "在的。");
  // On this path the request doesn't ask for a stream, yet the turn delivers its text all the
  // same.
  assert.notEqual(model.requests[1]?.body.stream, true);
});

test("without a model a turn fails at once, says how to add one, and stores nothing", async (t) => {
  const chat = await Chat.open((await startTestServer(t)).owner);
  // The exact comparison allows one frame and nothing before it. Unlike a turn stopped by the
  // halt, this one doesn't keep the question.
  assert.deepEqual((await chat.say("在吗")).frames, [{ type: "error", message: NO_MODEL_MESSAGE }]);
  assert.deepEqual(await chat.messages(), []);
});

test("a key that the provider echoes shows nowhere", async (t) => {
  const { server, model, chat } = await startChat(t);
  const key = model.apiKey;
  // The server was set up with the old key, so changing what the provider accepts makes the call
  // fail. The old key is saved first because this assignment overwrites it.
  model.apiKey = "sk-another-one";
  const { frames } = await chat.say("在吗");
  const events = server.inside.brands.forWorkspace(server.owner.workspace_id).events.read({});
  assert.equal(frames.at(-1)?.type, "error");
  // Covers the three ways out through the program: the stream, the stored messages and the event
  // log. The files are searched separately below.
  assert.ok(!JSON.stringify([frames, await chat.messages(), events]).includes(key));
  assert.deepEqual(filesHolding(server.dataDir, key), []);
});

test("a retry makes the listener drop what it got, but not what an earlier call said", async (t) => {
  // The first call ends with a tool request, the second breaks off halfway and the third is its
  // retry. One reset is expected, which discards 一半 but keeps 我查一下。 from the finished first call.
  const answers = [
    { text: "我查一下。", toolCalls: [{ name: "nothing" }] },
    { text: "一半", end: "cut" as const },
    { text: "完整的" },
  ];
  const tool = { name: "nothing", description: "", run: async () => ({ status: "ok" as const, data: {} }) };
  const { chat } = await startChat(t, { answers, ports: { tools: () => [tool] } });
  const turn = await chat.say("在吗");
  assert.equal(turn.all("reset").length, 1);
  assert.equal(turn.text, "我查一下。\n\n完整的");
  assert.deepEqual(await chat.texts(), ["在吗", turn.text]);
});

test("when another source stands in, the chat says so, and the next model is told of the change", async (t) => {
  const { server, model, chat } = await startChat(t, { answers: [{ status: 401, message: "no" }] });
  await addModelSource(t, server.owner, { id: "second", otherwise: { text: "我来答。" } });
  const [notice] = (await chat.say("在吗")).all("notice");
  // Index 1 is the answer, after the question. The notice is stored with it, so it is still there
  // when the chat is opened later.
  const answer = (await chat.messages())[1];
  assert.deepEqual([answer?.model?.id, answer?.notices], ["second/test-model", [notice?.text]]);

  const third = await addModelSource(t, server.owner, { id: "third", otherwise: { text: "好。" } });
  await chat.say({ text: "换一个", model: "third/test-model" });
  assert.match(
    sentText(third.requests[0]),
    /generated by second\/test-model; the session continues with third\/test-model/,
  );
  // One request, the refused one: choosing a model by name went straight to the third source.
  assert.equal(model.requests.length, 1);
  // A chosen model that doesn't exist is an error. No other source stands in for it, unlike the
  // failed default above.
  assert.match((await chat.say({ text: "再换", model: "gone/x" })).all("error")[0]?.message ?? "", /用不了/);
});

test("under the halt no provider is asked, and the question can be answered afterwards", async (t) => {
  const { server, model, chat } = await startChat(t, { otherwise: { text: "在的。" } });
  await dataOf(server.owner.put("/v1/halt", { scope: "model", on: true }));
  assert.equal((await chat.say("在吗")).frames.at(-1)?.type, "error");
  assert.equal(model.requests.length, 0);
  await dataOf(server.owner.put("/v1/halt", { scope: "model", on: false }));
  // Carries no text, so it answers the question already stored; the list below has 在吗 once.
  await chat.say({ regenerate: true });
  assert.deepEqual(await chat.texts(), ["在吗", "在的。"]);
  // Being stopped by the halt is an intended state and must not be reported as a fault.
  assert.deepEqual(server.reports, []);
});
