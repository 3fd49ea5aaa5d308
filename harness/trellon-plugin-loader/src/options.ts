import type { JsExpr } from "./expression.ts";

/** One row of an entry list, as config files, patches and compositions write it. */
export interface EntryRow {
  id?: string;
  /** A package name, a path or file URL, or a builtin name such as "trellon:group". */
  name: string;
  config?: unknown;
  /** Marks `config` as a list of further rows. It doesn't choose the plugin. */
  group?: boolean | null;
  disabled?: boolean | JsExpr | null;
  inject?: string[] | Record<string, unknown> | null;
  /** Options that services read off the entry of the plugin that calls them. */
  intercept?: Record<string, unknown> | null;
  /** By service name: `true` for a realm of the entry's own, or the label of a realm that entries share. */
  isolate?: Record<string, true | string> | null;
}

/** A row that has its id. */
export interface EntryOptions extends EntryRow {
  id: string;
}

export interface GroupRow extends EntryRow {
  config: EntryRow[];
}

export function isGroupRow(row: EntryRow): row is GroupRow {
  return (row.group ?? row.name === "trellon:group") && Array.isArray(row.config);
}

/** Puts a row's keys in the order in which files show them, in place. */
export function sortKeys<Row extends object>(row: Row): Row {
  const members = Object.entries(row).toSorted(([a], [b]) => rank(a) - rank(b) || (a < b ? -1 : 1));
  for (const [key] of members) Reflect.deleteProperty(row, key);
  return Object.assign(row, Object.fromEntries(members));
}

function rank(key: string): number {
  return key === "id" ? 0 : key === "name" ? 1 : key === "config" ? 3 : 2;
}
