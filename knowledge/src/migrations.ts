/*
 * Builds the SQLite schema of the knowledge store in three numbered steps. The first lays down
 * memory entries with their full-text table and a state record per workspace and source; the
 * second adds fact cards and what hangs on them: scopes, full text, citations, sources, gaps and
 * rechecks. The third only adds an index. The steps have to run in ascending order, because the
 * second indexes memory_facts from the first and the third indexes fact_cards from the second. No
 * CREATE has IF NOT EXISTS, so a step run twice on one database fails at its first statement.
 */
import type { Migration } from "@plenvaro/core";

/**
 * Some constraints carry rules that other code leans on. The recheck upsert names card_id,
 * source_id and status = 'open' as its conflict target, which SQLite accepts only while
 * knowledge_rechecks_open has those columns and that condition; resolved rows fall outside it, so
 * a card can gather many. SQLite counts NULLs as distinct, so memory_facts_by_entry lets several
 * rows lack an entry_id. A source with deleted_at set still occupies its workspace, kind and ref.
 * Searches name the ngram column in their match expression, so renaming it breaks them. The
 * planner uses fact_cards_in_doubt only for queries whose own condition implies 'stale' or
 * 'quarantined'.
 */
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
  {
    version: 2,
    sql: `
      CREATE INDEX memory_facts_by_subject ON memory_facts (subject_type, subject_id, state);

      CREATE TABLE knowledge_meta (k TEXT PRIMARY KEY, v TEXT NOT NULL);

      CREATE TABLE fact_cards (
        id TEXT NOT NULL UNIQUE,
        schema_version INTEGER NOT NULL,
        workspace_id TEXT NOT NULL,
        layer TEXT NOT NULL,
        domain TEXT NOT NULL,
        scope_json TEXT NOT NULL,
        sensitivity TEXT NOT NULL,
        sensitivity_rank INTEGER NOT NULL,
        subject_type TEXT NOT NULL,
        subject_id TEXT,
        subject_key TEXT NOT NULL,
        variant_key TEXT NOT NULL,
        statement TEXT NOT NULL,
        structured_json TEXT,
        provenance_json TEXT NOT NULL,
        confidence_value REAL NOT NULL,
        confidence_state TEXT NOT NULL,
        conflicts_json TEXT NOT NULL,
        valid_from TEXT,
        valid_until TEXT,
        as_of TEXT,
        downgraded_from TEXT,
        stage TEXT,
        fact_fingerprint_json TEXT,
        verification_state TEXT,
        source_content_hash TEXT,
        source_changed_at TEXT,
        media_json TEXT,
        last_verified_at TEXT,
        disabled_at TEXT,
        disabled_by TEXT,
        staged_json TEXT,
        usage_recalled INTEGER NOT NULL,
        usage_cited INTEGER NOT NULL,
        usage_last_recalled_at TEXT,
        usage_drafts_edited INTEGER NOT NULL,
        status TEXT NOT NULL,
        owner TEXT NOT NULL,
        created_by_kind TEXT NOT NULL,
        created_by_id TEXT NOT NULL,
        created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL,
        -- The rowid under a name of its own, which VACUUM then has to keep: the full-text rows depend on it.
        seq INTEGER PRIMARY KEY
      );
      CREATE INDEX fact_cards_by_age ON fact_cards (workspace_id, created_at, id);
      CREATE INDEX fact_cards_by_change ON fact_cards (workspace_id, status, updated_at DESC, id);
      CREATE INDEX fact_cards_by_subject_key ON fact_cards (workspace_id, subject_key, created_at, id);
      CREATE INDEX fact_cards_by_variant ON fact_cards (workspace_id, subject_key, variant_key, created_at, id);
      CREATE INDEX fact_cards_by_subject_type ON fact_cards (workspace_id, subject_type, created_at, id);
      -- All that a search asks of each full-text match, so that it reads no whole row of a card that it won't return.
      CREATE INDEX fact_cards_for_search ON fact_cards (
        seq, workspace_id, status, disabled_at, verification_state, valid_from, valid_until,
        domain, sensitivity_rank, stage, layer, owner, id
      );

      CREATE TABLE fact_card_scopes (card_id TEXT NOT NULL, ref TEXT NOT NULL, PRIMARY KEY (card_id, ref));
      CREATE VIRTUAL TABLE fact_cards_fts USING fts5 (card_id UNINDEXED, text, ngram, tokenize = 'porter unicode61');

      CREATE TABLE fact_card_citations (card_id TEXT NOT NULL, run_id TEXT NOT NULL, at TEXT NOT NULL);
      CREATE INDEX fact_card_citations_by_card ON fact_card_citations (card_id, run_id);

      CREATE TABLE knowledge_sources (
        id TEXT PRIMARY KEY,
        workspace_id TEXT NOT NULL,
        kind TEXT NOT NULL,
        ref TEXT NOT NULL,
        parser TEXT NOT NULL,
        acl_inherit INTEGER NOT NULL,
        chunks INTEGER NOT NULL DEFAULT 0,
        last_synced_at TEXT,
        last_content_hash TEXT,
        filename TEXT,
        uploaded_by TEXT,
        uploaded_at TEXT,
        content_sha256 TEXT,
        size_bytes INTEGER,
        deleted_at TEXT,
        UNIQUE (workspace_id, kind, ref)
      );

      CREATE TABLE knowledge_gaps (
        id TEXT PRIMARY KEY,
        workspace_id TEXT NOT NULL,
        question TEXT NOT NULL,
        subject_type TEXT NOT NULL,
        subject_key TEXT NOT NULL,
        subject_id TEXT,
        domain TEXT NOT NULL,
        status TEXT NOT NULL,
        asked_by_kind TEXT NOT NULL,
        asked_by_id TEXT NOT NULL,
        created_at TEXT NOT NULL,
        run_id TEXT,
        answer TEXT,
        answered_by TEXT,
        answered_at TEXT,
        approval_item_id TEXT,
        waiting_json TEXT
      );
      CREATE INDEX knowledge_gaps_by_status ON knowledge_gaps (workspace_id, status);

      CREATE TABLE knowledge_rechecks (
        id TEXT PRIMARY KEY,
        workspace_id TEXT NOT NULL,
        source_id TEXT NOT NULL,
        card_id TEXT NOT NULL,
        status TEXT NOT NULL,
        before_json TEXT NOT NULL,
        after_json TEXT NOT NULL,
        categories_json TEXT NOT NULL,
        created_at TEXT NOT NULL,
        approval_item_id TEXT,
        resolution TEXT,
        resolved_by TEXT,
        resolved_at TEXT,
        proposed_statement TEXT
      );
      CREATE INDEX knowledge_rechecks_by_status ON knowledge_rechecks (workspace_id, status);
      CREATE UNIQUE INDEX knowledge_rechecks_open ON knowledge_rechecks (card_id, source_id) WHERE status = 'open';
    `,
  },
  {
    version: 3,
    sql: `
      -- Each card that comes into force looks for these, and its subject may have thousands of others.
      CREATE INDEX fact_cards_in_doubt ON fact_cards (workspace_id, subject_key, variant_key, created_at, id)
        WHERE verification_state IN ('stale', 'quarantined');
    `,
  },
];
