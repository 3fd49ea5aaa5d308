/*
 * Defines the tables behind the learning store as numbered migrations.
 */
import type { Migration } from "@plenvaro/core";

export const LEARNING_FILE = "learning.sqlite";

/**
 * The store relies on this layout in two ways: lessons are inserted by column name, so names must
 * match the fields of a row, while rejections and outcomes are inserted by position, so the order
 * of their columns matters. The second version adds an index for finding subjects by outcome,
 * since the primary key of that table leads from workspace to subject and can't narrow by outcome.
 */
export const LEARNING_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE learning_lessons (
        id TEXT PRIMARY KEY,
        workspace_id TEXT NOT NULL,
        assignment_id TEXT NOT NULL,
        run_id TEXT NOT NULL,
        skill TEXT NOT NULL,
        section_id TEXT,
        kind TEXT NOT NULL,
        signal TEXT NOT NULL,
        strength TEXT NOT NULL,
        text TEXT NOT NULL,
        confidence REAL NOT NULL,
        semantic_key TEXT NOT NULL,
        evidence TEXT NOT NULL,
        hits INTEGER NOT NULL,
        status TEXT NOT NULL,
        created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL,
        proposed_at TEXT,
        runs TEXT NOT NULL,
        assignments TEXT NOT NULL
      );
      CREATE INDEX learning_lessons_by_assignment ON learning_lessons (workspace_id, assignment_id, status, signal);
      CREATE INDEX learning_lessons_by_status ON learning_lessons (workspace_id, status);

      CREATE TABLE learning_rejected (
        workspace_id TEXT NOT NULL,
        semantic_key TEXT NOT NULL,
        rejected_by TEXT NOT NULL,
        rejected_at TEXT NOT NULL,
        PRIMARY KEY (workspace_id, semantic_key)
      );

      CREATE TABLE learning_outcomes (
        workspace_id TEXT NOT NULL,
        subject TEXT NOT NULL,
        outcome TEXT NOT NULL,
        PRIMARY KEY (workspace_id, subject)
      );
    `,
  },
  { version: 2, sql: "CREATE INDEX learning_outcomes_by_outcome ON learning_outcomes (workspace_id, outcome);" },
];
