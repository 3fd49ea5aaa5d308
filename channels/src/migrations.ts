/*
 * Declares the SQL schemas of two SQLite files as lists of versioned steps: one holds queued work,
 * outgoing messages and mailbox state, the other raw records. The code here opens no database and
 * runs no SQL; it only supplies data to whatever applies a Migration. The message store's own list
 * and file names are passed on as well, so importers can take all of them from one module.
 */
import type { Migration } from "@plenvaro/core";

export { MESSAGE_MIGRATIONS, MESSAGES_FILE, MESSAGES_SANDBOX_FILE } from "./messages/store/migrations.ts";

export const CHANNELS_FILE = "channels.sqlite";
export const RAW_FILE = "channels-raw.sqlite";

/**
 * These are plain CREATE statements without IF NOT EXISTS, so running the step twice on one file
 * fails at the first table. In outbox, a workspace may repeat an idempotency key only under
 * another generation: ("w1", "k", 1) and ("w1", "k", 2) can both exist, but a second ("w1", "k",
 * 1) is refused by the unique index.
 */
export const CHANNELS_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE queue (
        id TEXT PRIMARY KEY,
        lane TEXT NOT NULL,
        workspace_id TEXT NOT NULL,
        role_id TEXT,
        attempts INTEGER NOT NULL,
        next_at_ms INTEGER NOT NULL,
        last_error TEXT,
        lease_until_ms INTEGER,
        event TEXT NOT NULL
      );
      CREATE INDEX queue_due ON queue (next_at_ms);

      CREATE TABLE dead_letters (
        id TEXT PRIMARY KEY,
        lane TEXT NOT NULL,
        workspace_id TEXT NOT NULL,
        role_id TEXT,
        reason TEXT NOT NULL,
        attempts INTEGER NOT NULL,
        last_error TEXT,
        at_ms INTEGER NOT NULL,
        event TEXT NOT NULL
      );
      CREATE INDEX dead_letters_of_workspace ON dead_letters (workspace_id, at_ms);

      CREATE TABLE dead_letter_retries (
        id TEXT PRIMARY KEY,
        rounds INTEGER NOT NULL,
        last_at_ms INTEGER NOT NULL,
        release TEXT,
        gave_up INTEGER NOT NULL,
        notified INTEGER NOT NULL
      );

      CREATE TABLE dedupe (key TEXT PRIMARY KEY, at_ms INTEGER NOT NULL, event TEXT NOT NULL);
      CREATE INDEX dedupe_by_age ON dedupe (at_ms);

      CREATE TABLE outbox (
        id TEXT PRIMARY KEY,
        workspace_id TEXT NOT NULL,
        idempotency_key TEXT NOT NULL,
        approval_item_id TEXT,
        thread_ref TEXT NOT NULL,
        payload_hash TEXT NOT NULL,
        message_id TEXT NOT NULL,
        status TEXT NOT NULL,
        attempts INTEGER NOT NULL,
        next_at_ms INTEGER,
        reconcile_attempts INTEGER NOT NULL,
        reconcile_next_at_ms INTEGER,
        reconcile_exhausted_at_ms INTEGER,
        confirmation_source TEXT,
        external_id TEXT,
        last_error TEXT,
        generation INTEGER NOT NULL,
        lease_until_ms INTEGER,
        resolved_by TEXT,
        resolution TEXT,
        resolution_note TEXT,
        warning TEXT,
        created_at_ms INTEGER NOT NULL,
        updated_at_ms INTEGER NOT NULL
      );
      CREATE UNIQUE INDEX outbox_by_key ON outbox (workspace_id, idempotency_key, generation);
      CREATE INDEX outbox_by_status ON outbox (status);
      CREATE INDEX outbox_by_card ON outbox (approval_item_id);
      CREATE INDEX outbox_by_thread ON outbox (thread_ref);
      CREATE INDEX outbox_by_message ON outbox (message_id);
      CREATE INDEX outbox_by_external_id ON outbox (external_id);

      CREATE TABLE support_intake (key TEXT PRIMARY KEY, at TEXT NOT NULL);

      CREATE TABLE mailbox_cursors (
        account TEXT NOT NULL, folder TEXT NOT NULL, json TEXT NOT NULL, PRIMARY KEY (account, folder));
      CREATE TABLE mailbox_faults (
        account TEXT NOT NULL, folder TEXT NOT NULL, json TEXT NOT NULL, PRIMARY KEY (account, folder));
      CREATE TABLE mailbox_leases (account TEXT PRIMARY KEY, owner TEXT NOT NULL, expires_at_ms INTEGER NOT NULL);`,
  },
];

/**
 * Versions count separately from CHANNELS_MIGRATIONS, so version 1 here is a different schema for
 * a different file. stored_at is TEXT and compares as a string, so raw_records_by_age follows real
 * age only while writers keep to one sortable format. subject_hash may be null and is not unique:
 * a record can lack a subject, and many records can share one.
 */
export const RAW_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE raw_records (
        ref TEXT PRIMARY KEY,
        channel TEXT NOT NULL,
        kind TEXT NOT NULL,
        stored_at TEXT NOT NULL,
        secrets_scrubbed INTEGER NOT NULL,
        subject_hash TEXT,
        subject_ref TEXT,
        encoding TEXT NOT NULL,
        payload TEXT NOT NULL
      );
      CREATE INDEX raw_records_by_age ON raw_records (stored_at);
      CREATE INDEX raw_records_by_subject ON raw_records (subject_hash);`,
  },
];
