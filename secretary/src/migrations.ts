/*
 * Names the SQLite file and lists its schema steps: a table of profiles keyed by workspace and
 * person, and a table of asked questions, each with a JSON column beside its key columns.
 */
import type { Migration } from "@plenvaro/core";

export const SECRETARY_FILE = "secretary.sqlite";

export const SECRETARY_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE profiles (
        workspace_id TEXT NOT NULL, person_id TEXT NOT NULL, json TEXT NOT NULL,
        PRIMARY KEY (workspace_id, person_id)) WITHOUT ROWID;

      CREATE TABLE asked (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, person_id TEXT NOT NULL, asked_by TEXT NOT NULL,
        json TEXT NOT NULL);
      CREATE INDEX asked_by_person ON asked (workspace_id, person_id);
      CREATE INDEX asked_by_asker ON asked (workspace_id, person_id, asked_by);`,
  },
];
