import assert from "node:assert/strict";
import { chmodSync, lstatSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { writeFileAtomic } from "@quorvane-ai/kiv-util-fs";

function scratchDirectory(t: TestContext): string {
  const directory = mkdtempSync(join(tmpdir(), "kiv-write-"));
  t.after(() => rmSync(directory, { recursive: true, force: true }));
  return directory;
}
const modeOf = (path: string): number => statSync(path).mode & 0o777;

test("a file keeps its mode unless another one is asked for", async (t) => {
  const file = join(scratchDirectory(t), "private/deep/settings.yaml");
  await writeFileAtomic(file, "first", { mode: 0o666, dirMode: 0o700 });
  assert.equal(modeOf(file), 0o666);
  assert.equal(modeOf(join(file, "../..")), 0o700);

  chmodSync(file, 0o600);
  await writeFileAtomic(file, Buffer.from("second"));
  assert.equal(modeOf(file), 0o600);
  assert.equal(readFileSync(file, "utf8"), "second");
});

test("links stay, also one whose file is still missing", async (t) => {
  const directory = scratchDirectory(t);
  const link = join(directory, "settings.yaml");
  symlinkSync("dotfiles/settings.yaml", link);
  for (const content of ["first", "second"]) {
    await writeFileAtomic(link, content);
    assert.ok(lstatSync(link).isSymbolicLink());
    assert.equal(readFileSync(join(directory, "dotfiles/settings.yaml"), "utf8"), content);
  }
});

test("a write that fails leaves nothing behind", async (t) => {
  const directory = scratchDirectory(t);
  await writeFileAtomic(join(directory, "taken/file"), "");
  await assert.rejects(writeFileAtomic(join(directory, "taken"), "text"), { code: "EISDIR" });
  assert.deepEqual(readdirSync(directory), ["taken"]);
});
