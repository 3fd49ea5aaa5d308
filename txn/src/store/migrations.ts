import type { Migration } from "@plenvaro/core";

/** Only ever appended to: a released version never changes. */
export const MIGRATIONS: Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE approvals (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, kind TEXT NOT NULL, role_id TEXT, state TEXT NOT NULL,
        dedupe_key TEXT, json TEXT NOT NULL);
      CREATE INDEX approvals_state ON approvals (state, workspace_id, kind);
      CREATE INDEX approvals_dedupe ON approvals (dedupe_key, workspace_id);
      CREATE TABLE approval_contexts (id TEXT PRIMARY KEY, json TEXT NOT NULL);
      CREATE TABLE approval_revisions (
        id TEXT NOT NULL, revision INTEGER NOT NULL, json TEXT NOT NULL, PRIMARY KEY (id, revision));
      CREATE TABLE approval_events (item_id TEXT NOT NULL, event_id TEXT NOT NULL);
      CREATE INDEX approval_events_item ON approval_events (item_id);
      CREATE TABLE tokens (
        item_id TEXT NOT NULL, token TEXT NOT NULL, revision INTEGER NOT NULL, snapshot_hash TEXT NOT NULL,
        person TEXT NOT NULL, issued_at TEXT NOT NULL, revoked INTEGER NOT NULL, used TEXT,
        PRIMARY KEY (item_id, token)) WITHOUT ROWID;

      CREATE TABLE changes (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, kind TEXT NOT NULL, run_id TEXT, assignment_id TEXT,
        change_set_id TEXT, status TEXT NOT NULL, target_key TEXT NOT NULL, created_ms INTEGER NOT NULL,
        json TEXT NOT NULL);
      CREATE INDEX changes_status ON changes (status, workspace_id);
      CREATE INDEX changes_target ON changes (target_key, kind);
      CREATE TABLE change_approvals (change_id TEXT PRIMARY KEY);
      CREATE TABLE reservations (
        change_id TEXT PRIMARY KEY, counter TEXT NOT NULL, amount REAL NOT NULL, state TEXT NOT NULL);
      CREATE INDEX reservations_counter ON reservations (counter, state);
      CREATE TABLE apply_locks (
        key TEXT PRIMARY KEY, token INTEGER NOT NULL, holder TEXT, acquired_at TEXT NOT NULL, expires_at TEXT NOT NULL);`,
  },
  {
    version: 2,
    // Nearly always empty, so it does without an index, which every card would have to write.
    sql: "CREATE TABLE event_outbox (id TEXT NOT NULL, about TEXT NOT NULL, json TEXT NOT NULL);",
  },
  {
    version: 3,
    // `lane` is null for a person from whom the card was taken away.
    sql: `
      CREATE TABLE card_index (
        card_id TEXT NOT NULL, person TEXT NOT NULL, workspace_id TEXT NOT NULL, lane TEXT, state TEXT NOT NULL,
        kind TEXT NOT NULL, role_id TEXT, position_id TEXT, assignee TEXT, rank INTEGER NOT NULL, due_ms INTEGER NOT NULL,
        created_ms INTEGER NOT NULL, ended_ms INTEGER NOT NULL, is_unknown INTEGER NOT NULL, UNIQUE (card_id, person));
      CREATE INDEX card_index_queue ON card_index (workspace_id, person, rank, due_ms) WHERE lane = 'queue';
      CREATE INDEX card_index_created ON card_index (workspace_id, person, created_ms) WHERE lane = 'past';
      CREATE INDEX card_index_ended ON card_index (workspace_id, person, ended_ms) WHERE lane = 'past';
      CREATE INDEX card_index_unknown ON card_index (card_id) WHERE is_unknown;
      CREATE INDEX changes_workspace ON changes (workspace_id);`,
  },
];
