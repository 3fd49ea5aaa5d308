/*
 * Checks a JSON file store on a real directory: what it writes, what it does with damaged content,
 * and what a failed write leaves behind. Each test gets its own directory from place.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { openJsonFile } from "../src/index.ts";

function place(t: TestContext) {
  const directory = mkdtempSync(join(tmpdir(), "json-file-"));
  t.after(() => rmSync(directory, { recursive: true }));
  const path = join(directory, "limits.json");
  const reports: string[] = [];
  // Throws on anything but an array, so valid JSON of the wrong shape counts as damage too.
  const parse = (json: unknown): number[] => (assert.ok(Array.isArray(json)), json as number[]);
  // Each call opens the file anew, so a value found by a second one has come from the disk.
  const open = () => openJsonFile(path, { initial: [], parse }, { report: (what) => reports.push(what) });
  return { directory, path, reports, open };
}

test("what was written is found again, and by nobody else", (t) => {
  const { path, open } = place(t);
  open().write([1]);
  assert.deepEqual(open().read(), [1]);
  assert.equal(readFileSync(path, "utf8"), "[\n  1\n]\n");
  assert.equal(statSync(path).mode & 0o777, 0o600);
});

for (const damage of ["[1,", "{}"]) {
  test(`a file that holds ${damage} is set aside and reported`, (t) => {
    const { directory, path, reports, open } = place(t);
    writeFileSync(path, damage);
    const file = open();
    assert.deepEqual(file.read(), []);
    file.write([2]);
    const aside = readdirSync(directory).find((name) => name !== "limits.json") ?? "";
    assert.equal(readFileSync(join(directory, aside), "utf8"), damage);
    assert.ok(reports[0]?.includes(aside));
  });
}

test("a write that fails changes nothing", (t) => {
  const { directory, path, open } = place(t);
  const file = open();
  // A directory now stands where the file should go, so the write can't put it in place. Neither
  // the value in memory nor a leftover temporary file may show the attempt.
  mkdirSync(path);
  assert.throws(() => file.write([1]));
  assert.deepEqual([file.read(), readdirSync(directory)], [[], ["limits.json"]]);
});
