/*
 * Sets up the tables of the support database: one for conversations and one for answers. Each row
 * keeps its record as JSON, with the columns that queries need beside it.
 */
import type { Migration } from "@plenvaro/core";

export const SUPPORT_FILE = "support.sqlite";

/**
 * The partial indexes leave out rows that their lookups never want. A conversation with a NULL
 * due_ms, for instance, takes no room in support_threads_due, however many such conversations pile
 * up.
 */
export const SUPPORT_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE support_threads (id TEXT PRIMARY KEY, due_ms INTEGER, json TEXT NOT NULL);
      CREATE INDEX support_threads_due ON support_threads (due_ms) WHERE due_ms IS NOT NULL;

      CREATE TABLE support_answers (
        id TEXT PRIMARY KEY,
        thread_id TEXT NOT NULL,
        card_id TEXT,
        day TEXT,
        flagged INTEGER NOT NULL,
        sender TEXT NOT NULL,
        json TEXT NOT NULL
      );
      CREATE INDEX support_answers_by_thread ON support_answers (thread_id);
      CREATE INDEX support_answers_by_card ON support_answers (card_id) WHERE card_id IS NOT NULL;
      CREATE INDEX support_answers_by_day ON support_answers (day) WHERE day IS NOT NULL;
      CREATE INDEX support_answers_flagged ON support_answers (flagged) WHERE flagged = 1;
      CREATE INDEX support_answers_by_sender ON support_answers (sender);
    `,
  },
];
