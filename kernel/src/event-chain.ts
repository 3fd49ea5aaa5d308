import { eventHash, type EventRow } from "./event-row.ts";

export type ChainVerdict = { ok: true } | { ok: false; broken_at: string; reason: string };

/** Follows the events of one workspace, in the order of their ids, up to the first that doesn't fit. */
export function verifyRows(rows: Iterable<EventRow>): ChainVerdict {
  let previous: string | null = null;
  for (const row of rows) {
    if (row.prev_hash !== previous) return brokenAt(row, "prev_hash does not match the previous event");
    if (row.hash !== eventHash(row)) return brokenAt(row, "stored hash does not match the payload");
    previous = row.hash;
  }
  return { ok: true };
}

function brokenAt({ id }: EventRow, reason: string): ChainVerdict {
  return { ok: false, broken_at: id, reason };
}
