import { openStore, type Store, type StoredRecords } from "@plenvaro/core";
import { type CatalogNote, mergeNote } from "./entry.ts";
import { CATALOG_FILE, CATALOG_MIGRATIONS } from "./migrations.ts";
import { byId } from "./similarity.ts";

/** One note for each brand and entry. */
export class SqliteCatalogStore {
  private readonly rows: StoredRecords<{ id: string; note: CatalogNote }, { workspace_id: string }>;

  constructor(file: Store) {
    this.rows = file.records("catalog_notes", ({ note }: { id: string; note: CatalogNote }) => ({
      workspace_id: note.workspace_id,
    }));
  }

  get(workspace_id: string, entry_id: string): CatalogNote | undefined {
    return this.rows.get(keyOf(workspace_id, entry_id))?.note;
  }

  /** Merges it into what is known. */
  put(note: CatalogNote): void {
    const { workspace_id, entry_id } = note;
    this.replace(workspace_id, entry_id, mergeNote(this.get(workspace_id, entry_id), note));
  }

  /** The only way to remove a fact. Without a note, all of them go. */
  replace(workspace_id: string, entry_id: string, note?: CatalogNote): void {
    const id = keyOf(workspace_id, entry_id);
    if (note) this.rows.put({ id, note });
    else this.rows.remove(id);
  }

  /** By entry id. */
  list(workspace_id: string): CatalogNote[] {
    const rows = this.rows.list({ workspace_id }).sort(byId);
    return rows.map(({ note }) => note);
  }
}

export class MemoryCatalogStore extends SqliteCatalogStore {
  constructor() {
    super(openStore(CATALOG_FILE, CATALOG_MIGRATIONS));
  }
}

function keyOf(workspace_id: string, entry_id: string): string {
  return `${workspace_id} ${entry_id}`;
}
