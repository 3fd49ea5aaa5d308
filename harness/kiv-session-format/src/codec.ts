import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import type { SessionFormatHeader } from "./format-header.ts";

/** An event as some version of the format knows it. Only its envelope has been looked at. */
export interface StoredEvent {
  readonly type: string;
  readonly seq: number;
  readonly time: number;
  readonly data: JsonValue;
  readonly surfaceOp?: JsonValue;
  readonly sourceEventSeqs?: readonly number[];
  readonly ignorable?: true;
}

/** A group of events that a format stores as one row. A stage that needn't look inside passes it on whole. */
export interface CompactRun {
  expand(): Iterable<StoredEvent>;
}

/** Where decoders and migration stages put what they have. */
export interface SessionFormatOutput {
  emitEvent(event: StoredEvent): void;
  emitRun(run: CompactRun): void;
}

/** Reads the rows of one log, in stored order, and is finished once. */
export interface SessionFormatDecoder {
  readonly header: SessionFormatHeader;
  /** The length of the inherited prefix, if the header line tells it. */
  readonly headerInheritedEventCount?: number;
  decodeRow(row: unknown, output: SessionFormatOutput): void;
  /** Emits what is still held back. Returns the length of the inherited prefix of what was emitted. */
  finish(output: SessionFormatOutput): number;
}

/** How much damage a decoder puts up with. What "recoverable" forgives is each version's own matter. */
export type SessionFormatRecovery = "strict" | "recoverable";

export interface SessionFormatCodec<Header extends SessionFormatHeader = SessionFormatHeader> {
  readonly version: number;
  decodeHeader(value: unknown): Header;
  createDecoder(header: unknown, recovery: SessionFormatRecovery): SessionFormatDecoder;
}
