/*
 * Holds the schema of a brand's reports database: pinned reports, drafts that expire and
 * snapshots, with the columns that queries filter and sort on kept beside a `json` column.
 */
import type { Migration } from "@plenvaro/core";

export const REPORTS_FILE = "reports.sqlite";

/**
 * The store names these tables and columns in its own SQL, so a rename has to be made in both
 * places.
 */
export const REPORTS_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE saved_reports (id TEXT PRIMARY KEY, person_id TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX saved_reports_by_person ON saved_reports (person_id);

      CREATE TABLE report_drafts (id TEXT PRIMARY KEY, expires_at TEXT NOT NULL, json TEXT NOT NULL);

      CREATE TABLE report_snapshots (
        id TEXT PRIMARY KEY,
        person_id TEXT NOT NULL,
        report_id TEXT NOT NULL,
        range_key TEXT NOT NULL,
        at TEXT NOT NULL,
        -- The data sources that its figures come from, as a JSON list.
        sources TEXT NOT NULL,
        json TEXT NOT NULL
      );
      CREATE INDEX report_snapshots_by_report ON report_snapshots (person_id, report_id, range_key, at);
    `,
  },
];
