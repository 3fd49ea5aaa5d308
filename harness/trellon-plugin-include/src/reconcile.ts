import { isDeepStrictEqual } from "node:util";
import type { EntryRow } from "@quorvane-ai/trellon-plugin-loader";
import { flatten, type Journal, type JournalRecord, type Place, type Upsert } from "./journal.ts";

export interface Conflict {
  id: string;
  reason: string;
}

/**
 * Takes out of the journal what the journal's base, which changed from `before` to `after`, has since decided otherwise,
 * and reports it. Where both did the same, the record is dropped silently.
 *
 * @param owns Whether the base decides about a field of an entry; of other fields the journal keeps its own.
 */
export function reconcile(
  journal: Journal,
  before: EntryRow[],
  after: EntryRow[],
  owns: (id: string, field: string) => boolean,
): Conflict[] {
  const conflicts: Conflict[] = [];
  const oldPlaces = flatten(before);
  const newPlaces = flatten(after);
  for (const [id, change] of journal) {
    const { rest, reasons } = settle(change, oldPlaces.get(id), newPlaces.get(id), (field) => owns(id, field));
    if (rest) journal.set(id, rest);
    else journal.delete(id);
    conflicts.push(...reasons.map((reason) => ({ id, reason })));
  }
  return conflicts;
}

interface Settled {
  rest?: JournalRecord;
  reasons: string[];
}

function settle(
  change: JournalRecord,
  before: Place | undefined,
  after: Place | undefined,
  owns: (field: string) => boolean,
): Settled {
  if (change.kind === "remove") {
    if (!after) return { reasons: [] };
    if (before && isDeepStrictEqual(before.row, after.row)) return { rest: change, reasons: [] };
    return { reasons: ["was removed by the program but changed there"] };
  }
  if (!after) {
    // The program created it, or it comes from elsewhere.
    if (change.created || !before) return { rest: change, reasons: [] };
    return { reasons: ["was changed by the program but removed there"] };
  }
  return settleUpsert(change, before, after, owns);
}

function settleUpsert(
  change: Upsert,
  before: Place | undefined,
  after: Place,
  owns: (field: string) => boolean,
): Settled {
  const reasons: string[] = [];
  const changes: Record<string, unknown> = {};
  for (const [field, value] of Object.entries(change.changes)) {
    const written = fieldOf(after, field);
    if (!owns(field) || isDeepStrictEqual(written, fieldOf(before, field))) changes[field] = value;
    else if (!isDeepStrictEqual(written, value)) reasons.push(`has another "${field}" there`);
  }
  const { parent, ...staying } = change;
  const isMove = parent !== undefined && parent !== after.parent;
  const movedInFile = before !== undefined && before.parent !== after.parent;
  if (isMove && movedInFile) reasons.push("was moved there");
  const rest: Upsert = { ...(isMove && !movedInFile ? change : staying), created: false, changes };
  const isEmpty = Object.keys(changes).length === 0 && rest.parent === undefined;
  return isEmpty ? { reasons } : { rest, reasons };
}

function fieldOf(place: Place | undefined, field: string): unknown {
  return place && Reflect.get(place.row, field);
}
