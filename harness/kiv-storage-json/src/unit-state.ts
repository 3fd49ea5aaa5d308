import type { UnitChange, UnitDescriptor } from "@quorvane-ai/kiv-storage";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";

/** What a unit holds. */
export interface UnitState {
  global: JsonValue | null;
  /** Every table of the descriptor, in its order. */
  readonly tables: ReadonlyMap<string, Map<string, JsonValue>>;
}

export function emptyState({ tables }: UnitDescriptor): UnitState {
  return { global: null, tables: new Map(tables.map((table) => [table, new Map()])) };
}

export function copyOf({ global, tables }: UnitState): UnitState {
  return { global, tables: new Map(Array.from(tables, ([name, records]) => [name, new Map(records)])) };
}

export function applyChanges(state: UnitState, changes: readonly UnitChange[]): void {
  for (const change of changes) {
    if (change.kind === "global") state.global = change.value;
    else if (change.kind === "put") state.tables.get(change.table)?.set(change.key, change.record);
    else state.tables.get(change.table)?.delete(change.key);
  }
}

/** Whether data with the stamp can be read by this version of the unit. */
export function isReadable(stamp: unknown, { version, compatibleVersions = [] }: UnitDescriptor): boolean {
  return typeof stamp === "number" && [version, ...compatibleVersions].includes(stamp);
}
