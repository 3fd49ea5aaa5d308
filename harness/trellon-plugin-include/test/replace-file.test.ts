/*
 * Checks how replaceFile swaps a file's content, given the new text and the text that the caller
 * believes is there. Every test works in a temporary directory with one config.yml, and two of
 * them list that directory afterwards to show that no temporary file stays behind.
 */
import assert from "node:assert/strict";
import fs from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { type TestContext, test } from "node:test";
import { replaceFile, StaleWriteError } from "../src/replace-file.ts";

async function directoryWith(t: TestContext, content: string): Promise<{ directory: string; file: string }> {
  const directory = await fs.mkdtemp(join(tmpdir(), "replace-"));
  t.after(() => fs.rm(directory, { recursive: true }));
  const file = join(directory, "config.yml");
  // A mode narrower than the usual default shows whether the replacement took it over.
  await fs.writeFile(file, content, { mode: 0o600 });
  return { directory, file };
}

test("a replaced file keeps its mode and the links that lead to it", async (t) => {
  const { directory, file } = await directoryWith(t, "old");
  const link = join(directory, "link.yml");
  await fs.symlink(file, link);
  await replaceFile(link, "new", "old");
  assert.equal(await fs.readFile(file, "utf8"), "new");
  assert.equal((await fs.stat(file)).mode & 0o777, 0o600);
  // Had the link itself been replaced, it would now be a regular file and readlink would fail.
  assert.equal(await fs.readlink(link), file);
});

test("content that somebody else wrote is never replaced", async (t) => {
  const { directory, file } = await directoryWith(t, "theirs");
  await assert.rejects(replaceFile(file, "new", "old"), StaleWriteError);
  // A missing file counts as stale too, and isn't created.
  await assert.rejects(replaceFile(join(directory, "gone.yml"), "new", "old"), StaleWriteError);
  assert.equal(await fs.readFile(file, "utf8"), "theirs");
  assert.deepEqual(await fs.readdir(directory), ["config.yml"]);
});

test("the temporary file tells whose it is, and one that a crash left isn't in the way", async (t) => {
  const { directory, file } = await directoryWith(t, "old");
  // The mock still renames, and records the staged path as the first argument.
  const rename = t.mock.method(fs, "rename");
  await replaceFile(file, "new", "old");
  const staged = String(rename.mock.calls[0]?.arguments[0]);
  // Counted from the end, a name ending in ".yml.4242.7.tmp" gives 7.
  const count = Number(staged.split(".").at(-2));
  assert.equal(basename(staged), `.config.yml.${process.pid}.${count}.tmp`);

  // Takes the name that the next write would use if the count goes up by one.
  await fs.writeFile(join(directory, `.config.yml.${process.pid}.${count + 1}.tmp`), "half");
  await replaceFile(file, "newer", "new");
  assert.deepEqual([await fs.readFile(file, "utf8"), await fs.readdir(directory)], ["newer", ["config.yml"]]);
});
