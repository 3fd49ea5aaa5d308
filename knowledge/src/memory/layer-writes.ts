import { assertMemoryLayerBytesWithinLimit } from "./layer-budget.ts";
import type { MemoryItem, MemoryLayer } from "./memory-item.ts";
import type { MemoryItemInput } from "./memory-rows.ts";
import { assertNotBlank, type MemoryTable } from "./memory-table.ts";

/** What counts towards a layer's bytes. A pending entry does, so that confirming it never passes the limit. */
export function heldBodies(table: MemoryTable, { workspace_id, tier, scope_id }: MemoryLayer): string[] {
  return table.list(workspace_id, { tier, scope_id, status: ["live", "pending"] }).map(({ body }) => body);
}

/** `replaced` is an entry of the same layer that is overwritten or superseded by this write. */
export function assertRoom(table: MemoryTable, layer: MemoryLayer, nextBody: string, replaced?: MemoryItem): void {
  const replaceBody = replaced?.status === "superseded" ? undefined : replaced?.body;
  assertMemoryLayerBytesWithinLimit({ bodies: heldBodies(table, layer), nextBody, replaceBody });
}

export function putWithinLimit(
  table: MemoryTable,
  item: MemoryItemInput & MemoryLayer,
  replaced?: MemoryItem,
): MemoryItem {
  assertNotBlank(item.body);
  assertRoom(table, item, item.body, replaced);
  return table.put(item);
}

/** "m" marks an entry that was written or copied, "p" one that was promoted from lessons. */
export function entryId(letter: "m" | "p", { tier, scope_id }: MemoryLayer, skill: string, section: string): string {
  return [letter, tier, scope_id, skill, section].join(":");
}
