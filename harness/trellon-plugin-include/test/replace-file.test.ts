import assert from "node:assert/strict";
import fs from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { replaceFile, StaleWriteError } from "../src/replace-file.ts";

async function directoryWith(t: TestContext, content: string): Promise<{ directory: string; file: string }> {
  const directory = await fs.mkdtemp(join(tmpdir(), "replace-"));
  t.after(() => fs.rm(directory, { recursive: true }));
  const file = join(directory, "config.yml");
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
  assert.equal(await fs.readlink(link), file);
});

test("content that somebody else wrote is never replaced", async (t) => {
  const { directory, file } = await directoryWith(t, "theirs");
  await assert.rejects(replaceFile(file, "new", "old"), StaleWriteError);
  await assert.rejects(replaceFile(join(directory, "gone.yml"), "new", "old"), StaleWriteError);
  assert.equal(await fs.readFile(file, "utf8"), "theirs");
  assert.deepEqual(await fs.readdir(directory), ["config.yml"]);
});
