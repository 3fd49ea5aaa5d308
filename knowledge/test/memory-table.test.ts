/*
 * Exercises MemoryTable directly: its search index, status changes, usage counts and migration
 * records. The main thread is that the index must follow the table, so an entry that is pending,
 * superseded, reworded or removed stops being found by its old words. Entries with the same id in
 * another workspace check that calls stay within their own.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { memoryKit, ROLE } from "./memory-kit.ts";

test("only live entries of the brand are found and scored, through every change of state", () => {
  const { table, clock } = memoryKit();
  table.put({ ...ROLE, id: "a", body: "回信落款用 Mia" });
  table.put({ ...ROLE, workspace_id: "other", id: "a", body: "回信落款用 Leo" });
  const found = (query: string) => table.search("ws", query).map(({ item }) => item.body);
  const scored = () => [...table.scoreTokens("ws", ["落款", "", 'x" OR "']).keys()];

  // Search ignores case and finds a single character. Quotes, operators and a null character in a
  // query are treated as text and must not break the full-text syntax.
  for (const query of ["落款", "MIA", "落", '"落款" NEAR( * \0'])
    assert.deepEqual(found(query), ["回信落款用 Mia"], query);
  assert.deepEqual([found("leo"), found("…"), scored()], [[], [], ["a"]]);

  table.setStatus("ws", "a", "pending");
  assert.deepEqual([scored(), table.list("ws"), table.list("ws", { status: "pending" }).length], [[], [], 1]);

  const retired = table.supersede("ws", "a", { by_id: "b" });
  // The clock moves so that a second supersede which rewrote the record would show: the first
  // successor and time have to stand.
  clock.at = "2026-04-01T00:00:00.000Z";
  assert.deepEqual(table.supersede("ws", "a", { by_id: "c" }), retired);
  // Only live entries are indexed again. This workspace's "a" is superseded by now, which leaves
  // the one in "other".
  assert.equal(table.rebuildFts(), 1);

  // Going back to live clears the link to the successor, otherwise the entry would be both in
  // force and replaced.
  assert.equal(table.setStatus("ws", "a", "live")?.superseded_by, undefined);
  table.update("ws", "a", { body: "语气要客气" });
  assert.deepEqual([found("落款"), found("客气")], [[], ["语气要客气"]]);
  assert.throws(() => table.update("ws", "a", { body: " " }), { message: "记忆条目不能是空的" });

  assert.equal(table.remove("ws", "a")?.body, "语气要客气");
  assert.deepEqual(
    [found("客气"), table.supersede("ws", "a"), table.get("other", "a")?.status],
    [[], undefined, "live"],
  );
});

test("a prompt counts once for each entry in it", () => {
  const { table } = memoryKit();
  for (const id of ["a", "b"]) table.put({ ...ROLE, id, body: id });
  // The repeated "a" counts once and the unknown id is ignored, so the result is 2.
  assert.equal(table.markUsed("ws", ["a", "a", "b", "gone"], "2026-03-03"), 2);
  assert.partialDeepStrictEqual(table.get("ws", "a"), { used_count: 1, last_used_at: "2026-03-03" });
});

test("undoing a migration takes only what it wrote into these tiers", () => {
  const { table, store } = memoryKit();
  table.put({ ...ROLE, id: "moved", body: "one", migrated: true });
  table.put({ ...ROLE, id: "elsewhere", body: "two", tier: "company", migrated: true });
  table.put({ ...ROLE, id: "meanwhile", body: "three" });
  // An empty tier list clears nothing; it must not be read as every tier. The second call removes
  // "moved" alone, since "elsewhere" is in another tier and "meanwhile" was not migrated.
  assert.deepEqual([table.clearMigrated("ws", []), table.clearMigrated("ws", ["role"])], [0, 1]);
  assert.deepEqual(
    table.list("ws").map(({ id }) => id),
    ["elsewhere", "meanwhile"],
  );

  table.setMigrationState("ws", "skills", "failed", "count differs");
  // The second state overwrites the row of the first and clears its detail, so an old failure
  // message doesn't linger beside "done".
  table.setMigrationState("ws", "skills", "done");
  assert.deepEqual(store.prepare("SELECT state, detail FROM memory_migrations").all().map(Object.values), [
    ["done", ""],
  ]);
});
