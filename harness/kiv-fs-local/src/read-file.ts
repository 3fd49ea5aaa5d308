/*
 * Reads a target as whole text, as streamed text, as bytes up to a limit or as a window of bytes.
 * The exported functions start with statRegularFile, which refuses an aborted signal, a missing
 * path and whatever isn't a regular file, before any content is read. The streamed, limited and
 * window reads then draw on chunksOf, which opens the file and closes it when its consumer stops;
 * readWholeText leaves that to readFile. Errors of the system pass through fsErrorFromErrno with
 * the display path.
 */
import { constants } from "node:fs";
import { readFile } from "node:fs/promises";
import { type FsByteRange, FsError, type FsTarget } from "@quorvane-ai/kiv-fs";
import { openRealPath } from "@quorvane-ai/kiv-util-fs";
import { assertNotAborted, fsErrorFromErrno, notRegularFile } from "./failures.ts";
import { type FileProbe, probe } from "./file-probe.ts";
import { BINARY_SAMPLE_BYTES, binaryFile, StrictDecoder } from "./text-content.ts";

/** Non-blocking: a FIFO may have taken the file's place, and some files of the kernel block like one. */
export const READ_FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** Large enough that the event loop's overhead per read doesn't count. */
const CHUNK_BYTES = 512 * 1024;

export async function readWholeText(target: FsTarget, signal?: AbortSignal): Promise<string> {
  await statRegularFile(target, signal);
  const bytes = await orFsError(target, () => readFile(target.targetKey, { signal, flag: READ_FLAGS }));
  // An abort that comes too late for readFile to reject still ends the read here.
  assertNotAborted("read", signal);
  if (bytes.subarray(0, BINARY_SAMPLE_BYTES).includes(0)) throw binaryFile("read", target.displayPath);
  return new StrictDecoder("read", target.displayPath).end(bytes);
}

export async function* streamWholeText(target: FsTarget, signal?: AbortSignal): AsyncGenerator<string, void> {
  await statRegularFile(target, signal);
  const decoder = new StrictDecoder("read", target.displayPath);
  // Counts down over the chunks, so that the same first 8192 bytes are looked at however the file
  // is cut: after a chunk of 5000, 3192 are left, and at 0 the subarray is empty.
  let sampleLeft = BINARY_SAMPLE_BYTES;
  for await (const chunk of chunksOf(target, {}, signal)) {
    if (chunk.subarray(0, sampleLeft).includes(0)) throw binaryFile("read", target.displayPath);
    sampleLeft = Math.max(0, sampleLeft - chunk.length);
    yield decoder.push(chunk);
  }
  // A file that breaks off inside a character is refused only here, after its earlier text has
  // been yielded.
  yield decoder.end();
}

export async function readWholeBytes(
  target: FsTarget,
  signal: AbortSignal | undefined,
  maxBytes: number,
): Promise<Buffer> {
  const tooLarge = (found: string): FsError =>
    new FsError(`cannot read "${target.displayPath}": ${found} exceeds the ${maxBytes}-byte limit`, "FS_TOO_LARGE");
  const { size } = await statRegularFile(target, signal);
  // Refuses by the reported size before anything is read; the count below covers files that hold
  // more than they report.
  if (size > maxBytes) throw tooLarge(`${size} bytes`);
  const chunks: Buffer[] = [];
  let count = 0;
  // One byte more than allowed shows that the file has grown since.
  for await (const chunk of chunksOf(target, { end: maxBytes }, signal)) {
    count += chunk.length;
    if (count > maxBytes) throw tooLarge("content");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks, count);
}

export async function readByteWindow(
  target: FsTarget,
  { offset, length }: FsByteRange,
  signal?: AbortSignal,
): Promise<Buffer> {
  await statRegularFile(target, signal);
  // Returns before the file is opened, and before the offset is checked.
  if (length === 0) return Buffer.alloc(0);
  // The end is inclusive: offset 2 and length 3 give bytes 2 through 4. A window past the end of
  // the file comes out shorter or empty.
  return Buffer.concat(await Array.fromAsync(chunksOf(target, { start: offset, end: offset + length - 1 }, signal)));
}

async function statRegularFile(target: FsTarget, signal: AbortSignal | undefined): Promise<FileProbe> {
  assertNotAborted("read", signal);
  const found = await orFsError(target, () => probe(target.targetKey));
  if (!found) throw new FsError(`cannot read "${target.displayPath}": not found`, "FS_NOT_FOUND");
  if (found.type !== "file") throw notRegularFile("read", target.displayPath);
  return found;
}

/** The bytes from `start` through `end`, both counted from 0. */
async function* chunksOf(
  target: FsTarget,
  { start = 0, end = Infinity }: { readonly start?: number; readonly end?: number },
  signal: AbortSignal | undefined,
): AsyncGenerator<Buffer, void> {
  try {
    // Node takes position -1 as "go on from the current position", so a negative start would read
    // the wrong bytes without an error.
    if (start < 0) throw new RangeError(`a read can't start at byte ${start}`);
    // No stream: one that refuses its range would keep the file open.
    await using file = await openRealPath(target.targetKey);
    for (let position = start; position <= end;) {
      // A new buffer for each chunk, since consumers keep the earlier ones. Its memory isn't
      // cleared, which is why only the first `bytesRead` bytes are yielded.
      const room = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, end + 1 - position));
      const { bytesRead } = await file.read(room, { position });
      assertNotAborted("read", signal);
      if (bytesRead === 0) return;
      position += bytesRead;
      yield room.subarray(0, bytesRead);
    }
    // Catches an abort that came while the consumer held the last chunk of the range.
    assertNotAborted("read", signal);
  } catch (error) {
    throw fsErrorFromErrno("read", target.displayPath, error);
  }
}

async function orFsError<T>(target: FsTarget, read: () => Promise<T>): Promise<T> {
  try {
    return await read();
  } catch (error) {
    throw fsErrorFromErrno("read", target.displayPath, error);
  }
}
