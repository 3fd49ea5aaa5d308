import { type FileHandle, open } from "node:fs/promises";
import { withLfEndings } from "@quorvane-ai/kiv-fs";
import { assertNotAborted, isOsError } from "./failures.ts";
import { READ_FLAGS } from "./read-file.ts";

export const DEFAULT_DIFF_BASIS_BYTES = 1024 * 1024;
export const MAX_DIFF_BASIS_BYTES = 256 * 1024 * 1024;

const CHUNK_BYTES = 64 * 1024;

export interface DiffBasisOptions {
  readonly verb: string;
  /** From this size on, a file isn't worth comparing. */
  readonly maxBytes: number;
  readonly signal?: AbortSignal | undefined;
}

/** The text that a change is compared with, with LF endings. Null when there is none to be had: that stops no change. */
export async function readTextForDiff(path: string, options: DiffBasisOptions): Promise<string | null> {
  const { verb, signal } = options;
  assertNotAborted(verb, signal);
  try {
    const file = await open(path, READ_FLAGS);
    const bytes = await readUnchanged(file, options).finally(() => file.close());
    assertNotAborted(verb, signal);
    return bytes === null || bytes.includes(0) ? null : textOf(bytes);
  } catch (error) {
    if (isOsError(error)) return null;
    throw error;
  }
}

/** The whole content, unless it is too much or changes its size meanwhile. */
async function readUnchanged(file: FileHandle, { verb, maxBytes, signal }: DiffBasisOptions): Promise<Buffer | null> {
  assertNotAborted(verb, signal);
  const stats = await file.stat();
  if (!stats.isFile() || stats.size >= maxBytes) return null;
  // The byte too much shows that the file grows.
  const buffer = Buffer.allocUnsafe(stats.size + 1);
  let count = 0;
  while (count < buffer.length) {
    assertNotAborted(verb, signal);
    const wanted = Math.min(CHUNK_BYTES, buffer.length - count);
    const { bytesRead } = await file.read(buffer, count, wanted);
    count += bytesRead;
    if (bytesRead === 0 || (bytesRead < wanted && count === stats.size)) break;
  }
  return count === stats.size ? buffer.subarray(0, count) : null;
}

function textOf(bytes: Buffer): string | null {
  try {
    return withLfEndings(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
  } catch {
    // No UTF-8.
    return null;
  }
}
