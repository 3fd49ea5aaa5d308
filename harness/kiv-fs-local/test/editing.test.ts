/*
 * Tests editing, patching and moving of text on real files, in a workspace that each test opens
 * for itself. `at` gives a path in it for direct access, and `target` gives what the operations
 * take. Most checks compare the file on disk afterwards, because a refused operation has to leave
 * it as it was and a successful one may touch only what it was asked to.
 */
import assert from "node:assert/strict";
import { chmodSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { test } from "node:test";
import { openWorkspace } from "./workspace.ts";

/**
 * A patch of one hunk that puts one line in another's place.
 */
const hunk = (oldLine: string, newLine: string) => [{ oldLines: [oldLine], newLines: [newLine] }];

test("an edit changes nothing but its own lines", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  // The replacement below holds `\r\n` in every case, yet the new break is expected to match the
  // one that follows `b`: in "mixed" that is `\n`, although the lines around it end with `\r\n`.
  const cases: [name: string, stored: string, edited: string][] = [
    ["LF", "a\nb\nc\n", "a\nB\n2\nc\n"],
    ["CRLF", "a\r\nb\r\nc", "a\r\nB\r\n2\r\nc"],
    ["mixed", "a\r\nb\nc\r\n\r\nd\n", "a\r\nB\n2\nc\r\n\r\nd\n"],
    ["byte-order mark", "\uFEFFa\r\nb\r\n", "\uFEFFa\r\nB\r\n2\r\n"],
    ["lone returns", "a\rb\nc\r\r\n", "a\rB\n2\nc\r\r\n"],
  ];
  for (const [name, stored, edited] of cases) {
    const file = await target(name);
    writeFileSync(at(name), stored);
    const result = await fs.editText(file, { oldString: "b", newString: "B\r\n2", replaceAll: false });
    assert.equal(readFileSync(at(name), "utf8"), edited, name);
    // The reported texts leave out the byte-order mark and have `\n` for `\r\n`. A lone return
    // stays: `c\r\r\n` is reported as `c\r\n`.
    assert.equal(result.before, stored.replace("\uFEFF", "").replaceAll("\r\n", "\n"));
    assert.equal(result.after, edited.replace("\uFEFF", "").replaceAll("\r\n", "\n"));
    // The returned version is that of the file after the write, equal to what a new stat gives.
    assert.equal(result.version, (await fs.stat(file))?.version);
  }
  writeFileSync(at("patched"), "\uFEFFa\r\nb\nc\r\n");
  await fs.patchText(await target("patched"), hunk("b", "B"));
  assert.equal(readFileSync(at("patched"), "utf8"), "\uFEFFa\r\nB\nc\r\n");
});

test("a replacement throughout a large file leaves its line endings", { timeout: 30_000 }, async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  const stored = "b\r\nb\n".repeat(50_000);
  writeFileSync(at("file"), stored);
  await fs.editText(await target("file"), { oldString: "b", newString: "c", replaceAll: true });
  // Compared with `===`, since assert.equal would work out a difference between strings of 250,000
  // characters when it fails.
  assert.ok(readFileSync(at("file"), "utf8") === stored.replaceAll("b", "c"));

  // Here lines vanish, 5,000 of 15,000, and the others must keep their own endings although their
  // numbers shift.
  writeFileSync(at("file"), "stays\r\ngoes\nstays\n".repeat(5_000));
  await fs.editText(await target("file"), { oldString: "goes\n", newString: "", replaceAll: true });
  assert.ok(readFileSync(at("file"), "utf8") === "stays\r\nstays\n".repeat(5_000));
});

test("literal text has to be found once, or is replaced everywhere", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  const content = "aaaa\r\n\r\n\r\n$1😀";
  writeFileSync(at("file"), content);
  const file = await target("file");
  const refusals: [oldString: string, code: string, message: RegExp][] = [
    ["", "FS_EDIT_NOT_FOUND", /must be a non-empty string/],
    ["A", "FS_EDIT_NOT_FOUND", /^old_string was not found in ".*file"$/],
    ["aa", "FS_AMBIGUOUS_EDIT", /^old_string matched 2 times in ".*file"; provide/],
    ["\r\n", "FS_AMBIGUOUS_EDIT", /matched 3 times/],
    ["1\uD83D", "FS_NOT_TEXT", /^old_string holds half of a character/],
  ];
  for (const [oldString, code, message] of refusals) {
    await assert.rejects(fs.editText(file, { oldString, newString: "x", replaceAll: false }), { code, message });
  }
  await assert.rejects(
    fs.editText(file, { oldString: "1", newString: "\uDE00", replaceAll: false }),
    /new_string holds/,
  );
  assert.equal(readFileSync(at("file"), "utf8"), content);
  // `$&` has to be taken literally. As a pattern of String.replace it would put the found text
  // back and leave `aaaa`.
  await fs.editText(file, { oldString: "aa", newString: "$&", replaceAll: true });
  assert.equal(readFileSync(at("file"), "utf8"), "$&$&\r\n\r\n\r\n$1😀");
});

test("only text that is as it was seen can be edited", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  // The zero byte comes after 20,000 others, far behind the 8192 that readers look at, and still
  // the file is refused for editing.
  writeFileSync(at("binary"), `${"b\n".repeat(10_000)}\0`);
  const edit = { oldString: "b", newString: "c", replaceAll: true };
  const binary = { code: "FS_NOT_TEXT", message: /^cannot edit ".*binary": binary file$/ };
  await assert.rejects(fs.editText(await target("binary"), edit), binary);
  await assert.rejects(fs.patchText(await target("binary"), hunk("b", "c")), binary);

  const file = await target("file");
  // No file exists yet, which an edit reports as a stale version, not as a missing file.
  await assert.rejects(fs.editText(file, edit), { code: "FS_STALE_VERSION" });
  writeFileSync(at("file"), "b");
  const seen = await fs.stat(file);
  writeFileSync(at("file"), "BB");
  const stale = { code: "FS_STALE_VERSION", message: /^cannot (edit|patch) ".*file": file changed since it was read$/ };
  await assert.rejects(fs.editText(file, edit, seen), stale);
  await assert.rejects(fs.patchText(file, hunk("B", "c"), seen), stale);
  // Without a seen version the changed file is accepted, so it is the hunk that fails to match.
  await assert.rejects(fs.patchText(file, hunk("b ", "c")), { code: "PATCH_MISMATCH" });
  assert.equal(readFileSync(at("file"), "utf8"), "BB");
});

test("what somebody saves during an edit isn't lost", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  writeFileSync(at("file"), "a b");
  const edit = {
    oldString: "b",
    // The getter runs when the edit takes the new text, so this other save falls into the middle
    // of the edit.
    get newString() {
      writeFileSync(at("file"), "a b and more");
      return "c";
    },
    replaceAll: false,
  };
  await assert.rejects(fs.editText(await target("file"), edit), { code: "FS_STALE_VERSION" });
  assert.equal(readFileSync(at("file"), "utf8"), "a b and more");
  // The edit that was given up leaves no temporary file either.
  assert.deepEqual(readdirSync(at("")), ["file"]);
});

test("a moved file keeps its form and permissions, and takes no other's place", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  writeFileSync(at("script"), "\uFEFFa\r\nb\r\n");
  chmodSync(at("script"), 0o750);
  writeFileSync(at("taken"), "taken");
  symlinkSync("script", at("link"));
  const [script, link, taken, moved] = [
    await target("script"),
    await target("link"),
    await target("taken"),
    await target("x/y"),
  ];
  // The destination exists and no version of it was passed, so it can't be overwritten.
  await assert.rejects(fs.moveText(script, taken, hunk("b", "c")), { code: "FS_NOT_OBSERVED" });
  // A link is refused as the source even though it leads to a regular file.
  await assert.rejects(fs.moveText(link, moved, hunk("b", "c")), { code: "FS_NOT_REGULAR_FILE" });
  // The refused moves haven't created the directory `x`.
  assert.deepEqual(readdirSync(at("")), ["link", "script", "taken"]);

  const { before, after } = await fs.moveText(script, moved, hunk("b", "c"), await fs.stat(script));
  assert.deepEqual([before, after], ["a\nb\n", "a\nc\n"]);
  assert.equal(readFileSync(at("x/y"), "utf8"), "\uFEFFa\r\nc\r\n");
  // The mask drops the bits for the file type and keeps those for permissions.
  assert.equal(statSync(at("x/y")).mode & 0o7777, 0o750);
  assert.deepEqual(readdirSync(at("")), ["link", "taken", "x"]);
});
