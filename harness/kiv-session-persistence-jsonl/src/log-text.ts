import { isUtf8 } from "node:buffer";
import type { SessionEvent, SessionHeader } from "@quorvane-ai/kiv-session";
import { sessionFormatCatalog } from "@quorvane-ai/kiv-session-format-catalog";
import type { Compression } from "./generation-name.ts";
import { compressFrame, decompressFrame, zstdFrameEnds } from "./zstd-frames.ts";

const LINE_FEED = 10;

/**
 * The content of a new log: the header line, then a line for each event. Compressed, the header is a frame of its own, so
 * that it can be read without the events.
 */
export function encodeMaterialization(
  header: SessionHeader,
  inheritedEventCount: number,
  events: readonly SessionEvent[],
  compression: Compression,
): Buffer {
  const line = sessionFormatCatalog.encodeCurrentHeader(header, inheritedEventCount);
  return Buffer.concat([encodeText(`${JSON.stringify(line)}\n`, compression), encodeEvents(events, compression)]);
}

/** What a log grows by. */
export function encodeEvents(events: readonly SessionEvent[], compression: Compression): Buffer {
  if (events.length === 0) return Buffer.alloc(0);
  const lines = events.map((event) => `${JSON.stringify(sessionFormatCatalog.encodeCurrentEvent(event))}\n`);
  return encodeText(lines.join(""), compression);
}

function encodeText(text: string, compression: Compression): Buffer {
  const bytes = Buffer.from(text);
  return compression === "none" ? bytes : compressFrame(bytes);
}

/** The whole lines at the start of a log. What follows them was left by a write that never ended. */
export interface LogLines {
  /** Where the last of them ends, in bytes of the file. */
  readonly end: number;
  /** Fails at the first that is damaged. */
  readonly lines: Iterable<string>;
}

export function linesOfLog(bytes: Buffer, compression: Compression): LogLines {
  if (compression === "none") {
    const end = bytes.lastIndexOf(LINE_FEED) + 1;
    return { end, lines: linesIn(bytes.subarray(0, end)) };
  }
  const ends = zstdFrameEnds(bytes);
  return { end: ends.at(-1) ?? 0, lines: linesInFrames(bytes, ends) };
}

function* linesInFrames(bytes: Buffer, ends: readonly number[]): Generator<string> {
  for (const [index, end] of ends.entries()) {
    const text = decompressFrame(bytes, ends[index - 1] ?? 0, end);
    if (index === 0) yield headerLineIn(text);
    else yield* linesIn(text);
  }
}

/** The line of a frame that holds nothing but the header. */
export function headerLineIn(text: Buffer): string {
  const [line, ...others] = linesIn(text);
  if (line === undefined || others.length > 0) throw new Error("the first frame must hold the header line alone");
  return line;
}

function* linesIn(text: Buffer): Generator<string> {
  if (text.length > 0 && text.at(-1) !== LINE_FEED) throw new Error("the last line has no end");
  // Decoding would put other characters in the place of damaged ones, and nobody would notice.
  if (!isUtf8(text)) throw new Error("the text is not UTF-8");
  for (let start = 0; start < text.length;) {
    const end = text.indexOf(LINE_FEED, start);
    yield text.toString("utf8", start, end);
    start = end + 1;
  }
}
