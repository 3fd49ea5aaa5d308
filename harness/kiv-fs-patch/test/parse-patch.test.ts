/*
 * Checks what `parsePatch` makes of a patch and how it reports a broken one. One sample patch with
 * its expected operations serves for all the forms in which a patch may arrive. The broken ones
 * are small texts, each with the line and the message that the `PatchParseError` must carry.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parsePatch, PatchParseError } from "@quorvane-ai/kiv-fs-patch";

/**
 * The empty lines play different parts. The one between `first` and `-second` is an empty context
 * line, while those between sections and before a `@@` belong to no hunk.
 */
const patch = `*** Begin Patch
*** Add File: docs/new.md
+# New
+
+text

*** Delete File: old.md
*** Update File: src/a.ts
*** Move to: src/b.ts

@@ class A
@@   run() {
 first

-second
+zweite

@@ -10,3 +10,4 @@ function elsewhere() {
+last
*** End of File
*** End Patch`;

/**
 * Lines count from 1, with `*** Begin Patch` as the first, so the file added is at 2 and the one
 * deleted at 7. Anchors lose their indentation, and a header with line ranges gives none.
 */
const operations = [
  { kind: "add", path: "docs/new.md", lineNumber: 2, content: "# New\n\ntext\n" },
  { kind: "delete", path: "old.md", lineNumber: 7 },
  {
    kind: "update",
    path: "src/a.ts",
    lineNumber: 8,
    moveTo: "src/b.ts",
    hunks: [
      {
        oldLines: ["first", "", "second"],
        newLines: ["first", "", "zweite"],
        anchors: ["class A", "run() {"],
        atEnd: false,
      },
      { oldLines: [], newLines: ["last"], anchors: [], atEnd: true },
    ],
  },
];

test("a patch parses alike however it was sent", () => {
  const forms = {
    plain: patch,
    "CRLF line ends": patch.replaceAll("\n", "\r\n"),
    "doubled returns": patch.replaceAll("\n", "\r\r\n"),
  };
  for (const [form, text] of Object.entries(forms)) assert.deepEqual(parsePatch(text), operations, form);
  // The opening heredoc line counts too, so each operation lies one line further down: 2 becomes
  // 3.
  const shifted = operations.map((operation) => ({ ...operation, lineNumber: operation.lineNumber + 1 }));
  for (const start of ["<<EOF", "<<'EOF'", '<<"EOF"']) assert.deepEqual(parsePatch(`${start}\n${patch}\nEOF`), shifted);
});

test("a fault is reported at its line of the text that was sent", () => {
  const inPatch = (...lines: string[]): string => ["*** Begin Patch", ...lines, "*** End Patch"].join("\n");
  const cases: [text: string, line: number, message: RegExp][] = [
    ["", 1, /^Expected '\*\*\* Begin Patch'$/],
    ["\n\n*** Start\n*** End Patch", 3, /^Expected '\*\*\* Begin Patch'$/],
    ["*** Begin Patch\n*** Delete File: a", 2, /^Expected '\*\*\* End Patch'$/],
    ["<<'EOF'\n*** Begin Patch\nEOF", 1, /^Expected '\*\*\* Begin Patch'$/],
    [inPatch(), 2, /at least one file operation/],
    [inPatch("+text"), 2, /found '\+text'/],
    [inPatch("*** Add File:  "), 2, /Expected a path/],
    [inPatch("*** Add File: a", "+one", "two"), 4, /found 'two'/],
    [inPatch("*** Delete File: a", "-one"), 3, /found '-one'/],
    [inPatch("*** Delete File: b", "*** Update File: a"), 3, /^Update for 'a' requires at least one hunk$/],
    [inPatch("*** Update File: a", "*** Move to: b"), 2, /^Update for 'a' requires at least one hunk$/],
    [inPatch("*** Update File: a", "-b", "@@"), 5, /^Update hunk must contain context, added, or removed lines$/],
    [inPatch("*** Update File: a", "-b", "c"), 4, /found 'c'/],
    [inPatch("*** Update File: a", "-b", "*** End of File", "-c"), 5, /found '-c'/],
  ];
  for (const [text, lineNumber, message] of cases) {
    assert.throws(
      () => parsePatch(text),
      (error) => {
        assert.ok(error instanceof PatchParseError);
        assert.deepEqual([error.code, error.lineNumber], ["PATCH_SYNTAX", lineNumber], text);
        assert.match(error.message, message);
        // `assert.throws` takes the error as expected only when this function returns true.
        return true;
      },
    );
  }
});
