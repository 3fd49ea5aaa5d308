/*
 * Lets a scripted model call the search and edit tools on real files, then compares the results
 * with what is on the disk. The first test goes from finding a file to changing it and to
 * following a cut list to its full copy. The second interrupts a search that can't finish and
 * looks for a process left over. The third repeats the same edits in a read-only session, where
 * they must have no effect.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { open, readFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { call, scriptedMachine } from "./scripted-calls.ts";

test("the model finds a file and a line, changes it, and reads the rest of a list that was cut", async (t) => {
  const { machine, write, run } = await scriptedMachine(t);
  // Three files against a limit of two paths, so the list is cut.
  for (const name of ["a.log", "b.log", "c.log"]) await write(name, "");
  await write("notes.md", "Tea\nPrice: 3\n");
  const { results } = await run(
    [
      {
        toolCalls: [
          call("glob", { pattern: "*.md" }),
          call("grep", { pattern: "(" }),
          call("grep", { pattern: "^Price" }),
        ],
      },
      {
        toolCalls: [
          call("read", { file_path: "notes.md" }),
          call("edit", { file_path: "notes.md", old_string: "3", new_string: "4" }),
          call("glob", { pattern: "*.log" }),
        ],
      },
      ({ messages }) => {
        // The model learns the path from the cut result, as a real one would. The pattern gives
        // back the full stop that ends the sentence, so it isn't taken as part of the path.
        const [, path = ""] = /Full sorted result stored at: (\S+)\. /.exec(JSON.stringify(messages)) ?? [];
        return { toolCalls: [call("read", { file_path: path })] };
      },
    ],
    [{ id: "tool-fs-search", config: { globMaxResults: 2 } }],
  );
  // Results come in the order of the calls. The two skipped places are those of read and edit,
  // whose effect is checked on the file.
  const [found, refused = "", lines, , , cut = "", whole = ""] = results;
  assert.deepEqual([found, lines], ["notes.md", "Found 1 match\n\nnotes.md\nLine 2: Price: 3"]);
  // A bad pattern fails its own call only: the search after it in the same answer still found its
  // line.
  assert.match(refused, /^SEARCH_INVALID_PATTERN grep pattern rejected by ripgrep: [^]*unclosed group/);
  assert.equal(await readFile(join(machine.project, "notes.md"), "utf8"), "Tea\nPrice: 4\n");
  // Which two of the three are shown is left open, but the full list must name each exactly once.
  assert.match(cut, /^.\.log\n.\.log\n\n\(Showing 2 of 3 paths\. Full sorted result stored at: /);
  assert.deepEqual(whole.match(/\b[abc]\.log/g)?.toSorted(), ["a.log", "b.log", "c.log"]);
});

test("SIGINT during a search leaves no ripgrep behind", async (t) => {
  const { machine, start } = await scriptedMachine(t);
  const path = join(machine.project, "endless");
  // Nobody writes to this pipe, so a search that reads it can't come to an end by itself.
  execFileSync("mkfifo", [path]);
  const { child, ending } = await start([{ toolCalls: [call("grep", { pattern: "x", path })] }]);
  // A pipe opens for writing once it has a reader, and takes bytes only while it has one.
  await using pipe = await open(path, "w");
  // The pipe is open by now, so the search is at work when the signal arrives.
  child.kill("SIGINT");
  // 128 plus 2, the number of SIGINT.
  assert.equal((await ending).status, 130);
  // A write gets EPIPE only when no process has the reading end open, so this fails if a ripgrep
  // lives on.
  await assert.rejects(pipe.write("x"), { code: "EPIPE" });
});

test("the editor tool makes and changes a file, and in a read-only session changes nothing", async (t) => {
  const { machine, run } = await scriptedMachine(t);
  const [path, other] = [join(machine.project, "menu.txt"), join(machine.project, "new")];
  // `args` comes last and may replace the path, which the denied create below makes use of.
  const editor = (command: string, args = {}) => call("str_replace_editor", { command, path, ...args });
  const row = { id: "tool-str-replace-editor", disabled: false };
  // Both runs use these. Were they let through a second time, the file would read "Menu", "Menu",
  // "Green Green Tea".
  const changes = [
    editor("str_replace", { old_str: "Tea", new_str: "Green Tea" }),
    editor("insert", { insert_line: 0, new_str: "Menu" }),
  ];
  const first = await run(
    [{ toolCalls: [editor("create", { file_text: "Tea\n" }), ...changes, editor("view")] }],
    [row],
  );
  assert.match(first.results[3] ?? "", /1\tMenu\n +2\tGreen Tea$/);

  const { results } = await run(
    [{ toolCalls: [editor("view"), ...changes, editor("create", { path: join(other, "a.txt"), file_text: "" })] }],
    [row, { id: "sandbox-policy", config: { defaultMode: "read-only" } }],
  );
  const denial = "FS_SANDBOX_DENIED [sandbox: file access denied under read-only mode]";
  // The first result is the view, which reading allows. The three after it are the changes.
  assert.deepEqual(results.slice(1), [denial, denial, denial]);
  // The denied create mustn't even leave behind the directory it would have needed.
  assert.deepEqual([await readFile(path, "utf8"), existsSync(other)], ["Menu\nGreen Tea\n", false]);
});
