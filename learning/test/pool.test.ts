/*
 * Follows lessons through the pool, from the draft that a decision yields to merging, ageing out
 * and erasure. Most tests build a pool with the kit, feed it rejections, and then look at hits,
 * statuses or ids in the order of the list.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { test } from "node:test";
import { poolHealth } from "../src/index.ts";
import { BRAND, createPool, lessonsOf, NOW } from "./learning-kit.ts";

test("two reasons merge only where they say the same", () => {
  // Each case rests on another part of the comparison. The exclamation mark isn't part of the key,
  // and one added word leaves the texts similar enough. A negation or a different number keeps
  // rules apart. "1.5" and "15" have the same letters once punctuation is gone, so only the
  // separate list of numbers tells them apart. Bare button words yield no lesson at all.
  const cases: [string, string, number[]][] = [
    ["回信里不要用感叹号", "回信里不要用感叹号！", [2]],
    ["给客户的回信里不要用感叹号", "给客户的回信里都不要用感叹号", [2]],
    ["给客户的回信里不要用感叹号", "给客户的回信里要用感叹号", [1, 1]],
    ["退货的期限一律写成 7 天以内", "退货的期限一律写成 14 天以内", [1, 1]],
    ["重量写 1.5 kg", "重量写 15 kg", [1, 1]],
    ["不要", "不发了，算了", []],
  ];
  for (const [first, second, hits] of cases) {
    const { pool, reject } = createPool();
    reject(first);
    reject(second);
    assert.deepEqual(
      pool.list(BRAND).map((lesson) => lesson.hits),
      hits,
      second,
    );
  }
});

test("an ignored lesson comes back, a refuted one doesn't, and one card counts once", () => {
  const { pool, reject, decide } = createPool();
  const reason = "落款写客服组";
  // Naming the card makes the next decision a repeat of the same one, which must not add a hit.
  const id = decide({ reason, approval_item_id: "same" })[0]?.id ?? "";
  assert.equal(decide({ reason, approval_item_id: "same" })[0]?.hits, 1);
  assert.equal(pool.mark(id, "ignored").confidence, 0.49);
  // This rejection comes from a new card, so it counts as a second sighting and reopens the
  // lesson.
  assert.partialDeepStrictEqual(reject(reason), [{ id, status: "pooled", hits: 2 }]);
  assert.equal(pool.mark(id, "refuted").confidence, 0);
  assert.notEqual(reject(reason)[0]?.id, id);
  assert.deepEqual(poolHealth(pool, "ws"), { pooled: 1, proposed: 0, accepted: 0, ignored: 0, refuted: 1 });
  assert.throws(() => pool.mark("gone", "accepted"), { code: "not_found" });
});

test("an edit teaches what was written in, else what was taken out", () => {
  // A given reason goes before the edit, and written text goes before deleted text. The second
  // case both removes and adds a sentence, and only the added one is taught.
  const textsOf = (after: string, reason?: string) => {
    const edit_diff = { before: "包裹已经发出。给您添麻烦了。", after };
    const decisions = [{ approval_item_id: "c", action: "approve_edited" as const, at: NOW, edit_diff, reason }];
    return lessonsOf({ decisions }).map(({ text }) => text);
  };
  assert.deepEqual(textsOf("包裹已经发出。"), ["不要写：给您添麻烦了"]);
  assert.deepEqual(textsOf("包裹已经发出。祝您愉快。"), ["照这样写：祝您愉快"]);
  assert.deepEqual(textsOf("包裹已经发出。", "没出错就别道歉"), ["没出错就别道歉"]);
});

test("a lesson about a failing tool ends with the role's set of tools", () => {
  const { pool } = createPool();
  // Two tools fail three times and each gives a lesson; `read` fails once and gives none. That is
  // why two are retired, and none the second time, when they are no longer pooled.
  const failed_tools = ["find", "find", "find", "send", "send", "send", "read"];
  for (const draft of lessonsOf({ failed_tools, tool_surface: "old" })) pool.pool(draft);
  const retire = (tool_surface: string) => pool.retireStaleToolLessons({ ...BRAND, assignment_id: "a1", tool_surface });
  assert.deepEqual([retire("old"), retire("new"), retire("new")], [0, 2, 0]);
});

test("a leaver's open lessons are archived, or all of theirs erased", () => {
  const { pool, reject } = createPool();
  // This lesson is accepted, so archiving passes over it, but erasing takes it along with the
  // archived one.
  pool.mark(reject("落款写客服组")[0]?.id ?? "", "accepted");
  reject("先说结论再说原因");
  reject("先说结论再说原因", "a2");
  const leaver = { ...BRAND, assignment_ids: ["a1"] };
  assert.deepEqual([pool.archiveContributor(leaver), pool.archiveContributor(leaver)], [1, 0]);
  assert.deepEqual(
    pool.list(BRAND).map(({ status }) => status),
    ["accepted", "ignored", "pooled"],
  );
  assert.equal(pool.eraseContributor(leaver), 2);
  assert.deepEqual(
    pool.list(BRAND).map(({ assignment_id }) => assignment_id),
    ["a2"],
  );
});

test("a lesson's words are sealed, and a row that can't be opened hides no other", () => {
  const { db, pool, reject } = createPool({ atRestKey: randomBytes(32) });
  const [first] = reject("落款写客服组");
  reject("先说结论再说原因");
  assert.doesNotMatch(JSON.stringify(db.prepare("SELECT * FROM learning_lessons").all()), /客服组/);
  // A value sealed for one column doesn't open as another, so this copy makes a single row
  // unreadable and leaves its neighbour alone.
  db.prepare("UPDATE learning_lessons SET text = evidence WHERE id = ?").run(first?.id ?? "");
  assert.deepEqual(
    pool.list(BRAND).map(({ text }) => text),
    ["先说结论再说原因"],
  );
});
