/*
 * Reads byte ranges of an open file, either whole into a new buffer or in pieces into a sink. Both
 * ways go through `fill`, which repeats the read until the buffer is full, because one read may
 * give fewer bytes than asked for.
 */
import type { FileHandle } from "node:fs/promises";
import { BrandMigrationError } from "../migration-error.ts";
import { CHUNK, type Sink } from "./format.ts";

export async function readExact(handle: FileHandle, position: number, length: number): Promise<Buffer> {
  return fill(handle, position, Buffer.alloc(length));
}

/** All through one buffer, so that the memory it takes doesn't depend on the length or on the garbage collector. */
export async function pipeRange(
  handle: FileHandle,
  { start, bytes }: { start: number; bytes: number },
  sink: Sink,
  signal?: AbortSignal,
): Promise<void> {
  const buffer = Buffer.alloc(Math.min(CHUNK, bytes));
  for (let done = 0; done < bytes; done += CHUNK) {
    // With a CHUNK of 256 KiB, a range of 600 KiB goes out as 256, 256 and 88. Each piece
    // overwrites the one before, which is why the sink is awaited.
    const chunk = await fill(handle, start + done, buffer.subarray(0, Math.min(CHUNK, bytes - done)));
    signal?.throwIfAborted();
    await sink(chunk);
  }
}

async function fill(handle: FileHandle, position: number, buffer: Buffer): Promise<Buffer> {
  for (let filled = 0; filled < buffer.length;) {
    const { bytesRead } = await handle.read(buffer, filled, buffer.length - filled, position + filled);
    // The file ends inside the range. Without this the loop would never finish.
    if (bytesRead === 0) throw new BrandMigrationError("corrupt", "包不完整（文件被截断）");
    filled += bytesRead;
  }
  return buffer;
}
