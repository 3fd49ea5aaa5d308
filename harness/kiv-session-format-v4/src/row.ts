import {
  type CompactSeqs,
  decodeSeqRanges,
  encodeSeqRanges,
  isOpaqueEvent,
  type SessionEvent,
} from "@quorvane-ai/kiv-session";
import { jsonObject, safeInteger, SessionFormatError, type StoredEvent } from "@quorvane-ai/kiv-session-format";

const MEMBERS = new Set(["type", "seq", "time", "data", "surfaceOp", "sourceEventSeqs", "ignorable"]);

/** An event as its row holds it: the same, but for its sources, which stand in ranges. */
export type SessionEventRow = Omit<SessionEvent, "sourceEventSeqs"> & { readonly sourceEventSeqs?: CompactSeqs };

export function encodeCurrentEvent(event: SessionEvent): SessionEventRow {
  const { sourceEventSeqs } = event;
  return sourceEventSeqs === undefined || isOpaqueEvent(event)
    ? (event as SessionEventRow)
    : { ...event, sourceEventSeqs: encodeSeqRanges(sourceEventSeqs) };
}

/** Reads the row at `index` of a log. */
export function decodeRow(value: unknown, index: number): StoredEvent {
  const label = `format v4 row ${index}`;
  const row = jsonObject(value, label);
  for (const name in row) {
    if (!MEMBERS.has(name)) throw new SessionFormatError(`${label} has unexpected member "${name}"`);
  }
  // First of all: a damaged seq would also let a damaged range of sources grow without bounds.
  if (row.seq !== index) throw new SessionFormatError(`${label} carries seq ${JSON.stringify(row.seq)}`);
  if (typeof row.type !== "string") throw new SessionFormatError(`${label} type must be a string`);
  safeInteger(row.time, `${label} time`);
  if (row.data === undefined) throw new SessionFormatError(`${label} has no data`);
  if (row.ignorable !== undefined && row.ignorable !== true) {
    throw new SessionFormatError(`${label} ignorable must be true when present`);
  }
  const event = row as unknown as StoredEvent;
  if (row.sourceEventSeqs === undefined || isOpaqueEvent(event)) return event;
  return { ...event, sourceEventSeqs: sourcesOf(row.sourceEventSeqs, index, label) };
}

/** An event can't have more sources than there are events before it. */
function sourcesOf(compact: unknown, index: number, label: string): readonly number[] {
  try {
    return decodeSeqRanges(compact, index);
  } catch (error) {
    throw new SessionFormatError(`${label}: ${(error as Error).message}`, { cause: error });
  }
}
