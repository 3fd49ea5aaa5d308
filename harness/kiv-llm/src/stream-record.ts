import type { ToolCallId } from "@quorvane-ai/kiv-brand";
import { assertNever, isCount } from "@quorvane-ai/kiv-util-values";
import { BlockAssembler } from "./block-assembler.ts";
import { isString } from "./message-form.ts";
import type { StreamChunk } from "./stream-chunk.ts";
import { isStreamChunk } from "./stream-chunk-form.ts";

export interface TimedChunk {
  /** Milliseconds since the epoch. */
  readonly time: number;
  readonly chunk: StreamChunk;
}

export interface ChunkRecord extends TimedChunk {
  readonly type: "chunk";
}

/** Consecutive deltas of one block. */
interface RunMembers {
  readonly index: number;
  /** The time of the first delta. */
  readonly time0: number;
  /** The gap before each further delta: one entry fewer than there are deltas. */
  readonly dt: readonly number[];
}

export interface TextRun extends RunMembers {
  readonly type: "text-chunks" | "reasoning-chunks";
  readonly texts: readonly string[];
}

export interface ToolCallRun extends RunMembers {
  readonly type: "tool-call-chunks";
  readonly id: ToolCallId;
  readonly name?: string;
  readonly args: readonly string[];
}

export type StreamRun = TextRun | ToolCallRun;

/** One entry of an answer's stored stream. */
export type StreamRecord = ChunkRecord | StreamRun;

/** The chunks of a stored stream with their times. Throws a type error at the first record that isn't well-formed. */
export function expandAssistantStream(stream: readonly StreamRecord[]): TimedChunk[] {
  return stream.flatMap((record, position) => {
    const label = `assistant stream record ${position}`;
    if (record.type === "chunk") return [checkedChunk(record, label)];
    const pieces = checkedPieces(record, label);
    let time = record.time0;
    return pieces.map((piece, member) => {
      if (member > 0) time += record.dt[member - 1] ?? 0;
      return { time, chunk: deltaOf(record, piece) };
    });
  });
}

/** Rebuilds an answer from its stored stream, which must be well-formed. */
export function assembleAssistantStream(
  stream: readonly StreamRecord[],
  assembler: BlockAssembler = new BlockAssembler(),
): BlockAssembler {
  for (const record of stream) {
    assembler.push(record.type === "chunk" ? record.chunk : deltaOf(record, piecesOf(record).join("")));
  }
  return assembler;
}

/** Checks what all runs have in common. `members` is the number of its deltas; `label` starts the messages. */
export function validateRun(run: StreamRun, members: number, label: string): void {
  if (!Number.isSafeInteger(run.time0)) throw new TypeError(`${label} time0 must be a safe integer`);
  if (!isCount(run.index)) throw new TypeError(`${label} index must be a non-negative safe integer`);
  if (!Array.isArray(run.dt) || !run.dt.every(Number.isSafeInteger)) {
    throw new TypeError(`${label} dt must contain safe integers`);
  }
  if (run.dt.length !== members - 1) throw new TypeError(`${label} dt length must be one less than its members`);
  let time = run.time0;
  for (const gap of run.dt) {
    time += gap;
    if (!Number.isSafeInteger(time)) throw new TypeError(`${label} member times must stay safe integers`);
  }
}

/** The time of the first delta whose text the test accepts. */
export function firstRunMemberTime(run: StreamRun, accepts: (piece: string) => boolean): number | undefined {
  let time = run.time0;
  for (const [member, piece] of piecesOf(run).entries()) {
    if (member > 0) time += run.dt[member - 1] ?? 0;
    if (accepts(piece)) return time;
  }
  return undefined;
}

function checkedChunk({ time, chunk }: ChunkRecord, label: string): TimedChunk {
  if (!Number.isSafeInteger(time)) throw new TypeError(`${label} time must be a safe integer`);
  if (!isStreamChunk(chunk)) throw new TypeError(`${label} holds no valid chunk`);
  return { time, chunk };
}

function checkedPieces(run: StreamRun, label: string): readonly string[] {
  const pieces = piecesOf(run);
  if (!Array.isArray(pieces) || pieces.length === 0 || !pieces.every(isString)) {
    throw new TypeError(`${label} must have texts`);
  }
  if (run.type === "tool-call-chunks" && (!isString(run.id) || !(run.name === undefined || isString(run.name)))) {
    throw new TypeError(`${label} must name its tool call`);
  }
  validateRun(run, pieces.length, label);
  return pieces;
}

function piecesOf(run: StreamRun): readonly string[] {
  switch (run.type) {
    case "text-chunks":
    case "reasoning-chunks":
      return run.texts;
    case "tool-call-chunks":
      return run.args;
    default:
      return assertNever(run, "StreamRecord");
  }
}

function deltaOf(run: StreamRun, piece: string): StreamChunk {
  const { index } = run;
  if (run.type === "tool-call-chunks") {
    const name = run.name === undefined ? {} : { name: run.name };
    return { type: "tool-call-delta", index, id: run.id, ...name, argumentsDelta: piece };
  }
  return { type: run.type === "text-chunks" ? "text-delta" : "reasoning-delta", index, text: piece };
}
