/*
 * Turns a live stream of chunks into the compact records that expandAssistantStream can unfold
 * again. Each push either extends the run that is still open or adds a record. `gaps` and `pieces`
 * are the very arrays that the newest run record holds, so pushing to them grows a record already
 * in `records`.
 */
import type { ReasoningDelta, StreamChunk, TextDelta, ToolCallDelta } from "./stream-chunk.ts";
import type { StreamRecord } from "./stream-record.ts";

type Delta = TextDelta | ReasoningDelta | ToolCallDelta;

/** Writes an answer down while it streams. Consecutive deltas of one block become one record. */
export class StreamWriter {
  /** The stream so far. The last record grows as long as its block does. */
  readonly records: StreamRecord[] = [];
  private last: Delta | undefined;
  private lastTime = 0;
  private gaps: number[] = [];
  private pieces: string[] = [];

  /** `time` is in milliseconds since the epoch. */
  push(time: number, chunk: StreamChunk): void {
    if (!isDelta(chunk)) {
      // Closes the open run: a later delta of the same block starts a new record, which keeps the
      // order of the stream.
      this.last = undefined;
      this.records.push({ type: "chunk", time, chunk });
      return;
    }
    const piece = chunk.type === "tool-call-delta" ? chunk.argumentsDelta : chunk.text;
    const gap = time - this.lastTime;
    // Deltas at 1000, 1005 and 1003 give time0 1000 and dt [5, -2]: a clock that steps back
    // doesn't end the run.
    if (this.last !== undefined && isSameRun(this.last, chunk) && Number.isSafeInteger(gap)) {
      this.gaps.push(gap);
      this.pieces.push(piece);
    } else {
      // New arrays instead of emptied ones, since the previous record still holds the old ones.
      this.gaps = [];
      this.pieces = [piece];
      this.records.push(runOf(chunk, time, this.gaps, this.pieces));
    }
    this.last = chunk;
    this.lastTime = time;
  }
}

function isDelta(chunk: StreamChunk): chunk is Delta {
  return chunk.type === "text-delta" || chunk.type === "reasoning-delta" || chunk.type === "tool-call-delta";
}

function isSameRun(a: Delta, b: Delta): boolean {
  if (a.index !== b.index) return false;
  if (a.type !== "tool-call-delta" || b.type !== "tool-call-delta") return a.type === b.type;
  // A run stores one id and one name for all its deltas, so a change in either needs a new record.
  return a.id === b.id && a.name === b.name;
}

function runOf(chunk: Delta, time0: number, dt: number[], pieces: string[]): StreamRecord {
  const { index } = chunk;
  if (chunk.type === "text-delta") return { type: "text-chunks", index, time0, dt, texts: pieces };
  if (chunk.type === "reasoning-delta") return { type: "reasoning-chunks", index, time0, dt, texts: pieces };
  const { id, name } = chunk;
  const call = name === undefined ? { id } : { id, name };
  return { type: "tool-call-chunks", index, ...call, time0, dt, args: pieces };
}
