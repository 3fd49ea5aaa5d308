/*
 * Checks what people get to read on a card, where a rule is placed, which lessons earn a card, and
 * when a promotion passes. The story, section and promotion tests call their functions directly
 * with plain values, while the test of daily proposals fills a real pool first.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { bestSection, dailyProposals } from "../src/cards/proposals.ts";
import { promotionCriteria } from "../src/cards/promotions.ts";
import { type LessonSource, storyOf } from "../src/cards/story.ts";
import { BRAND, createPool, NOW } from "./learning-kit.ts";

const SECTIONS = [
  { id: "facts", heading: "数字和事实", body: "金额只写查到的。" },
  { id: "policy", heading: "退款政策", body: "退款要人批。" },
  { id: "end", heading: "交活", body: "先说结论。" },
];

test("the story says when, where and what the person did", () => {
  // The number sets both the day and the card id, so it has to stay a single digit for the date to
  // be valid.
  const on = (card: number, more: Partial<LessonSource> = {}): LessonSource => {
    return { at: `2026-03-0${card}T00:00:00Z`, signal: "reject", quote: "q", approval_item_id: `c${card}`, ...more };
  };
  // The third card has no title on purpose, so that its story falls back to a count of cards.
  const titles = new Map([
    ["c1", "甲"],
    ["c2", "乙"],
  ]);
  // The case with five cards shows the limits: three dates and two titles are named, and the rest
  // is summed up.
  const cases: [LessonSource[], string][] = [
    [[], "0 次同类纠正攒出来的一条：「规矩」"],
    [[on(3)], "你 03-03 在 1 张卡上点了「不要」，理由是「规矩」"],
    [[on(1), on(2, { signal: "edit_diff" })], "你 03-01、03-02 在「甲」「乙」上都纠正过同一件事：「规矩」"],
    [
      [1, 2, 3, 4, 5].map((card) => on(card, { signal: "redirect" })),
      "你 03-01、03-02、03-03 等 在「甲」「乙」等 5 张卡上都给了指导：「规矩」",
    ],
    [[on(1, { signal: "edit_diff", deleted: ["客套"] })], "你 03-01 在「甲」上把草稿里的「客套」删掉了"],
    [[on(1, { signal: "edit_diff" })], "你 03-01 在「甲」上把草稿改成了「规矩」"],
    [[on(1, { signal: "tool_retry" })], "你 03-01 在「甲」上出现过同一条：「规矩」"],
  ];
  for (const [sources, story] of cases) {
    const told = storyOf(sources, "规矩", sources.length, (id) => titles.get(id));
    assert.equal(told, `${story}。采纳就写进你的个人层，不采纳以后不再提。`);
  }
});

test("a rule goes to the section that shares most words, else to the last", () => {
  // The second text shares no word with a section and lands in the last one.
  const ids = ["金额写到分", "完全无关"].map((text) => bestSection(SECTIONS, text)?.id);
  assert.deepEqual(ids, ["facts", "end"]);
  assert.equal(bestSection([], "金额"), undefined);
});

test("only a strong lesson gets a card, never one for a policy's section, and never one that was refused", () => {
  const { pool, reject } = createPool();
  // The pool doesn't merge across assignments, so these are two lessons with one hit each. The
  // proposal brings them together, which is where its 2 hits come from.
  reject("退款的事先安抚客户");
  reject("退款的事先安抚客户", "a2");
  reject("落款写客服组");
  // Rejected twice, this rule would be as strong as the one that gets a card; only its key in
  // `rejectedKeys` holds it back.
  const refused = [...reject("回信里不要用感叹号"), ...reject("回信里不要用感叹号")].map(
    (lesson) => lesson.semantic_key,
  );
  const { cards, filtered } = dailyProposals({
    lessons: pool.list(BRAND),
    rejectedKeys: new Set(refused),
    sectionsOf: () => SECTIONS,
    isPolicyTarget: (_skill, section_id) => section_id === "policy",
    sourceTitle: () => undefined,
    isOwnCorrection: () => true,
  });
  assert.deepEqual(
    cards.map(({ proposal }) => [proposal.proposed_text, proposal.hits, proposal.section_id]),
    [["退款的事先安抚客户", 2, "end"]],
  );
  assert.deepEqual(
    filtered.map(({ reason }) => reason),
    ["rejected_before", "too_weak"],
  );
});

test("a promotion names each condition that it misses", () => {
  // These values sit right on the limits: from 16 February to 2 March 2026 at the same hour is
  // exactly 14 days.
  const earned = { accepted: 5, samples: 5, contributors: 2, oldest_at: "2026-02-16T02:00:00.000Z", now: NOW };
  assert.partialDeepStrictEqual(promotionCriteria(earned), { passed: true, age_days: 14 });
  // The condition is on a lower bound and not on the plain rate: 5 of 6 is about 0.83, far above
  // 0.55, and still fails.
  assert.equal(promotionCriteria({ ...earned, samples: 6 }).passed, false);
  assert.deepEqual(promotionCriteria({ accepted: 0, samples: 0, contributors: 1, now: NOW }).missing, [
    "采纳率下界 0.00 < 0.55",
    "采用次数 < 5",
    "贡献者 < 2",
    "存在时间 < 14 天",
  ]);
});
