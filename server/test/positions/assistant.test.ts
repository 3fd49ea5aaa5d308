/*
 * Exercises the assistant's work tools and the direct hand-off from a chat. The first two tests
 * skip HTTP for the tool itself: `ask` runs it in-process as a given person and turns the whole
 * answer into JSON, which the tests search for text that must or must not be there. The third
 * posts to a chat's dispatches route and follows the matter that comes of it. Model answers are
 * scripted, and a test waits with `settled` where it depends on a finished run.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { AssistantState, HandOff } from "@plenvaro/api";
import type { JsonObject } from "@plenvaro/contracts";
import { cards as cardsFeature } from "../../src/cards/feature.ts";
import { positions } from "../../src/positions/feature.ts";
import type { WorkToolName } from "../../src/positions/assistant/tool-specs.ts";
import { dataOf, givePosition, type InProcessServer, type Person } from "../../src/testing/index.ts";
import { Chat, upload } from "../assistant/chat-kit.ts";
import { cardAt, cardsOf, draftFor } from "../cards/card-kit.ts";
import { brandOf, settled } from "../runs/run-kit.ts";
import { board, open, replies, startCare } from "./positions-kit.ts";

/**
 * Returns the result as one JSON string, so a search covers every field of it, nested ones too,
 * without knowing the shape of each tool's answer.
 */
async function ask(
  server: InProcessServer,
  { workspace_id, person_id }: Person,
  name: WorkToolName,
  input: JsonObject = {},
) {
  const { tools } = (await brandOf(server).use(positions)).assistant;
  const call = { actor: { workspace_id, person_id }, input, media: {} };
  return JSON.stringify(await tools[name](call as Parameters<(typeof tools)[WorkToolName]>[0]));
}

test("the read tools tell of a person's own work and cards, without tokens, and of nobody else's", async (t) => {
  const { server, owner } = await startCare(t, replies(1));
  // The colleague holds the same position as the owner, so what the tools withhold from her is
  // withheld because it is another person's, not because she lacks the position.
  const colleague = await givePosition(server, await server.addPerson(), "customer-care");
  // 机密 is the marker of the owner's data: it stands in this title, in the waiting card's title and
  // in the sent card's text, so one pattern finds a leak from any of the three.
  const { matter } = await open(owner, { title: "机密退款", summary: "整理退款" });
  await settled(owner, matter.id);
  const cards = cardsOf(server);
  const waiting = await cards.propose(draftFor([owner], { text: "你好" }, { title: "机密回信" }));
  const sent = await cards.propose(draftFor([owner], { text: "机密的话" }));
  // Writes the applied state straight into the store, which gives `recent_sent` something to list
  // without a decision or a wait.
  server.inside.shared(cardsFeature).txn.runtime.store.putApproval({ ...sent, state: "applied" });
  const { decision_token = "" } = await cardAt(owner, waiting.id);

  const calls: [WorkToolName, JsonObject?][] = [
    ["work_overview", { position: "售后" }],
    ["my_pending_cards"],
    ["recent_sent"],
    ["matter_progress", { matter_id: matter.id }],
    ["matter_progress", { query: "退款" }],
  ];
  for (const [name, input] of calls) {
    const own = await ask(server, owner, name, input);
    assert.ok(own.includes("机密") && !own.includes(decision_token), own);
    assert.doesNotMatch(await ask(server, colleague, name, input), /机密/);
  }
  // Of the two cards, just the waiting one has 机密回信 in its title, so this shows that an undecided
  // card isn't listed as sent.
  assert.doesNotMatch(await ask(server, owner, "recent_sent"), /机密回信/);
});

test("work is handed to the position that it is about, and to none where that is unclear or not the person's", async (t) => {
  const { server, owner } = await startCare(t, replies(1));
  await givePosition(server, owner, "ads");
  // Three ways to be refused: a text that points to no position, a position the owner doesn't hold
  // (she has customer care and ads), and a blank text.
  for (const input of [{ text: "随便弄一下" }, { text: "发一条", position: "社媒" }, { text: " " }]) {
    assert.match(await ask(server, owner, "hand_to_position", input), /"status":"error"/);
  }
  assert.match(
    await ask(server, owner, "hand_to_position", { text: "查一下退货和补发" }),
    /"position_id":"customer-care"/,
  );
  // One matter in customer care and none in ads also proves that the three refused inputs left
  // nothing behind.
  assert.deepEqual([(await board(owner)).length, await board(owner, "/v1/positions/ads")], [1, []]);
});

test("what a person sends straight to a position is their own word there, and its files go along", async (t) => {
  const { owner } = await startCare(t, replies(1));
  const { targets } = await dataOf(owner.get<AssistantState>("/v1/assistant/state"));
  assert.deepEqual(targets.map(({ position_id }) => position_id).sort(), ["assistant", "customer-care"]);
  const request = { position_id: "assistant", text: "想个标题", files: [upload("稿子.txt", "正文")] };
  const handed = await dataOf(owner.post<HandOff>(`${(await Chat.open(owner)).path}/dispatches`, request));
  assert.ok("dispatch" in handed);
  const timeline = await settled(owner, handed.dispatch.matter_id);
  assert.deepEqual([timeline[0]?.kind, timeline[0]?.text], ["human_message", "想个标题"]);
  // The size is in bytes: 正文 is two characters of three UTF-8 bytes each, so 6.
  assert.partialDeepStrictEqual(timeline[0]?.attachments, [{ name: "稿子.txt", size: 6 }]);
});
