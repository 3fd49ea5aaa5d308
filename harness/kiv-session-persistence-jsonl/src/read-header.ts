import { type BigIntStats, closeSync, fstatSync, openSync, readSync } from "node:fs";
import { SessionPersistenceCorruptionError } from "@quorvane-ai/kiv-session";
import type { Compression } from "./generation-name.ts";
import { headerLineIn } from "./log-text.ts";
import { decompressFrame, zstdFrameEnd } from "./zstd-frames.ts";

const LINE_FEED = 10;
/** Holds nearly every header. One for all: nothing else runs while a line is being read. */
const chunk = Buffer.alloc(1024);

export interface FirstLine {
  /** Without its end. Absent when the file ends before the line does. */
  readonly line: string | undefined;
  readonly revision: string;
}

/**
 * Reads no more of a log than it takes to have its first line. A list does this for thousands of logs, and each of these
 * calls takes several times as long when it is handed to another thread: that is why they are made here.
 */
export function readFirstLine(path: string, compression: Compression): FirstLine {
  const find = compression === "none" ? firstPlainLine : (bytes: Buffer) => firstCompressedLine(bytes, path);
  const file = openSync(path, "r");
  try {
    const revision = fileRevision(fstatSync(file, { bigint: true }));
    for (let buffer = chunk; ; buffer = Buffer.alloc(2 * buffer.length)) {
      const length = readSync(file, buffer, 0, buffer.length, 0);
      const line = find(buffer.subarray(0, length));
      if (line !== undefined || length < buffer.length) return { line, revision };
    }
  } finally {
    closeSync(file);
  }
}

/** A text that changes with the file: with what it holds, and with which file it is. */
export function fileRevision({ ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return `${ino}-${size}-${mtimeNs}-${ctimeNs}`;
}

function firstPlainLine(bytes: Buffer): string | undefined {
  const end = bytes.indexOf(LINE_FEED);
  return end === -1 ? undefined : bytes.toString("utf8", 0, end);
}

function firstCompressedLine(bytes: Buffer, path: string): string | undefined {
  try {
    const end = zstdFrameEnd(bytes, 0);
    return end === undefined ? undefined : headerLineIn(decompressFrame(bytes, 0, end));
  } catch (cause) {
    const fault = `header frame failed validation: ${String(cause)}`;
    throw new SessionPersistenceCorruptionError(`corrupt Zstandard session log: ${fault} (raw log: ${path})`, {
      cause,
    });
  }
}
