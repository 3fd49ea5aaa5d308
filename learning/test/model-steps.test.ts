/*
 * Checks the steps that involve a model without calling one: fixed answers stand in for it, and
 * the nightly plan is worked out from a pool alone.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createMemoryDistiller, planDeletionRefine } from "../src/index.ts";
import { refinedRuleOf } from "../src/refinement.ts";
import { BRAND, createPool } from "./learning-kit.ts";

test("the distiller keeps, drops, or gives no judgement", async () => {
  // A verdict needs a readable answer. Text that is too short to be a rule means drop, while a
  // missing text, a list, no answer or a failed call gives undefined. The emoji case shows that
  // the cut to 120 counts whole characters.
  const cases: [string | undefined | Error, unknown][] = [
    ['```JSON\n{"keep":true,"text":" 落款写客服组。"}\n```', { keep: true, text: "落款写客服组" }],
    ['我看 {"keep":false} 就好', { keep: false }],
    ['{"keep":true,"text":"好。"}', { keep: false }],
    [JSON.stringify({ keep: true, text: "😀".repeat(200) }), { keep: true, text: "😀".repeat(120) }],
    ['{"keep":true}', undefined],
    ["[1]", undefined],
    [undefined, undefined],
    [new Error("down"), undefined],
  ];
  for (const [answer, verdict] of cases) {
    const complete = async () => (answer instanceof Error ? Promise.reject(answer) : answer);
    const distill = createMemoryDistiller({ complete });
    assert.deepEqual(await distill({ ...BRAND, candidate: "落款", source: "card" }), verdict, String(answer));
    // A blank candidate is dropped whatever the model would say, even where the call would fail.
    assert.deepEqual(await distill({ ...BRAND, candidate: " ", source: "card" }), { keep: false });
  }
});

test("a refined rule is read without its trimmings, and an echo is none", () => {
  // The first answer loses its blank lines, "1.", the label, the quotes and then the full stop, in
  // that order. The last four fail as a repeated deletion, as too short, as one character over 80,
  // and as empty.
  const cases: [string, string | undefined][] = [
    ["\n  \n1. 规矩：「没出错就别道歉。」\n因为……", "没出错就别道歉"],
    ['- RULE : "Skip apologies."', "Skip apologies"],
    ["不要写：给您添麻烦了", undefined],
    ["不要", undefined],
    ["长".repeat(81), undefined],
    ["", undefined],
  ];
  for (const [raw, rule] of cases) assert.equal(refinedRuleOf(raw), rule, raw);
});

test("the night's plan takes the most often deleted first, up to its cap", () => {
  const { pool, decide } = createPool();
  // Three passages get 3, 4 and 1 hits. The last is too weak to be due, so with room for one call
  // the plan takes the second and defers the first.
  for (const [passage, times] of [
    ["给您添麻烦了", 3],
    ["感谢耐心等待", 4],
    ["祝您生活愉快", 1],
  ] as const) {
    const edit_diff = { before: `包裹已经发出。${passage}。`, after: "包裹已经发出。" };
    for (let n = 0; n < times; n += 1) decide({ action: "approve_edited", edit_diff });
  }
  const { lessons, deferred, estimate } = planDeletionRefine(pool.list(BRAND), { maxCalls: 1.9 });
  assert.deepEqual([lessons.map(({ text }) => text), deferred, estimate.calls], [["不要写：感谢耐心等待"], 1, 1]);
  // With the picked rule rejected, the one that was deferred is all that remains.
  const rejectedKeys = new Set(lessons.map(({ semantic_key }) => semantic_key));
  assert.deepEqual(
    planDeletionRefine(pool.list(BRAND), { rejectedKeys }).lessons.map(({ hits }) => hits),
    [3],
  );
});
