import { isPlainRecord } from "./plain.ts";
import { isVolatileRef, type VolatileRef } from "./ref.ts";

export interface VolatileEntry {
  /** Record keys and list positions, both as text, from the config's root to the holder. */
  path: string[];
  ref: VolatileRef;
}

/** Every volatile holder inside a resolved config, depth first in key order. */
export function volatileEntries(config: unknown): VolatileEntry[] {
  const found: VolatileEntry[] = [];
  const ancestors = new Set<object>();

  function visit(value: unknown, path: string[]): void {
    if (isVolatileRef(value)) {
      found.push({ path, ref: value });
      return;
    }
    if (typeof value !== "object" || value === null || ancestors.has(value)) return;
    if (!Array.isArray(value) && !isPlainRecord(value)) return;
    ancestors.add(value);
    for (const [key, member] of Object.entries(value)) visit(member, [...path, key]);
    ancestors.delete(value);
  }

  visit(config, []);
  return found;
}
