/*
 * Compares recording a stream through a writer with pushing each chunk and its time onto an array.
 * Both sides go through the same 200 chunks a thousand times, with a new writer or array for each
 * answer.
 */
import { type StreamChunk, StreamWriter, type TimedChunk } from "@quorvane-ai/kiv-llm";
import type { Measure } from "../measure.ts";

const ANSWERS = 1000;
/**
 * A fixed start makes the times the same in each run: chunk 0 gets this value, chunk 199 gets 199
 * more.
 */
const startTime = 1_700_000_000_000;

/** An answer of 200 words as it streams. */
const answer = Array.from({ length: 200 }, (_, place): StreamChunk => ({
  type: "text-delta",
  index: 0,
  text: ` word${place}`,
}));

export const measures: Measure[] = [
  {
    name: "writing a stream down, against pushing time and chunk",
    limit: 2,
    prepare: () => ({
      floor: () => times(ANSWERS, pushAll),
      work: () => times(ANSWERS, writeAll),
    }),
  },
];

function pushAll(): unknown {
  const pushed: TimedChunk[] = [];
  for (const [place, chunk] of answer.entries()) pushed.push({ time: startTime + place, chunk });
  return pushed;
}

function writeAll(): unknown {
  const writer = new StreamWriter();
  for (const [place, chunk] of answer.entries()) writer.push(startTime + place, chunk);
  return writer.records;
}

function times(count: number, run: () => unknown): unknown[] {
  // Collects what each run returns, so the recorded answers are really handed out and not dropped
  // unused.
  return Array.from({ length: count }, run);
}
