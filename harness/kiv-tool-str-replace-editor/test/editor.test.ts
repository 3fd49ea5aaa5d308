/*
 * Runs the editor plugin on real files, and checks both the text that a call returns and what is
 * left on disk. `startEditor` starts the file tools, loads the plugin and gives each test a `run`
 * that calls the tool on a named file. A change needs a version that the agent has seen, so the
 * tests view or create a file before they change it, except where the refusal is the point.
 */
import assert from "node:assert/strict";
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { test, type TestContext } from "node:test";
import { startFileTools, textOf } from "@quorvane-ai/kiv-tool-fs/testing";
import * as editor from "../src/index.ts";

async function startEditor(t: TestContext, config = {}) {
  const { root, at, call } = await startFileTools(t);
  await root.plugin(editor, config);
  // Refusals come back as text too, so the tests can match them like any answer. `args` is spread
  // last, which lets a case put its own path in place of the usual one.
  const run = async (command: string, name: string, args = {}): Promise<string> =>
    textOf(await call("str_replace_editor", { command, path: at(name), ...args }));
  return { root, at, run };
}

test("changes are literal, and keep the file's line endings", async (t) => {
  const { at, run } = await startEditor(t);
  // In a replacement pattern `$&` would stand for the matched text; here it must arrive as
  // written. In the file with mixed line ends, the other lines keep theirs. The empty file takes
  // the other branch of `insert`, which writes instead of editing.
  const cases: [before: string, command: string, args: object, after: string][] = [
    ["a\r\nb\r\n", "str_replace", { old_str: "a\nb", new_str: "$&\nc" }, "$&\r\nc\r\n"],
    ["a b", "str_replace", { old_str: " b" }, "a"],
    ["\uFEFFa\r\nb\r\n", "insert", { insert_line: 0, new_str: "x\ny\n" }, "\uFEFFx\r\ny\r\na\r\nb\r\n"],
    ["a\nb\r\nc\n", "insert", { insert_line: 2, new_str: "x" }, "a\nb\r\nx\r\nc\n"],
    ["a", "insert", { insert_line: 1, new_str: "x" }, "a\nx"],
    ["", "insert", { insert_line: 0, new_str: "x\n" }, "x\n"],
  ];
  for (const [before, command, args, after] of cases) {
    writeFileSync(at("f"), before);
    await run("view", "f");
    assert.match(await run(command, "f", args), /has been edited/);
    assert.equal(readFileSync(at("f"), "utf8"), after);
  }
});

test("a refusal says why, and changes nothing", async (t) => {
  const { at, run } = await startEditor(t);
  // The three files start alike: "f" is viewed and left alone, "unseen" isn't viewed, and "stale"
  // is viewed and then changed from outside.
  for (const name of ["f", "unseen", "stale"]) writeFileSync(at(name), "a\na\n");
  for (const name of ["f", "stale"]) await run("view", name);
  writeFileSync(at("stale"), "changed\n");
  const line = { insert_line: 0, new_str: "x" };
  // In "unseen", "a\na" occurs exactly once, so nothing but the missing view can be the reason for
  // that refusal. Many cases share "f", which works as long as none of them changes it; the
  // comparison at the end proves that.
  const cases: [string, string, object, RegExp][] = [
    ["view", "", { path: "src/app.txt" }, /Maybe you meant \/src\/app.txt\?/],
    ["view", ".", { view_range: [1, 2] }, /not allowed when `path` points to a directory/],
    ["view", "f", { view_range: [3, 4] }, /first line must be from 1 through 2/],
    ["create", "f", { file_text: "" }, /File already exists/],
    ["create", "new", {}, /`file_text` is required for command: create/],
    ["str_replace", "f", { old_str: "" }, /`old_str` is empty/],
    ["str_replace", "f", { old_str: "a" }, /more than once/],
    ["str_replace", "f", { old_str: "b" }, /does not occur/],
    ["str_replace", ".", { old_str: "a" }, /is a directory and only/],
    ["str_replace", "new", { old_str: "a" }, /does not exist/],
    ["str_replace", "unseen", { old_str: "a\na" }, /without reading it first/],
    ["insert", "unseen", line, /without reading it first/],
    ["insert", "stale", line, /changed since/],
    ["insert", "f", { ...line, insert_line: 3 }, /from 0 through 2/],
    ["insert", "f", { ...line, insert_line: null }, /`insert_line` is required/],
  ];
  for (const [command, name, args, message] of cases) assert.match(await run(command, name, args), message);
  const texts = ["f", "unseen", "stale"].map((name) => readFileSync(at(name), "utf8"));
  assert.deepEqual(texts, ["a\na\n", "a\na\n", "changed\n"]);
});

test("create makes a deleted file anew, and never overwrites one that appears meanwhile", async (t) => {
  const { root, at, run } = await startEditor(t);
  await run("create", "f", { file_text: "first" });
  // The file goes without the tool's knowledge, so what the agent last observed is out of date
  // when it is created again.
  rmSync(at("f"));
  assert.match(await run("create", "f", { file_text: "" }), /^New file created/);

  // `create` announces the path as absent between its stat and its write. The handler uses that
  // moment to put a file there, so the write itself has to refuse.
  root.on("fs/observed", () => writeFileSync(at("raced"), "theirs"));
  assert.match(await run("create", "raced", { file_text: "mine" }), /File already exists/);
  assert.equal(readFileSync(at("raced"), "utf8"), "theirs");
});

test("a directory is listed two levels deep, by path", async (t) => {
  const { at, run } = await startEditor(t);
  for (const name of ["a/c/deep", "a/node_modules", ".git/x", "__pycache__"]) mkdirSync(at(name), { recursive: true });
  for (const name of ["a-b", "😀", "～"]) writeFileSync(at(name), "");
  const rows = (await run("view", ".")).replaceAll(at(""), "").split("\n").slice(1);
  // "-" sorts before "/", hence a-b before a/c. U+FF5E comes before U+1F600 by code point, though
  // comparing strings would turn them round, as the emoji begins with the unit D83D. The two empty
  // rows come from the last row's line end and the one after the listing.
  assert.deepEqual(rows, ["d\t", "d\t/a", "f\t/a-b", "d\t/a/c", "f\t/～", "f\t/😀", "", ""]);
});

test("a view shows its range, and is cut between characters", async (t) => {
  // Two rows of eight characters and the line end between them make exactly 17, so the first view
  // isn't cut. In the second, the 17th would be half an emoji, so the cut falls after 16 and
  // leaves 4 units.
  const { at, run } = await startEditor(t, { maxOutputChars: 17 });
  writeFileSync(at("f"), "a\nb\n😀😀\n");
  assert.match(await run("view", "f", { view_range: [1, 2] }), /lines: 3\):\n {5}1\ta\n {5}2\tb$/);
  assert.match(await run("view", "f", { view_range: [2, -1] }), /:\n {5}2\tb\n {5}3\t\n\[output truncated: 4 more/);
});
