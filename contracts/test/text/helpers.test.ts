/*
 * Pins the small text helpers: splitting into sentences, cutting to a length, spotting Chinese,
 * Japanese or Korean text, and finding JSON in an answer.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { cutCharacters, cutText, hasCjk, jsonInAnswer, splitSentences, tailOfText } from "@plenvaro/contracts/text";
import * as fc from "fast-check";

test("sentences keep their marks and blanks, and don't end inside prices, abbreviations and addresses", async () => {
  const cases = [
    ["It costs $19.99, e.g. in red. ", "Write to a.b@shop.example.com! ", "Thanks"],
    ["他说：「好的。」", "真的吗？！", "明天见\n\n", "再见"],
    ["See https://shop.example/a?b=1 for Dr. Lee's note.\r\n", 'She said "no." ', "Well…"],
  ];
  for (const sentences of cases) assert.deepEqual(splitSentences(sentences.join("")), sentences);
  // The small alphabet makes stops, closing quotes and line breaks collide often. Joining the
  // pieces must always restore the input.
  const text = fc.string({ unit: fc.constantFrom(..."a1 .。!\n」".split("")) });
  await fc.assert(fc.property(text, (one) => splitSentences(one).join("") === one));
});

test("no cut leaves half a character", () => {
  // Limits count UTF-16 units and the emoji takes two, so a limit of 2 gives just "a" instead of
  // half a pair.
  assert.deepEqual(
    [0, 1, 2, 3, 9].map((most) => cutText("a😀b", most)),
    ["", "a", "a", "a😀", "a😀b"],
  );
  assert.deepEqual(
    [0, 1, 2, 3, 9].map((most) => tailOfText("a😀b", most)),
    ["", "b", "b", "😀b", "a😀b"],
  );
  // Here the limit counts whole characters, so 2 keeps both emoji.
  assert.deepEqual(
    [0, 1, 2, 9].map((most) => cutCharacters("😀😀b", most)),
    ["", "😀", "😀😀", "😀😀b"],
  );
});

test("Chinese punctuation alone is no Chinese text", () => {
  assert.deepEqual(["ok 好", "かな", "한", "ok，！"].map(hasCjk), [true, true, true, false]);
});

test("JSON is found in a model's answer", () => {
  // Brackets that hold no JSON, such as {thing} and [note], don't end the search.
  const cases: [string, unknown][] = [
    [' {"a":"```"} ', { a: "```" }],
    ['Sure {thing}:\n```json\n{"a":1}\n```\nDone.', { a: 1 }],
    ['结果是 [{"a":1}]。', [{ a: 1 }]],
    ['[note] here: {"a":[1]} bye', { a: [1] }],
    ['{"a":', undefined],
    ["", undefined],
  ];
  for (const [answer, value] of cases) assert.deepEqual(jsonInAnswer(answer), value, answer);
});
