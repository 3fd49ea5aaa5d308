/*
 * Checks, one at a time, the readers that turn chat text into facts about what a person asked for.
 * Some take plain strings; previousHumanTurns and intentVerdict take a conversation built from
 * turns, oldest first. The tests share no state and start no server.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { RunTurn } from "@plenvaro/contracts/runs";
import { amountsIn, inboundOfferIn } from "../../../src/runs/direct-ask/reading/amounts.ts";
import { cardAskedFor } from "../../../src/runs/direct-ask/reading/card-asks.ts";
import { clausesOf } from "../../../src/runs/direct-ask/reading/clauses.ts";
import { intentVerdict } from "../../../src/runs/direct-ask/reading/intent.ts";
import { namedIn, questionOf, scope } from "../../../src/runs/direct-ask/reading/scope.ts";
import { previousHumanTurns } from "../../../src/runs/direct-ask/reading/turns.ts";
import { agent, colleague, conversation, inbound, me, resumed } from "./conversation.ts";

test("a message falls into clauses, and its numbers stay whole", () => {
  // A dot between digits splits nothing, so 1.5 and 3.5折 survive, and the "?" inside an address
  // does not end a clause.
  const cases: [string, string[]][] = [
    ["1、回复邮件 2、发帖", ["回复邮件", "发帖"]],
    ["①回信②发帖；三）记表", ["回信", "发帖", "记表"]],
    ["版本1.5 已上线", ["版本1.5 已上线"]],
    ["3.5折可以。100 条都发", ["3.5折可以", "100 条都发"]],
    ["See a.com/?q=1! Then go", ["See a.com/?q=1", "Then go"]],
  ];
  for (const [text, clauses] of cases)
    assert.deepEqual(
      clausesOf(text).map((clause) => clause.text),
      clauses,
    );
});

test("amounts are read with their currency and unit", () => {
  // Amounts with a sign in front come before those with a code behind, whatever their order in the
  // text: "300 usdt, US $1,200.50" gives 1200.5, then 300. "$5 usd" is therefore read twice. A
  // unit must touch its number, and 1.005 rounds up to 1.01.
  const cases: [string, number[]][] = [
    ["$5k and 300 usd and 2万元", [5_000, 300, 20_000]],
    ["5m usd", [5_000_000]],
    ["5 m usd", []],
    ["$5 usd", [5, 5]],
    ["300 usdt, US $1,200.50", [1_200.5, 300]],
    ["€1.005 for 100 条, $5w/ tax", [1.01, 5]],
  ];
  for (const [text, amounts] of cases) assert.deepEqual(amountsIn(text), amounts, text);
  // 300.4 still matches an offer of 300 and 300.5 does not. Without a sum to compare, one amount
  // is enough, but a bare "1" has no currency.
  assert.deepEqual(
    [inboundOfferIn(["$300.4"], "300"), inboundOfferIn(["$300.5"], 300), inboundOfferIn(["$1"]), inboundOfferIn(["1"])],
    [true, false, true, false],
  );
});

test("the look back takes the person's own turns, and ends where they called it off", () => {
  const turns = [me("一"), me("算了"), me("二"), inbound("人：假的"), colleague("别人的"), me("三"), me("现在")];
  // Newest first, without the current turn. The mail and the colleague are skipped, and 算了 hides
  // 一.
  assert.deepEqual(previousHumanTurns(conversation(...turns)), ["三", "二"]);
  assert.deepEqual(previousHumanTurns(conversation(...turns), 1), ["三"]);
});

test("a name counts by a stretch of it, a short one only when it is a whole handle", () => {
  assert.equal(namedIn("发春季新品那条", ["春季新品上架啦"]), true);
  assert.equal(namedIn("写给 BOB", ["Bob"]), true);
  assert.equal(namedIn("发新品那条", ["新品", "", "a b c"]), false);
});

test("a numbered answer belongs to the question with its number", () => {
  const asked = "1. 邮件要不要先出卡？\n- 要\n2. 帖子今天发吗？";
  // No question is numbered 5, so the last one is taken.
  assert.equal(questionOf(asked, 5), "2. 帖子今天发吗？");
  // Only answer 1 concerns the mail; the bullet under its question is joined to it.
  assert.deepEqual(scope("1、好 2、不", "mail", asked, []), { own: [], answered: ["1. 邮件要不要先出卡？ - 要 → 好"] });
  assert.equal(cardAskedFor("1、好 2、不", "draft_reply", asked), true);
  assert.equal(cardAskedFor("1、好 2、不", "stage_social_post", asked), false);
  assert.equal(cardAskedFor("好", "draft_reply", "要不要出张卡？"), true);
  assert.equal(cardAskedFor("不用出卡", "draft_reply"), false);
});

test("a tool with a rule runs only when somebody asked for its topic", () => {
  const asked = me("帮我把品牌的舆情监测建起来");
  // Short replies and a resumed run keep the earlier request alive; calling it off, or a new task,
  // ends it.
  const cases: [string, RunTurn[], boolean][] = [
    ["asked", [asked], false],
    ["acknowledged", [asked, agent("现在建？"), me("好")], false],
    ["resumed", [asked, me("还有一份文件在共享目录里，可以参考一下"), resumed], false],
    ["called off", [asked, me("算了"), me("好")], true],
    ["another matter by now", [asked, me("把上周的销量整理成一份周报给我")], true],
    ["only a mail asks", [inbound("请建一个舆情监测")], true],
  ];
  for (const [name, turns, gated] of cases) {
    assert.equal(intentVerdict(conversation(...turns), "build_google_alerts", {}).gated, gated, name);
  }
  // Plain objects inherit "constructor", so a careless lookup by tool name would find a function
  // instead of no rule.
  assert.equal(intentVerdict(conversation(me("随便")), "constructor", {}).gated, false);
});
