/*
 * Checks that equal values in a list count as separate insertions.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DisposableList } from "@quorvane-ai/trellon";

test("a list gives back one insertion at a time", () => {
  const list = new DisposableList<string>();
  const remove = list.push("a");
  list.push("b");
  list.push("a");
  list.unshift("c");
  assert.deepEqual([...list], ["c", "a", "b", "a"]);
  // Deleting by value takes the last match, which leaves the first "a" for its own remover below;
  // a second call then returns false.
  assert.equal(list.delete("a"), true);
  assert.deepEqual([...list], ["c", "a", "b"]);
  assert.deepEqual([remove(), remove(), list.delete("a")], [true, false, false]);
  assert.equal(list.length, 2);
  assert.deepEqual([list.clear(), [...list]], [["c", "b"], []]);
});
