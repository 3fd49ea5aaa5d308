/*
 * Writes chunks into a stream that an OutputCollector follows, then reads the output back from a
 * given offset. Offsets count bytes since the start of the output, not characters and not
 * positions in the memory kept, so a reader can go on from nextOffset even after older bytes were
 * dropped. When bytes it asked for are gone, the result is marked as lossy. Larger output may also
 * go to a spill file, which has a limit of its own.
 */
import assert from "node:assert/strict";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PassThrough } from "node:stream";
import { test, type TestContext } from "node:test";
import { OutputCollector } from "../src/output-collector.ts";
import { SpillFile } from "../src/spill-file.ts";

/**
 * Without spillBytes the collector gets no spill option at all. Failures are recorded as label and
 * error code, so a test can also see how often they were reported.
 */
function collect(t: TestContext, maxBytes: number, spillBytes?: number, directory = temporaryDirectory(t)) {
  const source = new PassThrough();
  const failures: unknown[] = [];
  const spills = {
    create: (label: string) => new SpillFile(directory, label),
    onFailure: (error: unknown, label: string) => void failures.push([label, (error as NodeJS.ErrnoException).code]),
  };
  const spill = spillBytes === undefined ? {} : { spill: { maxBytes: spillBytes } };
  return { source, failures, output: new OutputCollector(source, "stdout", { maxBytes, ...spill }, spills) };
}

function temporaryDirectory(t: TestContext): string {
  const directory = mkdtempSync(join(tmpdir(), "kiv-output-"));
  t.after(() => rmSync(directory, { recursive: true, force: true }));
  return directory;
}

async function print(source: PassThrough, ...chunks: (string | Buffer)[]): Promise<void> {
  for (const chunk of chunks) source.write(chunk);
  // Waits a turn of the event loop, so that the collector has received the chunks before the test
  // reads.
  await new Promise(setImmediate);
}

test("readers follow the output without losing or halving a character", async (t) => {
  const { source, output } = collect(t, 6);
  // The a takes one byte, the ä two and the € three. Five bytes have arrived, but the € is
  // incomplete, so the text ends at offset 3 and the reader gets the whole character next time.
  await print(source, "aä", Buffer.from("€").subarray(0, 2));
  const first = output.readFrom(0);
  assert.deepEqual(first, { text: "aä", nextOffset: 3, lossy: false });
  await print(source, Buffer.from("€").subarray(2), "b");
  assert.deepEqual(output.readFrom(first.nextOffset), { text: "€b", nextOffset: 7, lossy: false });
  // The first byte kept belongs to the ä, whose other half is gone.
  await print(source, "c");
  assert.deepEqual(output.readFrom(0), { text: "€bc", nextOffset: 8, lossy: true });
  await print(source, "x".repeat(100), "0123456789");
  // 8 + 100 + 10 = 118 bytes have been written, and the last six of them are kept.
  assert.deepEqual(output.readFrom(8), { text: "456789", nextOffset: 118, lossy: true });
});

test("output that outgrows the memory is whole in its file, or in none", async (t) => {
  const { source, output } = collect(t, 4, 12);
  await print(source, "abcd");
  assert.equal(output.readFrom(0).spillPath, undefined);
  // Twelve bytes are exactly what the file may hold, so it is still complete.
  await print(source, "efgh", "ijkl");
  const { spillPath = "" } = output.readFrom(0);
  assert.equal(readFileSync(spillPath, "utf8"), "abcdefghijkl");
  // The thirteenth byte doesn't fit. The file is removed, since a part of the output could be
  // mistaken for all of it, and only the last four bytes remain.
  await print(source, "m");
  assert.deepEqual(output.readFrom(0), { text: "jklm", nextOffset: 13, lossy: true });
  assert.ok(!existsSync(spillPath));
});

test("a file that can't be written costs the file, not the output", async (t) => {
  // A path below /dev/null can't be created, because /dev/null is no directory. Both chunks exceed
  // the memory, yet the failure is reported once.
  const { source, output, failures } = collect(t, 2, 100, "/dev/null/spills");
  await print(source, "abc", "def");
  assert.deepEqual(output.readFrom(4), { text: "ef", nextOffset: 6, lossy: false });
  assert.deepEqual(failures, [["stdout", "ENOTDIR"]]);
});
