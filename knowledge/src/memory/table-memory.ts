import type { Clock } from "@plenvaro/core";
import { createEntryChanges, type EntryChanges } from "./entry-changes.ts";
import { createLayerCopies, type LayerCopies } from "./layer-copies.ts";
import { byteCount } from "./layer-budget.ts";
import { heldBodies } from "./layer-writes.ts";
import type { MemoryBook } from "./memory-book.ts";
import {
  asEntry,
  type MemoryEntry,
  type MemoryItem,
  type MemoryLayer,
  type MemoryStatus,
  type MemoryWriter,
} from "./memory-item.ts";
import type { MemoryTable } from "./memory-table.ts";

export interface MemoryChange {
  kind: "added" | "removed" | "edited";
  item: MemoryItem;
  /** The acting person. */
  by: string;
  written_by: MemoryWriter;
}

export interface MemoryLedger {
  record(change: MemoryChange): void;
}

/** Keeps the skill section that an entry mirrors in step with it. */
export interface LinkedSkills {
  setBody(item: MemoryItem, text: string, heading?: string): Promise<void>;
  drop(item: MemoryItem): Promise<void>;
}

export interface TableMemoryDeps {
  table: MemoryTable;
  book: Pick<MemoryBook, "tombstone" | "dropProvenance">;
  ledger: MemoryLedger;
  linked?: LinkedSkills;
  /** Stands in the id of an entry that has no skill. */
  defaultSkill: string;
  nextId: () => string;
  clock: Clock;
}

/** Memory by layers. It checks no rights, and no write passes the layer's limit of bytes. */
export interface TableMemory extends EntryChanges, LayerCopies {
  get(workspace_id: string, id: string): MemoryEntry | undefined;
  /** Oldest first. Nothing for a layer without an owner. */
  at(layer: MemoryLayer, status?: MemoryStatus | "all"): MemoryEntry[];
  /** Those that may enter a prompt: live, and not expired. */
  inForce(layer: MemoryLayer): MemoryEntry[];
  /** The whole tier, when the layer names no owner; but nobody's personal memories. */
  search(layer: MemoryLayer, query: string, limit?: number): { entry: MemoryEntry; score: number }[];
  summary(layer: MemoryLayer, label: string): string;
  bytesOf(layer: MemoryLayer): number;
}

export function createTableMemory(deps: TableMemoryDeps): TableMemory {
  const { table, clock } = deps;

  function at({ workspace_id, tier, scope_id }: MemoryLayer, wanted: MemoryStatus | "all" = "live"): MemoryEntry[] {
    if (scope_id === "") return [];
    const status = wanted === "all" ? (["live", "pending", "superseded"] as const) : wanted;
    return table.list(workspace_id, { tier, scope_id, status }).map(asEntry);
  }

  return {
    ...createEntryChanges(deps),
    ...createLayerCopies(deps),
    at,

    get(workspace_id, id) {
      const item = table.get(workspace_id, id);
      return item && asEntry(item);
    },

    inForce(layer) {
      const now = clock.now();
      return at(layer).filter(({ expires_at }) => expires_at === undefined || expires_at > now);
    },

    search({ workspace_id, tier, scope_id }, query, limit) {
      if (scope_id === "" && tier === "personal") return [];
      const hits = table.search(workspace_id, query, { tier, scope_id: scope_id || undefined, limit });
      return hits.map(({ item, score }) => ({ entry: asEntry(item), score }));
    },

    summary(layer, label) {
      const entries = at(layer);
      if (entries.length === 0) return `${label}层还没有攒下东西`;
      const learned = entries.filter(({ origin }) => origin === "learned").length;
      return `${label}层：${entries.length} 段（其中 ${learned} 段是学来的）`;
    },

    bytesOf: (layer) => byteCount(heldBodies(table, layer)),
  };
}
