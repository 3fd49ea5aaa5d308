/*
 * Defines the schema of the work database as three numbered SQL steps. A table of records holds
 * the whole record in `json` and repeats beside it the values that queries filter or sort by, so
 * rows can be picked before a record is opened. Step 1 creates the tables that steps 2 and 3
 * extend with handoff columns, so the steps depend on their order. The columns must match the
 * names that the store's column functions return and its conditions use. The handoff indexes are
 * partial: they hold just the rows with a `handoff_state`, and serve only queries that rule out
 * NULL there.
 */
import type { Migration } from "@plenvaro/core";

export const WORK_FILE = "work.sqlite";

// No foreign key leads to a sealed table: its rows are set aside for as long as their key is missing.
export const WORK_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE matters (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, position_id TEXT, kind TEXT NOT NULL, status TEXT NOT NULL,
        goal_id TEXT, last_activity INTEGER NOT NULL, is_archived INTEGER NOT NULL, is_ask INTEGER NOT NULL,
        is_quick INTEGER NOT NULL, json TEXT NOT NULL);
      CREATE INDEX matters_by_activity ON matters (workspace_id, is_quick, is_archived, last_activity, id);
      CREATE INDEX matters_by_position ON matters (position_id, workspace_id, is_quick, is_archived, last_activity, id);
      CREATE INDEX matters_by_goal ON matters (goal_id, workspace_id, is_quick, is_archived, last_activity, id);

      CREATE TABLE matter_ties (
        matter_id TEXT NOT NULL, tie TEXT NOT NULL, is_archived INTEGER NOT NULL, last_activity INTEGER NOT NULL,
        PRIMARY KEY (matter_id, tie)) WITHOUT ROWID;
      CREATE INDEX matter_ties_by_activity ON matter_ties (tie, is_archived, last_activity, matter_id);

      CREATE TABLE matter_events (id TEXT PRIMARY KEY, matter_id TEXT NOT NULL, at_ms INTEGER, json TEXT NOT NULL);
      CREATE INDEX matter_events_by_time ON matter_events (matter_id, at_ms);

      CREATE TABLE todos (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, owner TEXT NOT NULL, position_id TEXT, matter_id TEXT,
        goal_id TEXT, parent_id TEXT, horizon TEXT NOT NULL, status TEXT NOT NULL, is_scheduled INTEGER NOT NULL,
        point_ms INTEGER, json TEXT NOT NULL);
      CREATE INDEX todos_by_owner ON todos (workspace_id, owner, status);
      CREATE INDEX todos_by_status ON todos (workspace_id, status);
      CREATE INDEX todos_by_time ON todos (workspace_id, point_ms);
      CREATE INDEX todos_by_position ON todos (workspace_id, position_id);
      CREATE INDEX todos_by_matter ON todos (workspace_id, matter_id);
      CREATE INDEX todos_by_goal ON todos (workspace_id, goal_id);
      CREATE INDEX todos_by_parent ON todos (workspace_id, parent_id);

      CREATE TABLE goals (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, level TEXT NOT NULL, parent_id TEXT, position_id TEXT,
        owner TEXT NOT NULL, status TEXT NOT NULL, created_ms INTEGER, json TEXT NOT NULL);
      CREATE INDEX goals_by_status ON goals (workspace_id, status);

      CREATE TABLE plans (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, person_id TEXT NOT NULL, date TEXT NOT NULL,
        json TEXT NOT NULL);
      CREATE INDEX plans_by_day ON plans (workspace_id, person_id, date);

      CREATE TABLE reviews (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, person_id TEXT NOT NULL, kind TEXT NOT NULL,
        created_ms INTEGER, json TEXT NOT NULL);
      CREATE INDEX reviews_by_time ON reviews (workspace_id, created_ms, id);
      CREATE INDEX reviews_by_person ON reviews (workspace_id, person_id, created_ms, id);`,
  },
  {
    version: 2,
    sql: `
      ALTER TABLE matters ADD COLUMN handoff_state TEXT;
      ALTER TABLE matters ADD COLUMN handoff_from TEXT;
      ALTER TABLE matters ADD COLUMN handoff_to TEXT;
      CREATE INDEX matters_by_handoff ON matters (workspace_id, handoff_state, handoff_from, handoff_to)
        WHERE handoff_state IS NOT NULL;

      ALTER TABLE todos ADD COLUMN handoff_state TEXT;
      ALTER TABLE todos ADD COLUMN handoff_from TEXT;
      ALTER TABLE todos ADD COLUMN handoff_to TEXT;
      CREATE INDEX todos_by_handoff ON todos (workspace_id, handoff_state, handoff_from, handoff_to)
        WHERE handoff_state IS NOT NULL;
      CREATE INDEX todos_by_owner_and_time ON todos (workspace_id, owner, point_ms);`,
  },
  {
    version: 3,
    sql: `
      CREATE TABLE card_moves (
        id INTEGER PRIMARY KEY, workspace_id TEXT NOT NULL, card_id TEXT NOT NULL, from_person TEXT NOT NULL,
        to_person TEXT NOT NULL);

      ALTER TABLE matters ADD COLUMN handoff_is_news INTEGER NOT NULL DEFAULT 1;
      ALTER TABLE todos ADD COLUMN handoff_is_news INTEGER NOT NULL DEFAULT 1;
      CREATE INDEX matters_by_handoff_news ON matters (workspace_id, handoff_is_news, handoff_state)
        WHERE handoff_state IS NOT NULL;
      CREATE INDEX todos_by_handoff_news ON todos (workspace_id, handoff_is_news, handoff_state)
        WHERE handoff_state IS NOT NULL;`,
  },
];
