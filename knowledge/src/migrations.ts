import type { Migration } from "@plenvaro/core";

export const KNOWLEDGE_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE memory_facts (
        seq INTEGER PRIMARY KEY AUTOINCREMENT,
        workspace_id TEXT NOT NULL,
        subject_type TEXT NOT NULL,
        subject_id TEXT NOT NULL,
        key TEXT NOT NULL,
        value TEXT NOT NULL,
        category TEXT NOT NULL,
        source_run_hash TEXT NOT NULL DEFAULT '000000000000',
        expires_at TEXT NOT NULL,
        written_at TEXT NOT NULL,
        state TEXT NOT NULL,
        entry_id TEXT,
        tier TEXT,
        heading TEXT,
        source TEXT,
        reason TEXT,
        by_person TEXT,
        origin_json TEXT NOT NULL DEFAULT '{}',
        pinned INTEGER NOT NULL DEFAULT 0,
        priority INTEGER NOT NULL DEFAULT 50,
        superseded_by TEXT,
        superseded_at TEXT,
        last_used_at TEXT,
        used_count INTEGER NOT NULL DEFAULT 0,
        updated_at TEXT,
        skill TEXT,
        section_id TEXT,
        migrated INTEGER NOT NULL DEFAULT 0
      );
      CREATE UNIQUE INDEX memory_facts_by_entry ON memory_facts (workspace_id, entry_id);
      CREATE INDEX memory_facts_by_layer ON memory_facts (workspace_id, tier, subject_id, state);

      CREATE VIRTUAL TABLE memory_facts_fts USING fts5 (text, ngram);

      CREATE TABLE memory_migrations (
        workspace_id TEXT NOT NULL,
        source TEXT NOT NULL,
        state TEXT NOT NULL,
        detail TEXT NOT NULL,
        updated_at TEXT NOT NULL,
        PRIMARY KEY (workspace_id, source)
      );
    `,
  },
];
