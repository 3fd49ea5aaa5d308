/*
 * Tests that operations on one file run one after the other, that those on different files don't
 * wait for each other, and that no order of files leads to a deadlock. The first test takes locks
 * directly and reads the order from a log; the others go through patches and moves.
 */
import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { test } from "node:test";
import { openWorkspace } from "./workspace.ts";

test("operations on the same files take turns and can't block each other", async (t) => {
  const { fs, target } = await openWorkspace(t);
  const [a, b, c] = [(await target("a")).targetKey, (await target("b")).targetKey, (await target("c")).targetKey];
  const log: string[] = [];
  const run = (name: string, keys: (typeof a)[], fails = false): Promise<void> =>
    fs.withLocks(keys, async () => {
      log.push(`${name} begins`);
      // Gives way to other operations, so that any overlap would show in the log.
      await new Promise(setImmediate);
      log.push(`${name} ends`);
      if (fails) throw new Error(name);
    });
  // "1" names `b` twice and must not wait for itself. It also names the files in the opposite
  // order to "2", which could leave each holding what the other needs.
  const outcomes = await Promise.allSettled([
    run("1", [b, a, b], true),
    run("2", [a, b]),
    run("3", [b]),
    run("4", [c]),
  ]);
  assert.deepEqual(
    outcomes.map(({ status }) => status),
    ["rejected", "fulfilled", "fulfilled", "fulfilled"],
  );
  const turns = log.filter((line) => !line.startsWith("4"));
  // "3" goes ahead of "1" although it was started later, and "2" gets its turn although "1"
  // failed.
  assert.deepEqual(turns, ["3 begins", "3 ends", "1 begins", "1 ends", "2 begins", "2 ends"]);
  assert.ok(log.indexOf("4 begins") < log.indexOf("1 ends"));
});

test("changes of one file never lose each other", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  writeFileSync(at("file"), "");
  const file = await target("file");
  const additions = Array.from({ length: 20 }, (_, index) => String(index));
  // All 20 start at once. If two read the same content before writing, one line would be missing;
  // the lines also have to arrive in the order of the calls.
  await Promise.all(additions.map((line) => fs.patchText(file, [{ oldLines: [], newLines: [line] }])));
  assert.deepEqual(readFileSync(at("file"), "utf8").trim().split("\n"), additions);
});

test("two files that move to each other's place", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  writeFileSync(at("a"), "a\n");
  writeFileSync(at("b"), "b\n");
  const [a, b] = [await target("a"), await target("b")];
  const addition = [{ oldLines: [], newLines: ["moved"] }];
  // Both moves are started before either is awaited, so each could hold its source and wait for
  // the other's. Both have to end, refused because the destination exists.
  const moves = [fs.moveText(a, b, addition), fs.moveText(b, a, addition)];
  for (const move of moves) await assert.rejects(move, { code: "FS_NOT_OBSERVED" });
  assert.deepEqual([readFileSync(at("a"), "utf8"), readFileSync(at("b"), "utf8")], ["a\n", "b\n"]);
});
