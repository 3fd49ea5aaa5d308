/*
 * Names the SQLite file of the people operations and lists the migrations that create its tables.
 */
import type { Migration } from "@plenvaro/core";

export const PEOPLE_FILE = "people.sqlite";

/**
 * The statements are plain `CREATE TABLE`, which fails where the table exists, so no version can
 * run twice on one store.
 */
export const PEOPLE_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE policy_proposals (id TEXT PRIMARY KEY, json TEXT NOT NULL);

      -- The steps of an offboarding that wait for a card.
      CREATE TABLE offboard_pending (
        id TEXT PRIMARY KEY,
        approval_id TEXT NOT NULL,
        kind TEXT NOT NULL,
        doc TEXT NOT NULL,
        status TEXT NOT NULL
      );
      CREATE INDEX offboard_pending_by_card ON offboard_pending (approval_id);
    `,
  },
  { version: 2, sql: "CREATE TABLE offboard_progress (person_id TEXT PRIMARY KEY, json TEXT NOT NULL);" },
];
