/*
 * Follows a lesson from its first observation to the point where it may be promoted. The first
 * test pools one lesson several times and marks it in between, so its numbers build on each other
 * and the order of its lines matters. The others look at what counts as policy, how like texts are
 * grouped, and which criteria a group still fails.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { clusterBySimilarity, criteriaOf, type LessonInput } from "../src/index.ts";
import { manual, NOW, skillsWith } from "./skills-kit.ts";

const LESSON: LessonInput = {
  run_id: "r1",
  assignment_id: "as1",
  workspace_id: "a",
  skill: "care",
  signal: "edit",
  strength: "medium",
  text: "回信不要用感叹号",
};

test("a lesson that is observed again gains confidence, unless it was refuted", () => {
  const { lessons } = skillsWith();
  const { id } = lessons.pool(LESSON);
  // Worded a little differently on purpose: likeness is enough to confirm the lesson, and the
  // first wording is kept.
  const again = () => lessons.pool({ ...LESSON, run_id: "r2", text: "回信里不要用感叹号" });
  assert.partialDeepStrictEqual(again(), {
    id,
    confirmations: 2,
    confidence: 0.65,
    runs: ["r1", "r2"],
    text: LESSON.text,
  });
  // Ignoring takes 0.65 × 0.7 = 0.455. The next observation adds 0.15 and puts the lesson back in
  // the pool.
  assert.equal(lessons.mark(id, "ignored").confidence, 0.455);
  assert.partialDeepStrictEqual(again(), { status: "pooled", confidence: 0.605 });
  // Three more steps from 0.605 would reach 1.055, so the cap of 0.99 shows.
  assert.equal([again(), again(), again()].at(-1)?.confidence, 0.99);
  for (const other of [{ assignment_id: "as2" }, { section_id: "s" }, { workspace_id: "b" }, { text: "先查物流" }]) {
    assert.notEqual(lessons.pool({ ...LESSON, ...other }).id, id);
  }
  assert.equal(lessons.mark(id, "refuted").confidence, 0);
  assert.notEqual(again().id, id);
  // Three of the four variants above, plus the one opened after the refutation; the variant of
  // workspace b and the refuted lesson don't count.
  assert.equal(lessons.list({ workspace_id: "a", status: "pooled" }).length, 4);
  assert.throws(() => lessons.mark("none", "accepted"), { code: "not_found" });
});

test("policy is told by skill or by heading", () => {
  const { lessons, registry } = skillsWith({ policySkills: ["law"] });
  registry.putFromMarkdown({ markdown: manual({ "Refund Policy": "1", Tone: "2" }), tier: "package", version: "1" });
  const ids = registry.peek("care", "package")?.sections.map(({ id }) => id) ?? [];
  assert.deepEqual(
    [...ids, "none", undefined].map((id) => lessons.isPolicyTarget("care", id)),
    [true, false, false, false],
  );
  assert.ok(lessons.isPolicyTarget("law") && lessons.isPolicyTarget("care", undefined, new Set(["care"])));
});

test("clusters, and what a promotion still lacks", () => {
  const texts = ["never use emoji here", "check the order", "Never use emoji"].map((text) => ({ text }));
  assert.deepEqual(clusterBySimilarity(texts), [[texts[0], texts[2]], [texts[1]]]);
  assert.deepEqual(criteriaOf([], [], NOW).missing, ["置信度 < 0.9", "采用次数 < 5", "贡献者 < 2", "存在时间 < 14 天"]);
  const old = { confidence: 0.95, confirmations: 3, created_at: "2026-02-16T02:00:00.000Z" };
  // Each limit is just met: 2 + 3 confirmations make five, two people contributed, and the older
  // lesson is exactly 14 days old. The confidence must come from the 0.95 lesson, as the mean
  // would be only 0.625.
  assert.ok(criteriaOf([{ confidence: 0.3, confirmations: 2, created_at: NOW }, old], ["mei", "lin"], NOW).passed);
});
