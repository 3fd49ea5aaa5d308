/*
 * Lays out the store that keeps graded drafts, with the scores and verdict in columns beside the
 * whole evaluation as JSON.
 */
import type { Migration } from "@plenvaro/core";

export const SHADOW_QA_FILE = "shadow-qa.sqlite";

/**
 * The partial index holds just the rows with is_learned = 0, so marking a row as learned also
 * takes it out of the index.
 */
export const SHADOW_QA_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE shadow_evaluations (
        id TEXT PRIMARY KEY,
        json TEXT NOT NULL,
        verdict TEXT NOT NULL,
        intent TEXT NOT NULL,
        factual REAL NOT NULL,
        commitment REAL NOT NULL,
        completeness REAL NOT NULL,
        tone REAL NOT NULL,
        is_learned INTEGER NOT NULL,
        customer TEXT NOT NULL
      );
      CREATE INDEX shadow_evaluations_to_learn ON shadow_evaluations (is_learned) WHERE is_learned = 0;
      CREATE INDEX shadow_evaluations_by_customer ON shadow_evaluations (customer);
      CREATE TABLE shadow_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
    `,
  },
];
