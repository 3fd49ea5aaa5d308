/*
 * Pins the check that a text passes before it goes out. duplicateSentences, tokens and windowSpan
 * are tested as building blocks, and checkOutwardText combines repeats, leaks and promises into
 * one list of hits. outwardProblems then turns these hits into instructions for a rewrite, and
 * outwardCheckResult into a status.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  checkOutwardText,
  duplicateSentences,
  outwardCheckResult,
  outwardProblems,
  tokens,
  windowSpan,
} from "@plenvaro/contracts/text";

const THANKS = "Thank you for reaching out about the tent.";

test("a long sentence may stand once, a greeting as often as it likes", () => {
  const reworded = [
    "Our folding camping chairs carry heavy loads across rough mountain trails.",
    "The folding camping chair also carry heavy load across rough mountain trail!",
  ];
  // Three copies give one entry, the second copy. Case, punctuation and plural endings don't make
  // a sentence different, while short greetings may repeat.
  const cases: [sentences: string[], repeated: string[]][] = [
    [[THANKS, THANKS.toUpperCase(), THANKS], [THANKS.toUpperCase()]],
    [["Thanks a lot!", "Thanks a lot!", "谢谢您。", "谢谢您。"], []],
    [["感谢您对我们产品的支持。", "感谢您，对我们产品的支持！"], ["感谢您，对我们产品的支持！"]],
    [reworded, reworded.slice(1)],
    [["Please send the tracking number.", "Send the tracking number, please."], []],
  ];
  for (const [sentences, repeated] of cases) {
    assert.deepEqual(
      duplicateSentences(sentences).map(({ sentence }) => sentence),
      repeated,
    );
  }
  // Stop words and the year are dropped and endings are cut, so "shipping" becomes "shipp".
  // Chinese text becomes overlapping pairs, here even across the x.
  assert.deepEqual([...tokens("The boxes, shipping 2024 glass 帐篷x包")], ["box", "shipp", "glass", "帐篷", "篷包"]);
});

test("internal words leak unless they are public, and ordinary words don't", () => {
  const options = {
    internal: [
      { kind: "tag", text: "Pro" },
      { kind: "tag", text: "camping" },
      { kind: "tag", text: "难缠" },
      { kind: "score", text: "87" },
      { kind: "note", text: "Haggles a lot, never go above the first offer" },
      { kind: "reason", text: "粉丝虽然不多但是报价很低，适合试水 TrailMaster" },
    ],
    public: ["I review camping gear", "[Test] Five tents in the rain"],
  };
  // "camping" is an internal tag but also stands in a public text, so it is no leak. The score 87
  // may appear as a price, and a [Test] quoted from a public title is no test marker.
  const cases: [string, string[]][] = [
    ["You are a real PRO to us.", ["leak"]],
    ["听说您比较难缠。", ["leak"]],
    ["We were told to never go above the  first offer.", ["leak"]],
    ["您的粉丝虽然不多但是报价很低。", ["leak"]],
    ["We have classified you as a good fit.", ["classification"]],
    ["我们已将您标记为重点对象。", ["classification"]],
    ["Your lead score is high.", ["score"]],
    ["【测试】合作邀请", ["test_marker"]],
    ["This is a test email.", ["test_marker"]],
    ["Our TrailMaster product for camping costs $87.", []],
    ["Loved your [Test] Five tents in the rain.", []],
    ["We tagged you in our post, and would love you to test the tent.", []],
    ["产品通过了防水测试，用户评分很高。", []],
  ];
  for (const [text, kinds] of cases) {
    assert.deepEqual(
      checkOutwardText(text, options).hits.map(({ kind }) => kind),
      kinds,
      text,
    );
  }
  // The texts share ten characters in a row, but the result is a window of eight, the first that
  // matches.
  assert.equal(windowSpan("他粉丝虽然不多但是报价很低", "这人粉丝虽然不多但是报价低"), "粉丝虽然不多但是");
  assert.equal(windowSpan("a short one", "short"), undefined);
});

test("hits come in text order, each with its instruction", () => {
  const text = `${THANKS} We will refund you $2000. ${THANKS}\n您是我们的备胎。`;
  // An empty commitment_known means that nothing was promised, so the refund is a hit.
  const result = checkOutwardText(text, { internal: ["备胎"], commitment_known: [] });
  assert.deepEqual(outwardProblems(result), [
    "「We will refund you $2000.」替用户答应了他没答应过的事（退款（2000））：改成复述对方的要求 + 「我们确认后回复」，不写 can / will / accept",
    `「${THANKS}」写了两遍：只留一次`,
    "「您是我们的备胎。」写出了内部标签「备胎」。删掉或改写这句：不要提到对方被分类、打标签、打分或测试，也不要换个说法暗示",
  ]);
  assert.equal(outwardCheckResult(result, "2026-01-01T00:00:00Z").status, "flagged");
  // Without commitment_known the promise is not checked at all, and the same text passes.
  assert.deepEqual(checkOutwardText(text, { duplicates: false }), { ok: true, hits: [] });
});
