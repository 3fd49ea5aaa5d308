import type { Clock } from "@plenvaro/core";
import { applyNote, type CatalogEntry, type CatalogNote } from "./entry.ts";
import { MemoryCatalogStore, type SqliteCatalogStore } from "./note-store.ts";
import { byId } from "./similarity.ts";

/** Lists what some other store holds, as it is now. */
export type CatalogSource = (workspace_id: string) => CatalogEntry[] | Promise<CatalogEntry[]>;

export interface CatalogOptions {
  clock: Clock;
  store?: SqliteCatalogStore;
  sources?: readonly CatalogSource[];
}

export interface CatalogIndex {
  /** Those of the sources and the recorded ones, with their notes applied, by id. */
  list(workspace_id: string): Promise<CatalogEntry[]>;
  /** For an entry that no source lists. */
  record(entry: CatalogEntry): void;
  note(note: Omit<CatalogNote, "at">): void;
  /** Takes back that the entry was replaced by another. */
  restore(workspace_id: string, entry_id: string): void;
}

export function createCatalog({ clock, store = new MemoryCatalogStore(), sources = [] }: CatalogOptions): CatalogIndex {
  const note: CatalogIndex["note"] = (facts) => store.put({ ...facts, at: clock.now() });
  return {
    note,
    record: (entry) => note({ workspace_id: entry.workspace_id, entry_id: entry.id, entry }),
    async list(workspace_id) {
      const listed = await Promise.all(sources.map(async (source) => source(workspace_id)));
      const notes = new Map(store.list(workspace_id).map((known) => [known.entry_id, known]));
      const recorded = [...notes.values()].flatMap(({ entry }) => entry ?? []);
      const entries = new Map([...recorded, ...listed.flat()].map((entry) => [entry.id, entry]));
      return [...entries.values()].map((entry) => applyNote(entry, notes.get(entry.id))).sort(byId);
    },
    restore(workspace_id, entry_id) {
      const known = store.get(workspace_id, entry_id);
      if (known) store.replace(workspace_id, entry_id, { ...known, superseded_by: undefined, at: clock.now() });
    },
  };
}
