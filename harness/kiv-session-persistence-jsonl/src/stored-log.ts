import {
  type SessionEvent,
  SessionFormatUnsupportedError,
  type SessionHeader,
  type SessionId,
  SessionLogOffset,
  SessionPersistenceCorruptionError,
  validateStoredEvents,
} from "@quorvane-ai/kiv-session";
import type { StoredEvent } from "@quorvane-ai/kiv-session-format";
import { sessionFormatCatalog } from "@quorvane-ai/kiv-session-format-catalog";
import type { Compression } from "./generation-name.ts";
import { parseHeaderRecord } from "./header-line.ts";
import { headerlessLog, locationOf } from "./log-errors.ts";
import { linesOfLog } from "./log-text.ts";

/** A log as it was found in its file. */
export interface StoredLog {
  readonly header: SessionHeader;
  readonly inheritedEventCount: SessionLogOffset;
  readonly events: readonly SessionEvent[];
  readonly state: StoredLogState;
}

/** What this store says of the events that it hands out. */
export interface StoredLogState {
  /** The length of the sound part of the file. */
  readonly soundBytes: number;
  /** What a write that never ended has left behind it. Nobody was told that it was stored. */
  readonly tornBytes: number;
}

/** Reads the whole file of a session. It is taken as it is: a torn end is left out, any other damage fails. */
export function decodeLog(bytes: Buffer, id: SessionId, path: string, compression: Compression): StoredLog {
  try {
    const { end, lines } = linesOfLog(bytes, compression);
    const [first, rows] = headAndRest(lines);
    if (first === undefined) throw headerlessLog(path);
    const { value } = parseHeaderRecord(first, path);
    const restore = sessionFormatCatalog.createRestore(value, { recovery: "strict", validation: "transformed" });
    for (const row of rows) restore.decodeRow(JSON.parse(row));
    const { header, inheritedEventCount, events } = restore.finish();
    return {
      header,
      inheritedEventCount: SessionLogOffset(inheritedEventCount),
      events: acceptedEvents(header, events, path),
      state: { soundBytes: end, tornBytes: bytes.length - end },
    };
  } catch (cause) {
    if (cause instanceof SessionFormatUnsupportedError || cause instanceof SessionPersistenceCorruptionError)
      throw cause;
    const fault = `stored log is corrupt: ${String(cause)}`;
    throw new SessionPersistenceCorruptionError(`session "${id}": ${fault} (raw log: ${path})`, { cause });
  }
}

function acceptedEvents(header: SessionHeader, events: StoredEvent[], path: string): readonly SessionEvent[] {
  try {
    return validateStoredEvents(header, events, locationOf(path));
  } catch (error) {
    // Only this store knows which file that is.
    if (Error.isError(error)) error.message += ` (raw log: ${path})`;
    throw error;
  }
}

function headAndRest(lines: Iterable<string>): [first: string | undefined, rest: Iterable<string>] {
  const iterator = Iterator.from(lines);
  const { done, value } = iterator.next();
  return [done ? undefined : value, iterator];
}
