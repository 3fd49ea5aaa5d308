import type { Migration } from "@plenvaro/core";

/** Each brand has its own. */
export const RECORDER_FILE = "recorder.sqlite";

// Steps, calls and incidents take their id from their event, so an event that comes twice is filed once.
export const RECORDER_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE runs (id TEXT PRIMARY KEY, role_id TEXT NOT NULL, started_ms INTEGER NOT NULL, json TEXT NOT NULL);
      CREATE INDEX runs_by_start ON runs (started_ms);
      CREATE TABLE steps (id TEXT PRIMARY KEY, run_id TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX steps_by_run ON steps (run_id);
      CREATE TABLE calls (id TEXT PRIMARY KEY, run_id TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX calls_by_run ON calls (run_id);
      CREATE TABLE incidents (id TEXT PRIMARY KEY, run_id TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX incidents_by_run ON incidents (run_id);`,
  },
];
