import { type EntryOptions, type EntryRow, isGroupRow } from "@quorvane-ai/trellon-plugin-loader";

/** What happened to one entry of the live tree since its file was last written. */
export type JournalRecord = Removal | Upsert;

export interface Removal {
  kind: "remove";
}

export interface Upsert {
  kind: "upsert";
  /** Whether the file has no such row yet. */
  created: boolean;
  /** The id of the group that holds the entry, `null` for the top level, absent when it wasn't moved. */
  parent?: string | null;
  position: number;
  changes: Record<string, unknown>;
}

/** One record an entry, in the order of the first change. */
export type Journal = Map<string, JournalRecord>;

export interface Place {
  /** The id of the group row that holds the row, `null` at the top. */
  parent: string | null;
  position: number;
  row: EntryRow;
  list: EntryRow[];
}

/** Which entries take part, and of those which fields. */
export type Accepts = (id: string, field?: string) => boolean;

export type WarningSink = (format: string, ...values: unknown[]) => void;

/** Where each row with an id stands. Of rows that share an id, the first counts. */
export function flatten(
  rows: EntryRow[],
  parent: string | null = null,
  places = new Map<string, Place>(),
): Map<string, Place> {
  for (const [position, row] of rows.entries()) {
    if (row.id && !places.has(row.id)) places.set(row.id, { parent, position, row, list: rows });
    if (isGroupRow(row)) flatten(row.config, row.id ?? parent, places);
  }
  return places;
}

/** One record that does what the two do one after the other; nothing when they cancel out. */
export function mergeRecords(older: JournalRecord | undefined, newer: JournalRecord): JournalRecord | undefined {
  if (!older) return newer;
  if (newer.kind === "remove") return older.kind === "upsert" && older.created ? undefined : newer;
  if (older.kind === "remove") return { ...newer, created: false };
  const place = newer.parent === undefined ? older : newer;
  return {
    kind: "upsert",
    created: older.created,
    ...(place.parent === undefined ? {} : { parent: place.parent }),
    position: place.position,
    changes: { ...older.changes, ...newer.changes },
  };
}

/** Enters a record, merged with the one that the entry already has. */
export function record(journal: Journal, id: string, change: JournalRecord): void {
  const merged = mergeRecords(journal.get(id), change);
  if (merged) journal.set(id, merged);
  else journal.delete(id);
}

/** What is left to do once everything that `accepts` takes has been applied for good. */
export function remainder(journal: Journal, accepts: Accepts): Journal {
  const rest: Journal = new Map();
  for (const [id, change] of journal) {
    if (!accepts(id)) rest.set(id, change);
    if (!accepts(id) || change.kind === "remove") continue;
    const fields = Object.entries(change.changes).filter(([field]) => !accepts(id, field));
    if (fields.length === 0) continue;
    const { position } = change;
    rest.set(id, { kind: "upsert", created: false, position, changes: Object.fromEntries(fields) });
  }
  return rest;
}

/** The list as the journal leaves it. The list given isn't touched. */
export function applyJournal(
  rows: EntryRow[],
  journal: Journal,
  accepts: Accepts = () => true,
  warn: WarningSink = () => {},
): EntryRow[] {
  const result = copyRows(rows);
  for (const [id, change] of journal) {
    if (!accepts(id)) continue;
    // Looked up afresh, since the records before may have moved things.
    const place = flatten(result).get(id);
    if (change.kind === "remove") {
      if (place) detach(place);
      continue;
    }
    // The row has gone, perhaps with its group. Fields alone make no new one.
    if (!place && !("name" in change.changes)) continue;
    const row = place?.row ?? ({ id } as EntryOptions);
    for (const [field, value] of Object.entries(change.changes)) {
      if (accepts(id, field)) setField(row, field, value);
    }
    if (place && (change.parent === undefined || change.parent === place.parent)) continue;
    if (place) detach(place);
    const target = listOf(result, change.parent ?? null);
    if (target) {
      target.splice(change.position, 0, row);
    } else if (place) {
      place.list.splice(place.position, 0, row);
      warn("cannot move entry %C: group %C not found", id, change.parent);
    } else {
      warn("cannot place entry %C: group %C not found", id, change.parent);
    }
  }
  return result;
}

/** Copies rows and the lists of groups, which the journal edits. All other configs are only ever replaced. */
function copyRows(rows: EntryRow[]): EntryRow[] {
  return rows.map((row) => (isGroupRow(row) ? { ...row, config: copyRows(row.config) } : { ...row }));
}

function setField(row: EntryRow, field: string, value: unknown): void {
  if (value === undefined) Reflect.deleteProperty(row, field);
  else Object.assign(row, { [field]: value });
  // The list belongs to the journal; later records may place rows in it.
  if (isGroupRow(row)) row.config = copyRows(row.config);
}

function detach({ list, row }: Place): void {
  list.splice(list.indexOf(row), 1);
}

function listOf(rows: EntryRow[], parent: string | null): EntryRow[] | undefined {
  if (parent === null) return rows;
  const group = flatten(rows).get(parent)?.row;
  if (group?.group) group.config ??= [];
  return group && isGroupRow(group) ? group.config : undefined;
}
