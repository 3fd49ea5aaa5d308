/*
 * Checks the guards that `write`, `edit` and `apply_patch` share, and what clients are shown
 * afterwards. A change needs a file that was read and is unchanged since, that is text, and that
 * the sandbox lets the tool touch. The tests bring about each refusal by changing files or the
 * sandbox mode behind the tools' back, then compare the message and what is left on disk.
 */
import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { test } from "node:test";
import { startFileTools, textOf } from "./file-tools.ts";

test("a file is changed only by who knows it as it is", async (t) => {
  const { root, at, call } = await startFileTools(t);
  writeFileSync(at("file"), "one\n");
  const unread = `Error: cannot modify "${at("file")}": file has not been read — read the file, then retry`;
  const edit = { file_path: "file", old_string: "one", new_string: "two" };
  assert.equal(textOf(await call("write", { file_path: "file", content: "lost" })), unread);
  assert.equal(textOf(await call("edit", edit)), unread);

  await call("read", { file_path: "file" });
  // `edit` answers with the absolute path, whereas `write` below gives back the path it was called
  // with.
  assert.deepEqual(await call("edit", edit).then((result) => !result.isError && result.value), {
    path: at("file"),
    before: "one\n",
    after: "two\n",
  });
  // Needs no new read, because the edit announced the version it made. The CRLF that is sent comes
  // back as a bare newline in `after`.
  const written = await call("write", { file_path: "file", content: "three\r\n" });
  assert.deepEqual(!written.isError && written.value, {
    path: "file",
    operation: "update",
    before: "two\n",
    after: "three\n",
  });

  // Somebody else writes between the look at the file and the reading of it.
  const { fs } = root;
  // Bound before the mock is set, so that the replacement calls the real method and not itself.
  const readText = fs.readText.bind(fs);
  t.mock.method(
    Object.getPrototypeOf(Object.getPrototypeOf(fs)) as typeof fs,
    "readText",
    async (...args: Parameters<typeof readText>) => {
      // The read has already taken the file's version at this point. The model sees `four`, but
      // what is announced is the older version, so the next write is refused as stale.
      writeFileSync(at("file"), "four\n");
      return readText(...args);
    },
  );
  assert.match(textOf(await call("read", { file_path: "file" })), /1: four/);
  const stale = await call("write", { file_path: "file", content: "lost" });
  assert.ok(stale.isError);
  assert.equal(stale.error.info.code, "FS_STALE_VERSION");
  assert.match(stale.error.message, /file changed since it was read — re-read the file, then retry$/);
  assert.equal(readFileSync(at("file"), "utf8"), "four\n");
});

test("a file that isn't text stays guarded, and the model isn't sent to read it", async (t) => {
  const { at, call } = await startFileTools(t);
  writeFileSync(at("was-text"), "text");
  await call("read", { file_path: "was-text" });
  // Written as latin1, each character is one byte. `\xe9` thus becomes a single byte at the very
  // end that is not valid UTF-8, and the other two hold a NUL. `was-text` was read while it was
  // still text, so it is stale as well.
  const contents = { binary: "a\0b", latin: "caf\xe9", "was-text": "\0" };
  for (const [name, content] of Object.entries(contents)) {
    writeFileSync(at(name), content, "latin1");
    // Expected for the stale file too: the advice to read it again would lead nowhere, since
    // `read` can't show it.
    const advice = `cannot modify "${at(name)}": it is not a UTF-8 text file — use a command to replace or delete it`;
    assert.equal(textOf(await call("write", { file_path: name, content: "lost" })), `Error: ${advice}`);
    const patch = `*** Begin Patch\n*** Delete File: ${name}\n*** End Patch`;
    // The patch tool puts its own heading before the problem, so only the end is compared.
    assert.ok(textOf(await call("apply_patch", { patch })).endsWith(advice), name);
    assert.equal(readFileSync(at(name), "latin1"), content);
  }
});

test("edits that can't be meant are refused before any file is touched", async (t) => {
  const { call } = await startFileTools(t);
  // One call breaks three rules, and the message has to name all three at once.
  const result = await call("edit", { file_path: "", old_string: "", new_string: "" });
  assert.ok(result.isError);
  assert.equal(
    result.error.message,
    "invalid arguments: file_path must be a non-empty string; old_string must be a non-empty string; old_string and new_string must differ",
  );
});

test("a refusal of the sandbox reaches the model as such, and a person can lift it for one call", async (t) => {
  const { root, at, call, setMode } = await startFileTools(t);
  writeFileSync(at("file"), "old\n");
  await call("read", { file_path: "file" });
  // The file was read before the mode changes, so the refusals below come from the sandbox and not
  // from a missing read.
  setMode("read-only");
  const marker = "[sandbox: file access denied under read-only mode]";
  const patch = `*** Begin Patch\n*** Update File: file\n-old\n+new\n*** End Patch`;
  const results = [
    await call("write", { file_path: "file", content: "new" }),
    await call("edit", { file_path: "file", old_string: "old", new_string: "new" }),
    await call("apply_patch", { patch }),
  ];
  for (const result of results) {
    assert.ok(result.isError && result.error.info.code === "FS_SANDBOX_DENIED");
    assert.ok(result.error.message.endsWith(marker));
  }
  assert.equal(readFileSync(at("file"), "utf8"), "old\n");

  const asked: string[] = [];
  // The comma expression notes which tool asked and then gives the answer, which holds for one
  // call.
  root.on("approval/request", async ({ toolName }) => (asked.push(toolName), "allowed-once" as const));
  const wider = { sandbox_permissions: "workspace-write", justification: "The fix belongs there." };
  writeFileSync(at("unread"), "old\n");
  // Calls for which a person need not be asked: the read works without wider permissions, and the
  // others would fail even with them. `asked` must therefore still be empty after the loop.
  const needless: [name: string, args: object, answer: RegExp][] = [
    ["read", { file_path: "file" }, /1: old/],
    ["write", { file_path: "unread", content: "new" }, /has not been read/],
    ["write", { file_path: "../outside", content: "new" }, /denied under workspace-write mode/],
    ["edit", { file_path: "unread", old_string: "old", new_string: "new" }, /has not been read/],
    ["edit", { file_path: "file", old_string: "old", new_string: "old" }, /must differ/],
    ["edit", { file_path: "file", old_string: "missing", new_string: "new" }, /was not found/],
    ["apply_patch", { patch: patch.replace("-old", "-missing") }, /does not apply/],
  ];
  for (const [name, args, answer] of needless) assert.match(textOf(await call(name, { ...args, ...wider })), answer);
  assert.deepEqual(asked, []);

  // These calls can succeed under the wider mode, so the listener is asked and lets them through.
  await call("apply_patch", { patch, ...wider });
  await call("edit", { file_path: "file", old_string: "new", new_string: "newer", ...wider });
  assert.equal(readFileSync(at("file"), "utf8"), "newer\n");
  await call("write", { file_path: "file", content: "allowed", ...wider });
  // Comes without `sandbox_permissions`, and the approval of the call before doesn't carry over,
  // so the file keeps `allowed`.
  await call("write", { file_path: "file", content: "not allowed" });
  assert.equal(readFileSync(at("file"), "utf8"), "allowed");
});

test("clients see what a change made of a file", async (t) => {
  const { root, at, call } = await startFileTools(t);
  const text = Array.from({ length: 20 }, (_, index) => String(index));
  writeFileSync(at("file"), text.join("\n"));
  await call("read", { file_path: "file" });
  // Line `2` becomes `two` and line `18` goes. The changes lie far enough apart for two diffs with
  // up to three unchanged lines on either side; the first has just `0` and `1` before it, because
  // the file starts there.
  const content = text.with(2, "two").toSpliced(18, 1).join("\n");
  const result = await call("write", { file_path: "file", content });
  // The arguments are left empty on purpose: the card is built from the result alone.
  assert.deepEqual(root.tools.get("write")?.presentResult?.({}, result), {
    card: "diff",
    diffs: [
      { path: "file", oldText: "0\n1\n2\n3\n4\n5", newText: "0\n1\ntwo\n3\n4\n5" },
      { path: "file", oldText: "15\n16\n17\n18\n19", newText: "15\n16\n17\n19" },
    ],
    locations: [{ path: "file" }],
  });

  writeFileSync(at("large"), "x".repeat(2_000_000));
  await call("read", { file_path: "large" });
  const edited = await call("edit", { file_path: "large", old_string: "x", new_string: "y", replace_all: true });
  // Compared inside `assert.ok`, so that a failure doesn't print a huge text.
  assert.ok(!edited.isError && JSON.stringify(edited.meta) === '{"diffs":[]}', "they don't get all of a large one");

  // Lines that are all alike match at every offset, which makes an exact comparison take seconds.
  const [before, after] = ["b\na\n".repeat(200_000), `a\na\n${"b\na\n".repeat(199)}`.repeat(1000)];
  // Both texts have 400,000 lines, and `after` differs in the first of every 400, which makes
  // 1,000 changed lines. With 800,000 characters each, they are still shown, unlike the 2,000,000
  // above.
  writeFileSync(at("similar"), before);
  await call("read", { file_path: "similar" });
  const { meta } = await call("write", { file_path: "similar", content: after });
  // One diff with the two whole texts, in place of many small ones.
  const coarse = { diffs: [{ path: "similar", oldText: before, newText: after }] };
  assert.ok(JSON.stringify(meta) === JSON.stringify(coarse), "past a bound on the work, the difference is coarse");
});
