/*
 * Tests reading of text, bytes and windows of bytes, and what happens when a read is refused,
 * aborted or meets a file that isn't what it seemed. Whole and streamed reads run through the same
 * cases, since they have to agree on what counts as text. Some tests need special files or /proc
 * and are skipped on other platforms.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, statSync, writeFileSync } from "node:fs";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { readForEdit } from "../src/editable-text.ts";
import { openWorkspace } from "./workspace.ts";

/**
 * Joins the pieces of a stream, so that it can be compared with a whole read.
 */
const inPieces = async (pieces: AsyncIterable<string>): Promise<string> => (await Array.fromAsync(pieces)).join("");

test("text comes whole or in pieces, and only text", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  mkdirSync(at("directory"));
  // Longer than any piece, with characters of three bytes across the borders.
  const long = `a${"€".repeat(700_000)}\r\n`;
  // In "long" the first 512 KiB end one byte into a character: 1 + 3 × 174,762 is 524,287, one
  // short of 524,288. The two zero cases stand on either side of the sample's border: index 8191
  // makes a file binary, index 8192 doesn't.
  const cases: [name: string, content: string | Buffer, expected: string | { code: string; message: RegExp }][] = [
    ["long", long, long],
    ["marked", "\uFEFFtext", "text"],
    ["late zero", `${"x".repeat(8192)}\0`, `${"x".repeat(8192)}\0`],
    ["zero", `${"x".repeat(8191)}\0`, { code: "FS_NOT_TEXT", message: /^cannot read ".*zero": binary file$/ }],
    ["latin", Buffer.from("caf\xe9", "latin1"), { code: "FS_NOT_TEXT", message: /UTF-8/ }],
  ];
  for (const [name, content, expected] of cases) {
    writeFileSync(at(name), content);
    const file = await target(name);
    for (const read of [() => fs.readText(file), () => inPieces(fs.streamText(file))]) {
      // Compared with `===` so that a failure doesn't work out a difference between texts of
      // 700,000 characters.
      if (typeof expected === "string") assert.ok((await read()) === expected, name);
      else await assert.rejects(read, expected);
    }
  }
  for (const [name, code] of Object.entries({ directory: "FS_NOT_REGULAR_FILE", missing: "FS_NOT_FOUND" })) {
    const file = await target(name);
    await assert.rejects(fs.readText(file), { code });
    await assert.rejects(inPieces(fs.streamText(file)), { code });
  }
});

test("bytes come up to a limit", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  writeFileSync(at("file"), "0123456789");
  const file = await target("file");
  // The limit itself is allowed: 10 bytes pass with 10 and are refused with 9.
  assert.equal(String(await fs.readBytes(file, undefined, 10)), "0123456789");
  await assert.rejects(fs.readBytes(file, undefined, 9), {
    code: "FS_TOO_LARGE",
    message: /: 10 bytes exceeds the 9-byte/,
  });
  // A window that goes past the end is cut, and one that starts there is empty; neither is an
  // error.
  const windows: [offset: number, length: number, bytes: string][] = [
    [2, 3, "234"],
    [8, 5, "89"],
    [20, 5, ""],
    [0, 0, ""],
  ];
  for (const [offset, length, bytes] of windows) {
    assert.equal(String(await fs.readByteWindow(file, { offset, length })), bytes);
  }
});

test("a read that fails leaves no file open", { skip: process.platform !== "linux" && "needs /proc" }, async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  writeFileSync(at("file"), "text");
  const file = await target("file");
  await assert.rejects(fs.readByteWindow(file, { offset: -1, length: 2 }), { name: "FsError" });
  const stop = new AbortController();
  // Not awaited yet, so that the abort meets a call already made.
  const aborted = fs.readBytes(file, stop.signal, 10);
  stop.abort();
  await assert.rejects(aborted, { code: "FS_ABORTED" });

  const { ino } = statSync(at("file"));
  // A descriptor can be closed between the listing and this stat, as the one used for the listing
  // itself is. That mustn't throw.
  const isOpen = (fd: string): boolean => statSync(`/proc/self/fd/${fd}`, { throwIfNoEntry: false })?.ino === ino;
  // Files are closed in the background.
  const limit = AbortSignal.timeout(10_000);
  // If the file stays open, the sleep rejects after ten seconds and fails the test.
  while (readdirSync("/proc/self/fd").some(isOpen)) await sleep(5, undefined, { signal: limit });
});

test("a file that has more than its size says", { skip: process.platform !== "linux" && "needs /proc" }, async (t) => {
  const { fs, target } = await openWorkspace(t);
  // The kernel reports size 0 for this file, so the check of the size lets it through and only the
  // count of bytes read can refuse it.
  const file = await target("/proc/self/status");
  assert.equal((await fs.stat(file))?.size, 0);
  await assert.rejects(fs.readBytes(file, undefined, 10), {
    code: "FS_TOO_LARGE",
    message: /: content exceeds the 10/,
  });
});

test(
  "nobody waits for a pipe that has taken a file's place",
  { skip: process.platform === "win32" && "needs pipes with names" },
  async (t) => {
    const { at, target } = await openWorkspace(t);
    execFileSync("mkfifo", [at("pipe")]);
    // A plain open would wait for a writer, and none ever comes. Opened without blocking, the pipe
    // reads as empty at once.
    assert.equal((await readForEdit(await target("pipe"))).text, "");
  },
);

test("an abort ends a read that is under way", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  // Takes six chunks of 512 KiB, so there is more to read when the first piece triggers the abort.
  writeFileSync(at("file"), "x".repeat(3_000_000));
  const stop = new AbortController();
  await assert.rejects(
    async () => {
      for await (const _piece of fs.streamText(await target("file"), stop.signal)) stop.abort();
    },
    { code: "FS_ABORTED", message: "read aborted" },
  );
});
