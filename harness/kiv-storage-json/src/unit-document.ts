/*
 * Turns a unit into one JSON text and back. Reading checks the text step by step against the
 * descriptor and returns a misfit as a phrase instead of throwing, so the caller decides: the
 * single file raises an error from it, while the per-record layout carries on as if there were no
 * such file.
 */
import type { UnitDescriptor } from "@quorvane-ai/kiv-storage";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { emptyState, isReadable, type UnitState } from "./unit-state.ts";

/** A whole unit as one JSON text. */
export function serialize({ name, version }: UnitDescriptor, { global, tables }: UnitState): string {
  const records = Array.from(tables, ([table, entries]) => [table, Object.fromEntries(entries)]);
  return `${JSON.stringify({ unit: { name, version }, global, tables: Object.fromEntries(records) }, undefined, 2)}\n`;
}

/** The unit that a text holds, or why it can't be the descriptor's. */
export function parseUnit(text: string, descriptor: UnitDescriptor): UnitState | { readonly problem: string } {
  let document: unknown;
  try {
    document = JSON.parse(text);
  } catch {
    return { problem: "isn't JSON" };
  }
  if (!isPlainRecord(document) || !isPlainRecord(document.unit)) return { problem: "holds no unit" };
  const { unit, global = null, tables } = document;
  if (unit.name !== descriptor.name) return { problem: `holds the unit ${JSON.stringify(unit.name)}` };
  if (!isReadable(unit.version, descriptor)) {
    return { problem: `has version ${JSON.stringify(unit.version)}, which this harness can't read` };
  }
  if (!isPlainRecord(tables)) return { problem: "has no tables" };
  // The descriptor's tables lead, not the text's, so a table that only the text has is left out of
  // the state.
  const state = emptyState(descriptor);
  state.global = global as JsonValue;
  for (const [table, records] of state.tables) {
    // A table missing from the text counts as empty. The own-property check keeps a table named
    // "constructor" from finding what the object inherits.
    const stored = Object.hasOwn(tables, table) ? tables[table] : {};
    if (!isPlainRecord(stored)) return { problem: `has no records in the table "${table}"` };
    for (const [key, record] of Object.entries(stored)) records.set(key, record as JsonValue);
  }
  return state;
}
