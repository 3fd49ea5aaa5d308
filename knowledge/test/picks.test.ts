/*
 * Checks which memories go into a prompt: the resident ones, those recalled for a task, and the
 * tail that mixes fresh entries with hits. The helpers make candidates that are equal except for
 * the named traits, so a test can tell which trait decided. Expected results are compared as lists
 * of ids, because order matters as much as choice.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type MemoryCandidate, newestFirst } from "../src/memory/pick-order.ts";
import { MEMORY_RECALL_MAX, MEMORY_RESIDENT_MAX, pickRecall, pickResident, tailPicks } from "../src/memory/picks.ts";

type Traits = Partial<MemoryCandidate["entry"] & Omit<MemoryCandidate, "entry">>;

/**
 * Layer and pin sit beside the entry, all other traits go into it. The defaults are equal, so two
 * plain candidates differ only by id and body.
 */
function candidate(id: string, { layer = "role", pinned = false, ...entry }: Traits = {}): MemoryCandidate {
  return { layer, pinned, entry: { id, body: id, priority: 50, written_by: "ai", added_at: "2026-02", ...entry } };
}
const many = (prefix: string, length: number, traits?: Traits) =>
  Array.from({ length }, (_, index) => candidate(`${prefix}${index}`, traits));
const ids = (list: readonly MemoryCandidate[]) => list.map(({ entry }) => entry.id);

test("the first difference decides the resident order", () => {
  // Listed in the expected order: pin, then written by hand, priority, layer, last use, earlier
  // added, id. The first two have priority 0 to show that it doesn't outrank them, and the last
  // has the latest use to show that layer comes before it.
  const ordered = [
    candidate("pinned", { pinned: true, priority: 0 }),
    candidate("by hand", { written_by: "person", priority: 0 }),
    candidate("urgent", { priority: 90, layer: "company" }),
    candidate("used lately", { last_used_at: "2026-04" }),
    candidate("used", { last_used_at: "2026-03" }),
    candidate("older", { added_at: "2026-01" }),
    candidate("a"),
    candidate("b"),
    candidate("of the brand", { layer: "company", last_used_at: "2026-05" }),
  ];
  const blank = candidate("blank", { body: " \n", pinned: true });
  // The input is reversed, so a sort that merely kept its order would fail. The blank entry is
  // dropped despite its pin.
  assert.deepEqual(ids(pickResident([blank, ...ordered.toReversed()])), ids(ordered));
  const newest = ids(newestFirst(ordered));
  // Here pin and hand still lead, but priority, layer and use no longer count: "a" comes before
  // "urgent", and the one added a month earlier falls to the end.
  assert.deepEqual([...newest.slice(0, 3), newest.at(-1)], ["pinned", "by hand", "a", "older"]);
});

test("a full layer crowds out no other, and a short entry fits after long ones that didn't", () => {
  // Forty role entries would fill every place by priority alone, yet two are held for the company
  // layer.
  const crowded = ids(pickResident([...many("r", 40), ...many("c", 3, { layer: "company", priority: 1 })]));
  assert.deepEqual([crowded.length, ...crowded.slice(-2)], [MEMORY_RESIDENT_MAX, "c0", "c1"]);

  // Six bodies take 2340 characters and a seventh would make 2730, which is too much. Picking goes
  // on past the ones that don't fit, so the short entry still gets in.
  const long = many("long", 8, { body: "长".repeat(390), pinned: true });
  assert.deepEqual(ids(pickResident([...long, candidate("short")])), [...ids(long.slice(0, 6)), "short"]);
});

test("recall goes by rare tokens, and by the scorer where there is one", () => {
  const pool = [
    ...many("mail", 4, { body: "回信" }),
    candidate("refund", { body: "退款" }),
    candidate("ads", { body: "预算" }),
  ];
  const recall = (corpus: MemoryCandidate[], task: string, scorer?: Parameters<typeof pickRecall>[3]) =>
    ids(pickRecall(pool, corpus, task, scorer).map((hit) => hit.candidate));

  // 回信 is in four of the six corpus entries and too common to count. In the corpus of five it does
  // count, though it is just as frequent, and ranks behind the rarer 退款.
  assert.deepEqual(recall(pool, "回信 退款"), ["refund"]);
  assert.deepEqual(recall(pool.slice(0, 5), "回信 退款"), ["refund", "mail0", "mail1", "mail2", "mail3"]);
  // The scorer decides among usable hits: "refund" has no score and drops out, while "mail0" stays
  // out despite the highest score because its word is too common.
  assert.deepEqual(
    recall(
      pool,
      "回信 退款 预算",
      () =>
        new Map([
          ["ads", 1],
          ["mail0", 9],
        ]),
    ),
    ["ads"],
  );
  assert.deepEqual(
    recall(pool, "please 的", () => assert.fail("nothing to score")),
    [],
  );
});

test("the tail takes the newest few, then the hits, and fills up with further fresh entries", () => {
  const fresh = many("f", 12);
  const hits = (list: MemoryCandidate[]) => list.map((each) => ({ candidate: each, score: 1, matched: [] }));
  assert.deepEqual(tailPicks(fresh, []), fresh.slice(0, MEMORY_RECALL_MAX));
  // Three fresh entries are certain of a place. The hit "f1" is a separate object with a known id
  // and is not repeated, which leaves room for f3 to f5 beside the two new hits. With eight hits,
  // five fit after the first three.
  assert.equal(ids(tailPicks(fresh, hits([candidate("f1"), ...many("k", 2)]))).join(), "f0,f1,f2,f3,f4,f5,k0,k1");
  assert.equal(ids(tailPicks(fresh, hits(many("k", 8)))).join(), "f0,f1,f2,k0,k1,k2,k3,k4");
});
