/*
 * Follows patches on real files to their different ends: applied in full, refused before any
 * change, or stopped after some operations. Files are put on disk directly and then read through
 * the tool, because a change is accepted only for a file the agent knows. Listeners on file events
 * remove a file or abort the call at a chosen moment, which makes the half-way cases repeatable.
 */
import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { test } from "node:test";
import { type FileTools, startFileTools, textOf } from "./file-tools.ts";

const patchOf = (...lines: string[]): string => ["*** Begin Patch", ...lines, "*** End Patch"].join("\n");

/**
 * The read makes the agent know each file; one written to disk without it counts as unread. What
 * the read answers isn't looked at.
 */
async function withFiles(t: Parameters<typeof startFileTools>[0], files: Record<string, string>): Promise<FileTools> {
  const tools = await startFileTools(t);
  for (const [name, content] of Object.entries(files)) {
    writeFileSync(tools.at(name), content);
    await tools.call("read", { file_path: name });
  }
  return tools;
}

test("a patch changes, moves, adds and deletes, each operation on what those before it left", async (t) => {
  const { root, at, call } = await withFiles(t, { a: "1\r\n2\r\n", old: "x\n", gone: "y\n" });
  // The order matters. The second update of `a` finds `one` because the first put it there, and
  // `a` can be added again because the move has taken it away.
  const patch = patchOf(
    "*** Delete File: gone",
    "*** Update File: a",
    "-1",
    "+one",
    "*** Update File: a",
    "*** Move to: sub/b",
    " one",
    "-2",
    "+two",
    "*** Add File: a",
    "+new",
    "*** Update File: old",
    "@@",
    "-x",
    "+X",
  );
  const result = await call("apply_patch", { patch });
  // The text lists added files first, then modified and deleted ones, whatever their order in the
  // patch. `a` is there twice, once as the new file and once for its first update.
  assert.equal(textOf(result), "Patch applied:\nA a\nM a\nM sub/b\nM old\nD gone");
  assert.deepEqual(readdirSync(at("")).sort(), ["a", "old", "sub"]);
  // `sub/b` keeps the CRLF line ends that `a` had, although the patch and the diffs have bare
  // newlines.
  assert.deepEqual(
    ["a", "sub/b", "old"].map((name) => readFileSync(at(name), "utf8")),
    ["new\n", "one\r\ntwo\r\n", "X\n"],
  );
  assert.deepEqual(result.meta, {
    diffs: [
      { path: "gone", oldText: "y\n", newText: "" },
      { path: "a", oldText: "1\n2", newText: "one\n2" },
      { path: "sub/b", oldText: "one\n2", newText: "one\ntwo" },
      { path: "old", oldText: "x", newText: "X" },
    ],
    stopped: false,
  });

  // Neither file is read again in between, so this passes only if the first patch announced what
  // it left behind.
  const again = patchOf("*** Update File: sub/b", "-two", "+2", "*** Update File: a", "-new", "+newer");
  assert.equal((await call("apply_patch", { patch: again })).isError, false, "what a patch made is known");
  const card = root.tools.get("apply_patch")?.presentCall?.({ patch });
  // Five operations, but four different paths: `gone`, `a`, `sub/b` and `old`.
  assert.equal(card?.title, "Apply patch (4 files)");
  assert.equal(root.tools.get("apply_patch")?.presentCall?.({ patch: "no patch" }), undefined);
});

test("a patch that can't be applied as a whole changes nothing, and all its problems are listed", async (t) => {
  // The NUL in `late` comes after 5,000 lines, which is 10,000 characters, so the start of the
  // file looks like text.
  const { at, call } = await withFiles(t, { a: "a\n", b: "b\n", c: "c\n", late: `${"l\n".repeat(5000)}\0` });
  // Written after the read, which makes the agent's knowledge of `c` stale. `unread` was never
  // read at all.
  writeFileSync(at("c"), "changed\n");
  writeFileSync(at("unread"), "text\n");
  symlinkSync("b", at("link"));
  mkdirSync(at("directory"));
  // Each entry has the lines of one operation and the start of the problem expected, if there is
  // one. Accepted operations count for later ones although nothing is written: the third turns `a`
  // into `A`, the tenth deletes it, so the eleventh fails and `a/x/y` can be added. A refused
  // operation counts for nothing: `c` wasn't deleted and still blocks `c/x/y`.
  const operations: [lines: string[], problem?: string][] = [
    [["*** Add File: new", "+new"]],
    [["*** Update File: a", "-missing", "+x"], "update a, patch line 4): hunk 1 of 1 does not apply"],
    [["*** Update File: a", "-a", "+A"]],
    [["*** Add File: b", "+x"], `add b, patch line 10): cannot add "${at("b")}": there is a file already`],
    [
      ["*** Delete File: c"],
      `delete c, patch line 12): cannot delete "${at("c")}": file changed since it was read — re-read`,
    ],
    [
      ["*** Delete File: unread"],
      `delete unread, patch line 13): cannot modify "${at("unread")}": file has not been read`,
    ],
    [["*** Delete File: link"], `delete link, patch line 14): cannot delete "${at("link")}": not a regular file`],
    [["*** Delete File: directory"], "delete directory, patch line 15): cannot delete"],
    [["*** Update File: a", "*** Move to: b", "-A", "+x"], `move a, patch line 16): cannot move to "${at("b")}"`],
    [["*** Delete File: a"]],
    [["*** Update File: a", "-A", "+x"], "update a, patch line 21): cannot update"],
    [["*** Update File: gone", "-A", "+x"], `update gone, patch line 24): cannot update "${at("gone")}": not found`],
    [["*** Update File: ../outside", "-A", "+x"], "update ../outside, patch line 27): [sandbox: file access denied"],
    [["*** Update File: late", "-l", "+L"], `update late, patch line 30): cannot update "${at("late")}": binary file`],
    [["*** Update File: b", "-b", "+B"]],
    [["*** Delete File: link"], `delete link, patch line 36): cannot delete "${at("link")}": not a regular file`],
    [["*** Add File: c/x/y"], `add c/x/y, patch line 37): cannot add "${at("c/x/y")}": the file "${at("c")}" is in`],
    [["*** Add File: new/x"], `add new/x, patch line 38): cannot add "${at("new/x")}": the file "${at("new")}" is in`],
    [["*** Add File: a/x/y"]],
    [["*** Add File: a/x"], `add a/x, patch line 40): cannot add "${at("a/x")}": the file "${at("a/x/y")}" is in`],
  ];
  const result = await call("apply_patch", { patch: patchOf(...operations.flatMap(([lines]) => lines)) });
  assert.ok(result.isError);
  assert.equal(result.error.info.code, "PATCH_MISMATCH");
  // Numbered by place in the whole patch, so accepted operations leave gaps: the first problem
  // belongs to operation 2.
  const problems = operations.flatMap(([, problem], index) =>
    problem ? [`- operation ${index + 1} (${problem}`] : [],
  );
  // A line that is just `missing`, the text the second operation looks for, is dropped. Left in,
  // it would shift the lines after it away from the problems they are compared with.
  const [heading, ...listed] = result.error.message.split("\n").filter((line) => line !== "missing");
  assert.equal(heading, `Patch rejected before any change (${problems.length} problems):`);
  // Cut to the length of the expected text, so that only the start of each line has to match.
  assert.deepEqual(
    listed.map((line, index) => line.slice(0, problems[index]?.length)),
    problems,
  );
  // `new` isn't there although its operation was accepted, and `c` has just what the test itself
  // wrote.
  assert.deepEqual(readdirSync(at("")).sort(), ["a", "b", "c", "directory", "late", "link", "unread"]);
  assert.deepEqual(
    ["a", "b", "c"].map((name) => readFileSync(at(name), "utf8")),
    ["a\n", "b\n", "changed\n"],
  );

  // A patch that can't be parsed has its own code and gets no list of operations.
  const malformed = await call("apply_patch", { patch: patchOf("*** Update File: a") });
  assert.ok(malformed.isError);
  assert.deepEqual(
    [malformed.error.info.code, malformed.error.message],
    ["PATCH_SYNTAX", "Update for 'a' requires at least one hunk"],
  );
});

test("a patch that is stopped half-way tells what it did", async (t) => {
  const { root, at, call } = await withFiles(t, { a: "a\n", b: "b\n", c: "c\n" });
  const patch = patchOf("*** Update File: a", "-a", "+A", "*** Update File: b", "-b", "+B", "*** Delete File: c");
  // Somebody else takes a file away as soon as the patch has changed another one.
  const stopListening = root.on("fs/observed", () => rmSync(at("b"), { force: true }));
  // The files were read before the listener was added, so the first event it hears comes from the
  // update of `a`. `b` is then gone when its turn comes, and `c` is never begun.
  const result = await call("apply_patch", { patch });
  // `a` has changed by now, so the call must not look like a refusal. It returns a value that
  // gives the state of each operation.
  assert.ok(!result.isError);
  const { operations, affectedPaths, cancelled } = result.value as {
    operations: object[];
    affectedPaths: string[];
    cancelled: boolean;
  };
  assert.deepEqual([affectedPaths, cancelled], [["a"], false]);
  assert.deepEqual(operations, [
    {
      index: 0,
      kind: "update",
      path: "a",
      patchLine: 2,
      status: "completed",
      changes: [{ path: "a", before: "a\n", after: "A\n" }],
    },
    {
      index: 1,
      kind: "update",
      path: "b",
      patchLine: 5,
      status: "failed",
      code: "FS_STALE_VERSION",
      message: `cannot patch "${at("b")}": file changed since it was read — re-read the file, then retry`,
    },
    { index: 2, kind: "delete", path: "c", patchLine: 8, status: "skipped" },
  ]);
  assert.match(textOf(result), /^Patch stopped at operation 2 \(update b\): .*\nOperations .* not begun: 1\. .*\nM a$/);
  await stopListening();

  // The same with the first operation: nothing has changed, so it is a refusal.
  await root.plugin({
    name: "thief",
    apply: (ctx) =>
      ctx.on(
        "fs/delete-intent",
        async (_target, _actor, next) => {
          // The expectation is settled before `a` disappears. Since it is the update of `a` that
          // fails, the intent to delete `c` must have been asked for before the first change was
          // made.
          const expectation = await next();
          rmSync(at("a"));
          return expectation;
        },
        { prepend: true },
      ),
  });
  // `a` holds `A` since the patch before, hence the hunk from `A` to `a`.
  const first = await call("apply_patch", { patch: patchOf("*** Update File: a", "-A", "+a", "*** Delete File: c") });
  assert.ok(first.isError);
  assert.match(
    first.error.message,
    /^Patch rejected before any change \(1 problems\):\n- operation 1 \(update a, patch line 2\): /,
  );
});

test("a patch that is aborted half-way tells which files it changed", async (t) => {
  const { root, at, call } = await startFileTools(t);
  const patch = patchOf(...["a", "b", "c", "d"].flatMap((name) => [`*** Add File: ${name}`, "+text"]));
  const controller = new AbortController();
  // Aborts as soon as `b` is reported. `c` is then the operation that stops, and `d` the one
  // counted as not begun.
  root.on("fs/observed", ({ displayPath }) => {
    if (displayPath === at("b")) controller.abort();
  });
  const result = await call("apply_patch", { patch }, controller.signal);
  assert.match(textOf(result), /^Patch stopped at operation 3 \(add c\): .*aborted\n.* not begun: 1\. .*\nA a\nA b$/);
  assert.partialDeepStrictEqual(result, { value: { cancelled: true, affectedPaths: ["a", "b"] } });
  assert.deepEqual(readdirSync(at("")).sort(), ["a", "b"]);
});

// If each move held its own file while waiting for the other's, the test would hang until the
// timeout. Both must be refused instead, with the files left as they were.
test("two patches that move files to each other's place end soon", { timeout: 30_000 }, async (t) => {
  const { at, call } = await withFiles(t, { a: "a\n", b: "b\n" });
  const move = (from: string, to: string) =>
    call("apply_patch", { patch: patchOf(`*** Update File: ${from}`, `*** Move to: ${to}`, ` ${from}`) });
  // Both calls start before either is awaited, so they can overlap.
  const results = await Promise.all([move("a", "b"), move("b", "a")]);
  assert.ok(results.every(({ isError }) => isError));
  assert.deepEqual(
    ["a", "b"].map((name) => readFileSync(at(name), "utf8")),
    ["a\n", "b\n"],
  );
});
