/*
 * Writes entries into a layer from outside: rules promoted from lessons, and the memory of one
 * position copied to another. Both go through the same size check as other writes, but their ids
 * differ: a promoted rule has a fixed one, a copy gets a new one.
 */
import { entryId, putWithinLimit } from "./layer-writes.ts";
import { asEntry, type MemoryEntry, type MemoryLayer } from "./memory-item.ts";
import type { TableMemoryDeps } from "./table-memory.ts";

export interface PromotedRule extends MemoryLayer {
  skill: string;
  section_id: string;
  body: string;
  lessons: string[];
  at: string;
}

export interface PositionCopy {
  workspace_id: string;
  from: string;
  into: string;
  from_name: string;
}

/** Files what was decided elsewhere, and so leaves no record in the ledger. */
export interface LayerCopies {
  /** Filing the same section again rewrites its entry. */
  recordPromoted(rule: PromotedRule): MemoryEntry;
  /** All live entries, or none when they don't fit. Gives their number. */
  copyPosition(copy: PositionCopy): number;
}

export function createLayerCopies({ table, defaultSkill, nextId, clock }: TableMemoryDeps): LayerCopies {
  return {
    recordPromoted({ lessons, at, ...rule }) {
      // Built from layer, skill and section alone, so filing the section again meets the same row.
      const id = entryId("p", rule, rule.skill, rule.section_id);
      const earlier = table.get(rule.workspace_id, id);
      // A pin set on the earlier entry survives the rewrite.
      const filing = { id, source: "review", origin: { lessons }, pinned: earlier?.pinned, created_at: at } as const;
      // `earlier` is passed so that its bytes count as freed.
      return asEntry(putWithinLimit(table, { ...rule, ...filing }, earlier));
    },

    copyPosition({ workspace_id, from, into, from_name }) {
      // Copying a position onto itself would double its entries.
      if (from === into) return 0;
      const layer: MemoryLayer = { workspace_id, tier: "position", scope_id: into };
      const originals = table.list(workspace_id, { tier: "position", scope_id: from });
      // Each copy counts towards the room of the next. The first that doesn't fit throws and
      // undoes those before it.
      table.transaction(() => {
        for (const { body, heading = "记忆", kind, source, by, origin, priority, expires_at, skill } of originals) {
          // Any source other than "ai", "review" included, becomes "human" in the copy.
          putWithinLimit(table, {
            ...layer,
            id: entryId("m", layer, skill ?? defaultSkill, nextId()),
            body,
            heading: `${heading}（复制自「${from_name}」）`,
            kind,
            source: source === "ai" ? "ai" : "human",
            reason: "position_copy",
            by,
            origin,
            priority,
            expires_at,
            created_at: clock.now(),
          });
        }
      });
      return originals.length;
    },
  };
}
