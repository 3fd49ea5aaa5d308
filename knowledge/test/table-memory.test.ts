/*
 * Follows memory entries through TableMemory: promoting, retiring, editing, copying between
 * positions and removing them. The common rule is all or nothing: when the byte limit, a failing
 * update or a linked section stops a change, the layer must be left as it was. Two further tests
 * cover the journal kept in the memory book and who may read a position's layer.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { canReadMemory, type MemoryLayer } from "../src/index.ts";
import { EDITOR, memoryKit, ROLE } from "./memory-kit.ts";

const COMPANY: MemoryLayer = { workspace_id: "ws", tier: "company", scope_id: "ws" };
const TO_COMPANY = { ...EDITOR, to_tier: "company", to_scope_id: "ws" } as const;
const RULE = { ...ROLE, skill: "reply", section_id: "s1", lessons: ["l1"], at: "2026-03-01T00:00:00.000Z" };
const byHand = (body: string) => ({ body, source: "human", by: "ann" }) as const;
const position = (scope_id: string): MemoryLayer => ({ workspace_id: "ws", tier: "position", scope_id });

test("a promoted entry still leads to where it came from, and can't be promoted again", async () => {
  const { entries, changes, bodies } = memoryKit();
  const { id } = entries.add(ROLE, {
    body: "落款用 Mia",
    source: "ai",
    by: "bob",
    pinned: true,
    origin: { run_id: "r" },
  });
  const { promoted, retired } = await entries.promoteTo(id, TO_COMPANY);
  // The source stays "ai" while the author becomes the one who promoted it. The pin is not carried
  // over, and the origin keeps its run id and gains the old entry's id.
  assert.partialDeepStrictEqual(promoted, {
    source: "ai",
    by: "ann",
    pinned: false,
    from: { run_id: "r", from_entry: id },
  });
  assert.equal(retired.superseded_by, promoted.id);
  await assert.rejects(entries.promoteTo(id, TO_COMPANY), { message: "这条已经作废了" });
  await assert.rejects(entries.retire(id, EDITOR), { message: "这条已经作废了" });
  assert.deepEqual([bodies(), bodies(COMPANY)], [[], ["落款用 Mia"]]);
  assert.deepEqual(changes.slice(1), ["added 落款用 Mia", "removed 落款用 Mia"]);
});

test("a successor is not kept when its predecessor can't be superseded", async () => {
  const { entries, store, table } = memoryKit();
  const { id } = entries.add(ROLE, byHand("old"));
  // The trigger lets inserts through and aborts updates, so the successor can be written but its
  // predecessor can't be marked. Both calls must then undo the insert.
  store.exec("CREATE TRIGGER jam BEFORE UPDATE ON memory_facts BEGIN SELECT RAISE(ABORT, 'jammed'); END");
  await assert.rejects(entries.promoteTo(id, TO_COMPANY), /jammed/);
  await assert.rejects(entries.retire(id, { ...EDITOR, replacement: "new" }), /jammed/);
  assert.deepEqual(
    table.list("ws").map(({ body }) => body),
    ["old"],
  );
});

test("no write takes a layer past its bytes, and what is replaced makes room", async () => {
  const { entries, bodies } = memoryKit();
  // Layer b holds 65,520 + 10 bytes, so 6 remain below the limit of 65,536. Each of these
  // characters takes three bytes in UTF-8, which makes the two entries in layer a 3 and 9 bytes.
  entries.add(position("b"), byHand("x".repeat(65_520)));
  const small = entries.add(position("b"), byHand("0123456789"));
  const other = entries.add(position("a"), byHand("一"));
  const long = entries.add(position("a"), byHand("一二三"));
  const full = { name: "MemoryLayerBudgetError", code: "invalid_input" };

  assert.throws(() => entries.add(position("b"), byHand("一二x")), { ...full, actualBytes: 65_537, maxBytes: 65_536 });
  // The first entry of a would fit by itself, but the two together don't, and nothing may be
  // copied halfway.
  assert.throws(() => entries.copyPosition({ workspace_id: "ws", from: "a", into: "b", from_name: "A" }), full);
  assert.throws(() => entries.recordPromoted({ ...RULE, ...position("b"), body: "一二三" }), full);
  // Replacing 10 bytes with 17 gives 65,537, one too many. With 16, as in the retire at the end,
  // the layer is exactly full, which is allowed.
  await assert.rejects(entries.edit(small.id, { body: "y".repeat(17) }, EDITOR), full);
  await assert.rejects(entries.retire(small.id, { ...EDITOR, replacement: "y".repeat(17) }), full);
  await assert.rejects(entries.promoteTo(long.id, { ...EDITOR, to_tier: "position", to_scope_id: "b" }), full);
  assert.deepEqual([entries.bytesOf(position("b")), bodies(position("a"))], [65_530, [other.body, long.body]]);

  await entries.retire(small.id, { ...EDITOR, replacement: "y".repeat(16) });
  assert.equal(entries.bytesOf(position("b")), 65_536);
});

test("a linked section leaves with its entry, and an entry whose section can't leave stays", async () => {
  const dropped: string[] = [];
  // Starts out failing, so that the first removal is refused before the section has gone.
  let isDown = true;
  const drop = async ({ id }: { id: string }) => {
    if (isDown) throw new Error("skills are down");
    dropped.push(id);
  };
  const { entries, bodies } = memoryKit({ linked: { drop, setBody: async () => undefined } });
  const { id } = entries.recordPromoted({ ...RULE, body: "first" });
  await entries.edit(id, { pinned: true }, EDITOR);
  // The same skill and section map to the same id, so the second call rewrites the entry, and the
  // pin set by hand in between survives.
  assert.partialDeepStrictEqual(entries.recordPromoted({ ...RULE, body: "second" }), {
    id: "p:role:support:reply:s1",
    pinned: true,
    priority: 80,
  });

  await assert.rejects(entries.remove(id, EDITOR), /skills are down/);
  assert.deepEqual(bodies(), ["second"]);
  isDown = false;
  // A blank replacement counts as none: the result has no successor in it.
  assert.deepEqual(Object.keys(await entries.retire(id, { ...EDITOR, replacement: "  " })), ["retired"]);
  await entries.remove(id, EDITOR);
  // Retiring and removing together drop the section once, not twice.
  assert.deepEqual([dropped, entries.at(ROLE, "all")], [[id], []]);
});

test("a position's copy starts unused, unpinned and unlinked, and says where it is from", () => {
  const { entries, table } = memoryKit();
  const { id } = entries.recordPromoted({ ...RULE, ...position("a"), body: "reviewed" });
  entries.add(position("a"), { body: "learned", heading: "落款", source: "ai", by: "ann", pinned: true });
  table.markUsed("ws", [id], "2026-03-03");
  const copy = (into: string) => entries.copyPosition({ workspace_id: "ws", from: "a", into, from_name: "客服" });

  // Copying a position onto itself does nothing and returns 0.
  assert.deepEqual([copy("a"), copy("b")], [0, 2]);
  assert.deepEqual(
    entries
      .at(position("b"))
      .map((each) => [each.id, each.heading, each.source, each.pinned, each.used_count, each.skill]),
    [
      ["m:position:b:reply:2", "记忆（复制自「客服」）", "human", false, 0, undefined],
      ["m:position:b:memory:3", "落款（复制自「客服」）", "ai", false, 0, undefined],
    ],
  );
  assert.equal(entries.summary(position("b"), "岗位"), "岗位层：2 段（其中 1 段是学来的）");
  assert.equal(entries.summary(position(""), "岗位"), "岗位层还没有攒下东西");
});

test("the journal of a busy layer doesn't push out that of a quiet one", () => {
  const { book } = memoryKit();
  const change = { at: "", kind: "added", by: "ann", written_by: "person", text: "长".repeat(90) } as const;
  book.record({ ...change, ...COMPANY, entry_id: "quiet" });
  // The limit of 200 holds per layer: 205 records push out the five oldest of this one and leave
  // the company's single record in place. The newest comes first.
  for (let count = 1; count <= 205; count += 1) book.record({ ...change, ...ROLE, entry_id: `e${count}` });
  assert.deepEqual([book.journalOf(ROLE).length, book.journalOf(ROLE)[0]?.entry_id], [200, "e205"]);
  // The 90 characters recorded are cut to 80 in the journal.
  assert.equal(book.journalOf(COMPANY)[0]?.text.length, 80);
});

test("a position's layer is for those who hold one of its duties", () => {
  const positions = [
    { id: "service", name: "客服", duties: ["support", "returns"] },
    { id: "ads", name: "投放", duties: ["ads"] },
  ];
  // Holding one of a position's duties is enough to read it. The other three are refused with
  // different messages: not a member, no such position, and no position given.
  const verdicts = ["service", "ads", "nope", undefined].map((scope_id) =>
    canReadMemory({ tier: "position", scope_id, held_roles: ["returns"], positions }),
  );
  assert.deepEqual(
    verdicts.map((verdict) => verdict.ok || verdict.reason),
    [true, "你不在这个岗位里，看不了它那一层的记忆", "没有这个岗位：nope", "看岗位层要说清楚是哪一个"],
  );
});
