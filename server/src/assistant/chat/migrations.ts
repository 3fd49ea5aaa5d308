/*
 * Defines the tables of the chat store as versioned SQL. Each table keeps the whole record in
 * `json` and repeats in plain columns what rows are found or ordered by, and the indexes follow
 * those columns. No foreign keys are declared, so deleting a session row doesn't by itself remove
 * its segments, messages, images or dispatches.
 */
import type { Migration } from "@plenvaro/core";

/** The store is sealed by this name: whatever a person or the model said stands in a `json` cell. */
export const CHAT_FILE = "free-chat.sqlite";

/**
 * Change the schema by adding a version: these statements have no IF NOT EXISTS and would fail on
 * a database that already has the tables. The partial indexes on messages hold only rows with an
 * inbound note, a meeting or a batch, and a lookup by equality on that column can still use them.
 */
export const CHAT_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE sessions (
        id TEXT PRIMARY KEY, person_id TEXT NOT NULL, is_thread INTEGER NOT NULL, seq INTEGER NOT NULL, json TEXT NOT NULL);
      CREATE INDEX sessions_of_person ON sessions (person_id, seq);
      CREATE INDEX sessions_threads ON sessions (person_id, is_thread);

      CREATE TABLE segments (id TEXT PRIMARY KEY, session_id TEXT NOT NULL, seq INTEGER NOT NULL, json TEXT NOT NULL);
      CREATE INDEX segments_of_session ON segments (session_id, seq);

      CREATE TABLE messages (
        id TEXT PRIMARY KEY, session_id TEXT NOT NULL, segment_id TEXT NOT NULL, seq INTEGER NOT NULL, role TEXT NOT NULL,
        inbound_id TEXT, meeting_id TEXT, batch_id TEXT, json TEXT NOT NULL);
      CREATE INDEX messages_of_session ON messages (session_id, seq);
      CREATE INDEX messages_of_segment ON messages (segment_id, seq);
      CREATE INDEX messages_inbound ON messages (session_id, inbound_id, seq) WHERE inbound_id IS NOT NULL;
      CREATE INDEX messages_meetings ON messages (session_id, meeting_id) WHERE meeting_id IS NOT NULL;
      CREATE INDEX messages_batches ON messages (session_id, batch_id) WHERE batch_id IS NOT NULL;

      CREATE TABLE images (id TEXT PRIMARY KEY, session_id TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX images_of_session ON images (session_id);

      CREATE TABLE dispatches (
        id TEXT PRIMARY KEY, session_id TEXT NOT NULL, person_id TEXT NOT NULL, at TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX dispatches_of_person ON dispatches (person_id, at);
      CREATE INDEX dispatches_of_session ON dispatches (session_id);`,
  },
];
