/*
 * Defines the tables, indexes and triggers of the message database as one migration, which the
 * message store hands over when it opens its file. The three triggers on `messages` rebuild the
 * affected conversation rows as part of each write, so no caller updates them. Searches name
 * `messages_by_date` and `messages_by_thread` with INDEXED BY, and fail if either index is renamed
 * or dropped. The primary key of `message_digest` leaves out the day, so a second line for the
 * same message and rule is a duplicate even on another day.
 */
import type { Migration } from "@plenvaro/core";

export const MESSAGES_FILE = "messages.sqlite";
export const MESSAGES_SANDBOX_FILE = "messages-sandbox.sqlite";

/** Writes the row of one conversation anew. Its claim is that of its latest message that has one. */
function refreshThread(row: "OLD" | "NEW"): string {
  // Deleting first lets an emptied conversation vanish, as the insert then selects nothing. With
  // messages at 100 (claim "a") and 200 (claim NULL), the row gets `last_ms` 200 and claim "a";
  // with no claim at all it gets 'none', since the column can't be NULL. `message_changed` runs
  // this for OLD and NEW because a message can move between conversations; if it stays, the same
  // row is just rebuilt twice. Its WHEN compares with IS NOT, since `<>` would give NULL for a
  // claim that is set or cleared and skip the refresh.
  return `
    DELETE FROM message_threads WHERE thread_id = ${row}.thread_id;
    INSERT INTO message_threads (thread_id, last_ms, claim)
      SELECT thread_id, date_ms, coalesce((
        SELECT claim FROM messages WHERE thread_id = ${row}.thread_id AND claim IS NOT NULL
        ORDER BY date_ms DESC, rowid DESC LIMIT 1), 'none')
      FROM messages WHERE thread_id = ${row}.thread_id ORDER BY date_ms DESC LIMIT 1;`;
}

/**
 * The plain columns are a coarse index, and all else is in the sealed `json`. `message_threads` lets the inbox read one
 * page of conversations without looking at the others. Triggers keep it, so that it also follows the rows that are set
 * aside and brought back with their key.
 */
export const MESSAGE_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE messages (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, source TEXT NOT NULL, account TEXT NOT NULL, message_id TEXT,
        folder TEXT NOT NULL, folder_kind TEXT NOT NULL, thread_id TEXT NOT NULL, date_ms INTEGER NOT NULL,
        read INTEGER NOT NULL, starred INTEGER NOT NULL, route TEXT NOT NULL, claim TEXT,
        triage_retry INTEGER NOT NULL, media_v INTEGER NOT NULL, received_ms INTEGER NOT NULL, json TEXT NOT NULL);
      CREATE INDEX messages_by_date ON messages (date_ms);
      CREATE INDEX messages_by_thread ON messages (thread_id, date_ms);
      CREATE INDEX messages_by_folder ON messages (account, folder, folder_kind, read, date_ms);
      CREATE INDEX messages_by_message_id ON messages (message_id);
      CREATE INDEX messages_by_media_version ON messages (media_v, received_ms);
      CREATE INDEX messages_to_retry ON messages (triage_retry) WHERE triage_retry = 1;

      CREATE TABLE message_threads (thread_id TEXT PRIMARY KEY, last_ms INTEGER NOT NULL, claim TEXT NOT NULL)
        WITHOUT ROWID;
      CREATE INDEX message_threads_by_date ON message_threads (last_ms);
      CREATE INDEX message_threads_by_claim ON message_threads (claim, last_ms);
      CREATE TRIGGER message_added AFTER INSERT ON messages BEGIN ${refreshThread("NEW")} END;
      CREATE TRIGGER message_removed AFTER DELETE ON messages BEGIN ${refreshThread("OLD")} END;
      CREATE TRIGGER message_changed AFTER UPDATE OF thread_id, date_ms, claim ON messages
        WHEN (OLD.thread_id, OLD.date_ms, OLD.claim) IS NOT (NEW.thread_id, NEW.date_ms, NEW.claim)
        BEGIN ${refreshThread("OLD")} ${refreshThread("NEW")} END;

      CREATE TABLE message_labels (id TEXT PRIMARY KEY, builtin INTEGER NOT NULL, json TEXT NOT NULL);
      CREATE TABLE message_drafts (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, updated_at_ms INTEGER NOT NULL, json TEXT NOT NULL);
      CREATE TABLE message_held_sends (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, release_at_ms INTEGER NOT NULL, json TEXT NOT NULL);
      CREATE TABLE message_rules (id TEXT PRIMARY KEY, json TEXT NOT NULL);
      CREATE TABLE message_sender_rules (id TEXT PRIMARY KEY, json TEXT NOT NULL);
      CREATE TABLE message_deleted_sender_rules (id TEXT PRIMARY KEY, json TEXT NOT NULL);
      CREATE TABLE message_trusted_senders (id TEXT PRIMARY KEY, json TEXT NOT NULL);
      CREATE TABLE message_corrections (id TEXT PRIMARY KEY, json TEXT NOT NULL);
      CREATE TABLE message_digest (
        message_id TEXT NOT NULL, rule_id TEXT NOT NULL, day TEXT NOT NULL, PRIMARY KEY (message_id, rule_id));
      CREATE INDEX message_digest_by_day ON message_digest (day);`,
  },
];
