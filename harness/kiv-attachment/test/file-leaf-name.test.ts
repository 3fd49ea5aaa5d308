import assert from "node:assert/strict";
import { test } from "node:test";
import { fileLeafName } from "../src/index.ts";

const names: [given: string | undefined, cleaned: string][] = [
  ["../notes/a:b?.txt ", "a_b_.txt"],
  ["C:\\temp\\report.pdf", "report.pdf"],
  ["\u0000.\u0007.", "file"],
  [" . . ", "file"],
  ["", "file"],
  [undefined, "file"],
  ["CON", "_CON"],
  ["com1.tar.gz", "_com1.tar.gz"],
  ["console", "console"],
  ["é".repeat(300), "é".repeat(127)],
  ["a\u00a0.", "a"],
  // Half an emoji is on the disk as the replacement character, so the reference says that too.
  ["a\ud83d.txt", "a\ufffd.txt"],
  // What is cut off can leave a device name behind.
  [`NUL${" ".repeat(300)}x`, "_NUL"],
  [`NUL.${"x".repeat(300)}`, `_NUL.${"x".repeat(250)}`],
];

test("a file gets a name that every platform can keep", () => {
  for (const [given, cleaned] of names) {
    assert.equal(fileLeafName(given), cleaned);
    assert.equal(fileLeafName(cleaned), cleaned, "a cleaned name stays");
  }
});
