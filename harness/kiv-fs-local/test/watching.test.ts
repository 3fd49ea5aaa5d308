/*
 * Tests watching on a real directory: one watch is on a file that doesn't exist yet, the other on
 * the workspace itself. Each report is logged by name and also sent as an event, so the test can
 * wait for it.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { test } from "node:test";
import { openWorkspace } from "./workspace.ts";

test("a watch tells of a file that appears, and of a directory's own entries only", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  mkdirSync(at("inner"));
  const seen = new EventTarget();
  const changes: string[] = [];
  const watch = async (name: string): Promise<() => Promise<void>> =>
    fs.watch(
      await target(name),
      (error) => {
        assert.equal(error, undefined);
        changes.push(name);
        seen.dispatchEvent(new Event(name));
      },
      t.signal,
    );
  const stops = [await watch("new~"), await watch("")];
  t.after(() => Promise.all(stops.map((stop) => stop())));

  // Editors name their copies like this one.
  const appeared = Promise.all([once(seen, "new~"), once(seen, "")]);
  // Lies one level deeper, so neither watch should report it.
  writeFileSync(at("inner/deep.txt"), "");
  writeFileSync(at("new~"), "");
  await appeared;
  changes.length = 0;

  const other = once(seen, "");
  writeFileSync(at("other.txt"), "");
  await other;
  // A set, because one write may be reported more than once; `new~` must not be among the names.
  assert.deepEqual(new Set(changes), new Set([""]));
});
