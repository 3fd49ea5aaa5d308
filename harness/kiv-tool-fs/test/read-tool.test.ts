/*
 * Fixes what the read tool shows, how it refuses, and which record it leaves for clients. The
 * first test compares whole outputs under tiny limits, and the second compares error codes and
 * messages under the default ones. The third takes the record from a real read, has the tool
 * present it, and then spoils it in one place at a time.
 */
import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { test } from "node:test";
import { startFileTools, textOf } from "./file-tools.ts";

/**
 * Each line ends with a newline, and the last newline opens no further line: lines(10) counts as
 * 10 lines, not 11.
 */
const lines = (count: number): string => Array.from({ length: count }, (_, index) => `line ${index + 1}\n`).join("");

test("a read shows a window of the file and how to go on", async (t) => {
  // Both ways to the text have to show the same.
  for (const readStreamMinSize of [1, 1_000_000]) {
    // The limits are this small so that short contents reach them. A readStreamMinSize of 1 is met
    // by each content but the empty one, and 1,000,000 by none.
    const config = { readLimit: 3, readMaxLineLength: 10, readMaxBytes: 40, readStreamMinSize };
    const { at, call } = await startFileTools(t, config);
    // Line endings don't count towards the length, so "0123456789\r\n" just fits into 10. The size
    // limit counts bytes, not characters: ten euro signs take 30 bytes in UTF-8 and four more take
    // 12, which passes 40 after only 14 characters.
    const cases: [content: string, window: object, shown: string][] = [
      ["", {}, "(End of file - total 0 lines)"],
      ["a\nb", {}, "1: a\n2: b\n\n(End of file - total 2 lines)"],
      ["a\r\n\r\n", {}, "1: a\n2: \n\n(End of file - total 2 lines)"],
      [lines(10), {}, "1: line 1\n2: line 2\n3: line 3\n\n(Showing lines 1-3 of 10. Use offset=4 to continue.)"],
      [lines(10), { offset: 10 }, "10: line 10\n\n(End of file - total 10 lines)"],
      [lines(10), { offset: 4, limit: 1 }, "4: line 4\n\n(Showing lines 4-4 of 10. Use offset=5 to continue.)"],
      [
        "0123456789\r\n0123456789x",
        { limit: 1 },
        "1: 0123456789\n\n(Showing lines 1-1 of 2. Use offset=2 to continue.)",
      ],
      ["012345678😀", {}, "(Output capped. Showing lines 1-0. Use offset=1 to continue.)"],
      ["€€€€€€€€€€\n€€€€\nx", {}, "1: €€€€€€€€€€\n\n(Output capped. Showing lines 1-1. Use offset=2 to continue.)"],
    ];
    for (const [content, window, shown] of cases) {
      writeFileSync(at("file"), content);
      const result = await call("read", { file_path: "file", ...window });
      assert.equal(textOf(result), `<path>${at("file")}</path>\n<type>file</type>\n<content>\n${shown}\n</content>`);
    }
  }
});

test("a read that can't be done says why", async (t) => {
  const { at, call } = await startFileTools(t);
  mkdirSync(at("directory"));
  writeFileSync(at("ten"), lines(10));
  writeFileSync(at("empty"), "");
  // An offset past the end is an error even for an empty file, whereas reading that file without
  // an offset succeeds and shows 0 lines.
  const cases: [args: object, code: string, message: string][] = [
    [{ file_path: " " }, "INVALID_ARGS", "invalid arguments: file_path must be a non-empty string"],
    [{ file_path: "ten", offset: 0 }, "INVALID_ARGS", "invalid arguments: offset must be a positive integer"],
    [{ file_path: "ten", limit: 2001 }, "INVALID_ARGS", "invalid arguments: limit must be less than or equal to 2000"],
    [{ file_path: "gone" }, "FS_NOT_FOUND", `cannot read "${at("gone")}": not found`],
    [{ file_path: "directory" }, "FS_NOT_REGULAR_FILE", `cannot read "${at("directory")}": not a regular file`],
    [{ file_path: "ten", offset: 11 }, "FS_NOT_FOUND", `offset 11 is out of range for "${at("ten")}" (10 lines)`],
    [{ file_path: "empty", offset: 2 }, "FS_NOT_FOUND", `offset 2 is out of range for "${at("empty")}" (0 lines)`],
  ];
  for (const [args, code, message] of cases) {
    const result = await call("read", args);
    assert.ok(result.isError);
    assert.deepEqual([result.error.info.code, result.error.message], [code, message]);
  }
});

test("clients see a read as it was, and nothing of a record that makes no sense", async (t) => {
  const { root, at, call } = await startFileTools(t);
  // The capitals in the extension are deliberate: the record has to say "ts" in lower case while
  // its path keeps "app.TS".
  writeFileSync(at("app.TS"), "a\nb\nc\n");
  const args = { file_path: "app.TS", offset: 2 };
  const result = await call("read", args);
  const record = {
    path: at("app.TS"),
    offset: 2,
    lines: [
      { number: 2, text: "b" },
      { number: 3, text: "c" },
    ],
    totalLines: 3,
    lang: "ts",
  };
  assert.deepEqual(result.meta, record);
  // The cast lets records through that the types would forbid, as the damaged ones below need.
  const present = (meta: object) => root.tools.get("read")?.presentResult?.(args, { ...result, meta: meta as never });
  assert.deepEqual(present(record), {
    card: "generic",
    kind: "read",
    title: `Read ${at("app.TS")}`,
    content: [{ type: "text", text: "b\nc" }],
    locations: [{ path: at("app.TS"), line: 2 }],
  });
  // Each damage breaks one rule: lines count from 1, the offset equals the first line's number (2
  // here), the total is no less than the last number (3), numbers ascend, each line is an object,
  // and lang is a string.
  for (const damage of [
    { offset: 0 },
    { offset: 3 },
    { totalLines: 2 },
    { lines: record.lines.toReversed() },
    { lines: [null] },
    { lang: 1 },
  ]) {
    assert.equal(present({ ...record, ...damage }), undefined, JSON.stringify(damage));
  }
});
