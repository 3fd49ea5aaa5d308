/*
 * Defines the SQLite schema behind the autonomy ledger. One table holds a policy for each
 * workspace, role and tag, and the other a row for each classified card with its gate decision and
 * outcomes. A unique card_id lets INSERT OR REPLACE drop a card's former row, while rows without a
 * card don't clash, since SQLite treats NULLs as distinct. Three indexes are partial: SQLite uses
 * them only where a query's condition implies theirs, so the ledger's queries and these conditions
 * have to change together.
 */
import type { Migration } from "@plenvaro/core";

/**
 * The cards are stored in another file, which is why dropRowOfLostCard exists to mend a row whose
 * card never got stored.
 */
export const AUTONOMY_FILE = "autonomy-tags.sqlite";

/** Only ever appended to: a released version never changes. */
export const AUTONOMY_MIGRATIONS: Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE tag_policies (
        workspace_id TEXT NOT NULL, role_id TEXT NOT NULL, tag_key TEXT NOT NULL, level INTEGER NOT NULL,
        hard_ceiling INTEGER NOT NULL, state TEXT NOT NULL, min_confidence REAL NOT NULL, daily_cap INTEGER NOT NULL,
        cooldown_until TEXT, promoted_at TEXT, promoted_by TEXT, promotion_card_id TEXT,
        demoted_at TEXT, demoted_by TEXT, demoted_reason TEXT, locked_at TEXT, locked_by TEXT, updated_at TEXT NOT NULL,
        PRIMARY KEY (workspace_id, role_id, tag_key));
      CREATE TABLE tag_decisions (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, role_id TEXT NOT NULL, tag_key TEXT NOT NULL,
        l1_key TEXT NOT NULL, l2_key TEXT NOT NULL, l3_key TEXT NOT NULL, confidence REAL NOT NULL,
        risk_flagged INTEGER NOT NULL, risk_reason TEXT, classifier_source TEXT NOT NULL, sample_summary TEXT,
        card_id TEXT UNIQUE, gate_decision TEXT NOT NULL, gate_block_reason TEXT,
        human_outcome TEXT NOT NULL, edit_ratio REAL, external_outcome TEXT NOT NULL, external_note TEXT, external_at TEXT,
        created_at TEXT NOT NULL, decided_at TEXT);
      CREATE INDEX tag_decisions_created ON tag_decisions (workspace_id, role_id, created_at);
      CREATE INDEX tag_decisions_automatic ON tag_decisions (workspace_id, role_id, tag_key, created_at)
        WHERE gate_decision = 'auto_approved';
      CREATE INDEX tag_decisions_samples ON tag_decisions (workspace_id, role_id, tag_key, decided_at)
        WHERE human_outcome IN ('clean_human_pass', 'edited_major', 'rejected');
      CREATE INDEX tag_decisions_negative ON tag_decisions (workspace_id, role_id, tag_key, external_at)
        WHERE external_outcome = 'negative';`,
  },
];
