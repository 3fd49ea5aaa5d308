/*
 * Checks atomic writes on a real file system: modes, links, failures and retries. Each test writes
 * in its own temporary directory and then looks at both the content and what else is left there,
 * since a staged file lies beside its target.
 */
import assert from "node:assert/strict";
import { chmodSync, lstatSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync } from "node:fs";
import fs from "node:fs/promises";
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
  // A common mask such as 0o022 would cut 0o666 down to 0o644 on creation; the mode holds because
  // it is set again on the open file.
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
  // The first round finds a dangling link and has to create `dotfiles`; the second finds an
  // existing file behind the same link.
  for (const content of ["first", "second"]) {
    await writeFileAtomic(link, content);
    assert.ok(lstatSync(link).isSymbolicLink());
    assert.equal(readFileSync(join(directory, "dotfiles/settings.yaml"), "utf8"), content);
  }
});

test("a link that leads upwards is followed from where it really lies", async (t) => {
  const directory = scratchDirectory(t);
  await fs.mkdir(join(directory, "disk/home"), { recursive: true });
  symlinkSync("disk/home", join(directory, "home"));
  const link = join(directory, "home/settings.yaml");
  // The link really lies in `disk/home`, so it leads to `disk/settings.yaml`. Taking ".." from the
  // path as written would put the text beside `home`, and reading through the link would fail.
  symlinkSync("../settings.yaml", link);
  await writeFileAtomic(link, "text");
  assert.equal(readFileSync(link, "utf8"), "text");
});

test("a write that fails leaves nothing behind", async (t) => {
  const directory = scratchDirectory(t);
  await writeFileAtomic(join(directory, "taken/file"), "");
  // Renaming a file onto a directory isn't a transient failure, so it is reported without a retry
  // and the staged file is removed.
  await assert.rejects(writeFileAtomic(join(directory, "taken"), "text"), { code: "EISDIR" });
  assert.deepEqual(readdirSync(directory), ["taken"]);
});

test("a file that is held for a moment is waited for, and checked again", async (t) => {
  const directory = scratchDirectory(t);
  const file = join(directory, "settings.yaml");
  await writeFileAtomic(file, "old");
  // Taken before the mock is set, since `fs.rename` would lead the mock back to itself.
  const { rename } = fs;
  const seen: string[] = [];
  t.mock.method(fs, "rename", async (from: string, to: string) => {
    // `check` adds to `seen` before each rename, so attempts one and two fail, with pauses of 20
    // and 40 ms, and the third goes through.
    if (seen.length < 3) throw Object.assign(new Error("busy"), { code: "EBUSY" });
    await rename(from, to);
  });
  await writeFileAtomic(file, "new", { check: (path) => void seen.push(readFileSync(path, "utf8")) });
  assert.deepEqual([seen, readFileSync(file, "utf8")], [["old", "old", "old"], "new"]);

  const refusal = new Error("it has changed");
  // A refusal by `check` isn't retried, even by way of its code: it is thrown outside the part
  // that catches rename errors.
  await assert.rejects(writeFileAtomic(file, "newer", { check: () => Promise.reject(refusal) }), refusal);
  assert.deepEqual([readFileSync(file, "utf8"), readdirSync(directory)], ["new", ["settings.yaml"]]);
});
