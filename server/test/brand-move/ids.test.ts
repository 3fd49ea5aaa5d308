/*
 * Checks two building blocks of a brand import in isolation: counting clashing keys between two
 * SQLite files, and deriving and substituting new ids in text.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { scratchDirectory } from "@plenvaro/server/testing";
import { openCopy } from "../../src/backup/index.ts";
import { countCollisions } from "../../src/brand-move/import/collisions.ts";
import { deriveId, reidText } from "../../src/brand-move/import/reid.ts";

test("only a key that another brand holds is a collision, also beside a row number", (t) => {
  const scratch = scratchDirectory(t);
  const storeWith = (name: string, rows: string): string => {
    // `using` closes the database when this helper returns, so countCollisions gets the path of a
    // file that no open handle still holds.
    using db = openCopy(join(scratch, name));
    db.exec(`
      CREATE TABLE plain (id TEXT PRIMARY KEY, workspace_id TEXT);
      CREATE TABLE numbered (seq INTEGER PRIMARY KEY, id TEXT UNIQUE, workspace_id TEXT);
      INSERT INTO plain VALUES ${rows};
      INSERT INTO numbered (id, workspace_id) VALUES ${rows}`);
    return join(scratch, name);
  };
  const live = storeWith("live.db", "('x', 'other'), ('b', 'other'), ('a', 'own')");
  const staged = storeWith("staged.db", "('a', 'own'), ('c', 'own'), ('b', 'own')");
  // Only b counts: another brand holds it in the live store, and it appears in both tables, which
  // makes 2. The key a is already held by "own", and c is free.
  assert.equal(countCollisions(live, staged, undefined, "own"), 2);
});

test("a new id keeps the usual form, and texts are rewritten by the longest key and by whole words", () => {
  assert.match(deriveId("apr_0123456789", "salt"), /^apr_[0-9a-z]{10}$/);
  assert.notEqual(deriveId("apr_0123456789", "salt"), deriveId("apr_0123456789", "other"));
  assert.match(deriveId("support-custom", "salt"), /^support-custom~[0-9a-f]{6}$/);
  const subs = new Map(Object.entries({ ab: "1", abc: "2" }));
  // In "abcd" both ab and abc would fit, and the longer one wins, leaving "2d". The exact entry
  // replaces the word id but doesn't touch idle, which merely begins with it.
  assert.equal(reidText({ subs, exact: new Map([["id", "new"]]) })("abcd id idle"), "2d new idle");
});
