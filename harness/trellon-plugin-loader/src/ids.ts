import { isDeepStrictEqual } from "node:util";
import { type EntryOptions, type EntryRow, isGroupRow } from "./options.ts";

/**
 * The same rows, each with an id. A row without one takes over the id of the row in `previous` that it continues: one
 * with the same content, else the next of the same plugin. So editing a list by hand doesn't restart what stayed.
 *
 * @param taken Further ids that no row may get.
 */
export function assignIds(rows: EntryRow[], previous: EntryRow[] = [], taken: Iterable<string> = []): EntryOptions[] {
  return assign(rows, previous, new Set([...idsOf(rows), ...idsOf(previous), ...taken]));
}

/** Every id in a list, those inside of groups included. */
export function idsOf(rows: EntryRow[]): string[] {
  return rows.flatMap((row) => [...(row.id ? [row.id] : []), ...(isGroupRow(row) ? idsOf(row.config) : [])]);
}

function assign(rows: EntryRow[], previous: EntryRow[], taken: Set<string>): EntryOptions[] {
  const continued = continuedRows(rows, previous);
  return rows.map((row) => {
    const old = continued.get(row);
    const id = row.id || old?.id || freshId(row.name, taken);
    taken.add(id);
    if (!isGroupRow(row)) return { ...row, id };
    return { ...row, id, config: assign(row.config, old && isGroupRow(old) ? old.config : [], taken) };
  });
}

/** For each row, the previous one that it continues. */
function continuedRows(rows: EntryRow[], previous: EntryRow[]): Map<EntryRow, EntryRow> {
  const continued = new Map<EntryRow, EntryRow>();
  const free = new Set(previous);
  for (const isContinued of [hasSameId, hasSameContent, hasSamePlugin]) {
    for (const row of rows) {
      if (continued.has(row) || (row.id && isContinued !== hasSameId)) continue;
      const old = free.values().find((candidate) => isContinued(candidate, row));
      if (!old) continue;
      continued.set(row, old);
      free.delete(old);
    }
  }
  return continued;
}

function hasSameId(old: EntryRow, row: EntryRow): boolean {
  return row.id !== undefined && old.id === row.id;
}

function hasSameContent(old: EntryRow, row: EntryRow): boolean {
  return hasSamePlugin(old, row) && isDeepStrictEqual({ ...old, id: "" }, { ...row, id: "" });
}

/** An id that somebody chose isn't passed on. */
function hasSamePlugin(old: EntryRow, row: EntryRow): boolean {
  return old.name === row.name && old.id?.replace(/-\d+$/, "") === plainId(row.name);
}

/** Named after the plugin, so that diagnostics can be read and every start gives the same ids. */
function freshId(name: string, taken: Set<string>): string {
  const base = plainId(name);
  let id = base;
  for (let count = 2; taken.has(id); count += 1) id = `${base}-${count}`;
  return id;
}

function plainId(name: string): string {
  const words = name.replace(/\.\w+$/, "").match(/[\w-]+/g);
  return words?.at(-1)?.replace(/-\d+$/, "") ?? "entry";
}
