/*
 * Pins down where `applyHunks` puts each hunk and when it refuses. `replace` builds a hunk from
 * two strings in which `|` separates the lines, so a case fits on one line. The first test
 * compares whole results, the second looks at context lines that match only loosely, and the third
 * expects an error with the code `PATCH_MISMATCH`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { applyHunks, type PatchHunk } from "@quorvane-ai/kiv-fs-patch";

/**
 * An empty string has to become no lines: `"".split("|")` would give one empty line. So
 * `replace("", "new")` removes nothing and only adds a line.
 */
const replace = (old: string, by: string, place: Partial<PatchHunk> = {}): PatchHunk => ({
  oldLines: old === "" ? [] : old.split("|"),
  newLines: by === "" ? [] : by.split("|"),
  ...place,
});

test("hunks find their place", () => {
  const cases: [name: string, text: string, hunks: PatchHunk[], result: string][] = [
    ["the first place from the hunk before on", "x\na\nx\nx\n", [replace("a", "b"), replace("x", "y")], "x\nb\ny\nx\n"],
    ["only the end", "x\na\nx\n", [replace("x", "y", { atEnd: true })], "x\na\ny\n"],
    ["a strict match before a tolerant one", " x\na\nx\n", [replace("x", "y")], " x\na\ny\n"],
    [
      "after an anchor",
      "one {\nx\n}\ntwo {\nx\n}\n",
      [replace("x", "y", { anchors: ["two {"] })],
      "one {\nx\n}\ntwo {\ny\n}\n",
    ],
    ["an anchor that the hunk repeats", "a\nx\nb\nx\n", [replace("b|x", "b|y", { anchors: ["b"] })], "a\nx\nb\ny\n"],
    [
      "an anchor that the hunk before has passed",
      "class\nrun\nx\nx\nstop\nx\n",
      [replace("x", "y", { anchors: ["class", "run"] }), replace("x", "z", { anchors: ["class", "stop"] })],
      "class\nrun\ny\nx\nstop\nz\n",
    ],
    ["an addition after an anchor", "a\nb\n", [replace("", "new", { anchors: ["a"] })], "a\nnew\nb\n"],
    ["an addition at the end", "a\nb\n", [replace("", "new")], "a\nb\nnew\n"],
    [
      "a match that begins inside a near miss",
      "a\na\nb\na\na\nb\na\nc\n",
      [replace("a|b|a|c", "x")],
      "a\na\nb\na\nx\n",
    ],
    ["an empty file", "", [replace("", "new")], "new\n"],
    ["everything removed", "a\nb\n", [replace("a|b", "")], ""],
    ["no line end at the end", "a\nb", [replace("a", "c")], "c\nb"],
  ];
  for (const [name, text, hunks, result] of cases) assert.equal(applyHunks(text, hunks), result, name);
});

test("context stays as the file has it where only a tolerant match was found", () => {
  const text = "def run():\n    say(“hi”)  \n    old()\n    end()\n";
  const hunk = replace('say("hi")|old()|end()', 'say("hi")|    new()|end()');
  // The curly quotes, the indentation and the trailing blanks come from the file, though the hunk
  // has none of them. Only `old()` gives way, to the new line exactly as the hunk has it.
  assert.equal(applyHunks(text, [hunk]), "def run():\n    say(“hi”)  \n    new()\n    end()\n");
});

test("a hunk that fits nowhere fails, also when its lines come before the hunk ahead of it", () => {
  for (const hunks of [
    [replace("c", "d")],
    [replace("b", "c"), replace("a", "d")],
    [replace("a", "d", { atEnd: true })],
    [replace("a", "d", { anchors: ["missing"] })],
    [replace("b", "c"), replace("", "d", { anchors: ["a"] })],
    [replace("a|b|c", "")],
  ]) {
    assert.throws(() => applyHunks("a\nb\n", hunks), { code: "PATCH_MISMATCH" });
  }
  // It nearly fits at every line: a search that starts anew at each would take an hour.
  const nearMiss = replace(`${"a|".repeat(100_000)}b`, "");
  // Starting anew at each line would cost about 200,000 times 100,000 comparisons. The only `b`
  // stands before all the others, so it can't complete a match.
  assert.throws(() => applyHunks(`b\n${"a\n".repeat(300_000)}`, [nearMiss]), { code: "PATCH_MISMATCH" });
});
