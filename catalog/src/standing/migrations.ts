/*
 * Names the catalogue's store and sets up its table, which keeps notes as JSON, indexed by
 * workspace.
 */
import type { Migration } from "@plenvaro/core";

export const CATALOG_FILE = "catalog.sqlite";

export const CATALOG_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE catalog_notes (id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX catalog_notes_by_brand ON catalog_notes (workspace_id);`,
  },
];
