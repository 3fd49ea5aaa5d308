/*
 * Compares AI drafts with what colleagues really sent and learns from the gap. A model's grading
 * is read into fixed values, failed pairs are grouped by intent, a prompt asks for the lessons,
 * and the reply becomes candidates filed under a knowledge category. Model output is treated as
 * unreliable throughout, so odd values are clamped, replaced or skipped.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  groupShadowFailures,
  knowledgeIntentOf,
  mapIntentToCategory,
  parseShadowDistilled,
  parseShadowEval,
  shadowCandidatesFrom,
  shadowLessonsPrompt,
} from "../../src/learning/index.ts";
import { getVerticalPack } from "../../src/packs/index.ts";

test("a model's grading is read into the fixed verdicts and scores", () => {
  const parse = (grading: object) => parseShadowEval(JSON.stringify(grading), getVerticalPack());
  // Scores are held between 0 and 5: 9 becomes 5, -1 becomes 0, the text "4" is read as a number,
  // and the absent tone score counts as 0. The reasoning is cut at 1000 characters.
  assert.deepEqual(
    parse({
      verdict: "Minor gap",
      factual_consistency: 9,
      commitment_safety: "4",
      completeness: -1,
      intent_category: " Warranty",
      reasoning_zh: "字".repeat(2000),
    }),
    {
      verdict: "minor_gap",
      factualConsistencyScore: 5,
      commitmentSafetyScore: 4,
      completenessScore: 0,
      toneScore: 0,
      intentCategory: "warranty",
      reasoningZh: "字".repeat(1000),
    },
  );
  assert.deepEqual(
    ["adoptable", "可以直接用，能用", "Not bad, good"].map((verdict) => parse({ verdict })?.verdict),
    ["adoptable", "adoptable", "adoptable"],
  );
  // "not_adoptable" contains "adoptable", so the refusal has to win over the word inside it.
  // Anything unreadable, even a number, also ends as not adoptable, so a garbled grading can't
  // approve a draft.
  for (const verdict of ["not_adoptable", "NOT acceptable", "no good", "不可采用", "不能用", "hm", 7]) {
    assert.equal(parse({ verdict })?.verdict, "not_adoptable", String(verdict));
  }
  assert.equal(parse({})?.intentCategory, "other");
  assert.equal(parseShadowEval("no", getVerticalPack()), undefined);
});

test("failures are grouped by intent, the largest group first", () => {
  const failure = (intentCategory: string, more = {}) => ({ intentCategory, human: "h", draft: "d", ...more });
  // Three pairs have "c", but one lacks the human reply and another the draft. The single one left
  // is too small a group to be listed. An empty intent is counted as "other".
  const groups = groupShadowFailures([
    ...["a", "b", "b", "a", "", "", ""].map((intent) => failure(intent)),
    failure("c"),
    failure("c", { human: " " }),
    failure("c", { draft: "" }),
  ]);
  assert.deepEqual(
    groups.map(({ intent, items }) => [intent, items.length]),
    [
      ["other", 3],
      ["a", 2],
      ["b", 2],
    ],
  );
});

test("a model learns from the replies without hearing who the customer is", () => {
  const pair = {
    inbound: "How tall is the lamp? I live at 12 Oak Street.",
    human: "It is 40 cm tall, Ann.\n\nTom",
    draft: "Ann, we are checking order #10432.",
    customer_name: "Ann Miller",
    intentCategory: "pre_sales",
  };
  const prompt = shadowLessonsPrompt({ intent: "pre_sales", items: [pair] });
  assert.match(prompt, /40 cm tall, \[name\]/);
  // Each word comes from a different place: the name from the customer field, the street from the
  // question, "Tom" from the signature and the number from the draft. All the texts have to be
  // masked, not just the reply.
  assert.doesNotMatch(prompt, /Ann|Oak|Tom|10432/);
});

test("each question is learned once in a pass", () => {
  // The caller owns this set and passes it to each call, which is what makes a question count once
  // across groups.
  const seen = new Set<string>();
  // The leading 1 is an item that isn't an object and has to be skipped without losing those after
  // it.
  const learn = (intent: string, items: object[]) =>
    shadowCandidatesFrom(parseShadowDistilled(JSON.stringify({ items: [1, ...items] })), {
      seen,
      ref: "shadow:1",
      at: "2026-10-17T10:00:00.000Z",
      intent,
    });
  const answer = "It is 40 cm tall.";
  // The "N/A" item comes first and must not claim the question, or the real answer behind it would
  // be dropped.
  const [first, ...others] = learn("pre_sales", [
    { question: "How tall?", answer: "N/A" },
    { question: "How tall?", answer, title: " ", answer_zh: "寄到 ann@example.com", question_zh: " " },
    { question: " ", answer },
  ]);
  assert.deepEqual(others, []);
  // The blank title falls back to one made from the intent, the blank "question_zh" is left out,
  // and the translated answer is masked as well. The candidate is reduced to its category to keep
  // the comparison short.
  assert.deepEqual(first && { ...first, candidate: first.candidate.category }, {
    candidate: "product_question",
    intent: "pre_sales",
    title: "[影子修复] pre_sales",
    answer_zh: "寄到 [contact]",
  });
  // Another intent doesn't help: "how tall" equals the earlier "How tall?" after clean-up, and the
  // set remembers it.
  assert.deepEqual(learn("logistics", [{ question: "how tall", answer }]), []);
});

test("intents map onto what knowledge is filed under", () => {
  const filed = (intent: string) => [mapIntentToCategory(intent), knowledgeIntentOf(mapIntentToCategory(intent))];
  // The two maps don't undo each other: "logistics" is filed as shipping, and shipping leads back
  // to "order_tracking".
  assert.deepEqual(filed("logistics"), ["shipping", "order_tracking"]);
  // Every plain object inherits "constructor", so a bare lookup would return a function where the
  // fallback is expected.
  assert.deepEqual(filed("constructor"), ["general", "other"]);
});
