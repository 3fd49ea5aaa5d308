/*
 * Names the schedule database and defines its tables for tasks, workflow instances and event
 * cursors.
 */
import type { Migration } from "@plenvaro/core";

export const SCHEDULE_FILE = "schedule.sqlite";

/**
 * The columns beside `json` must match what `taskColumns` and `instanceColumns` return. `due_ms`
 * and `wake_ms` are 0 for running records and NULL for those with no time to wait for, which keeps
 * the latter out of the partial indexes. Cursors are inserted by position, so the order of their
 * two columns matters.
 */
export const SCHEDULE_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE scheduled_tasks (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, owner TEXT NOT NULL, role_id TEXT NOT NULL,
        assignment_id TEXT NOT NULL, handler TEXT, conversation_id TEXT, state TEXT NOT NULL, approval TEXT,
        event TEXT, due_ms INTEGER, json TEXT NOT NULL);
      CREATE INDEX scheduled_tasks_by_state ON scheduled_tasks (workspace_id, state);
      CREATE INDEX scheduled_tasks_by_approval ON scheduled_tasks (workspace_id, approval) WHERE approval IS NOT NULL;
      CREATE INDEX scheduled_tasks_by_event ON scheduled_tasks (workspace_id, event) WHERE event IS NOT NULL;
      CREATE INDEX scheduled_tasks_due ON scheduled_tasks (due_ms) WHERE due_ms IS NOT NULL;

      CREATE TABLE workflow_instances (
        id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, def_id TEXT NOT NULL, state TEXT NOT NULL,
        conversation_id TEXT, subject_type TEXT NOT NULL, subject_id TEXT NOT NULL, wake_ms INTEGER,
        json TEXT NOT NULL);
      CREATE INDEX workflow_instances_by_state ON workflow_instances (workspace_id, state);
      CREATE INDEX workflow_instances_wakeable ON workflow_instances (wake_ms) WHERE wake_ms IS NOT NULL;

      CREATE TABLE event_cursors (workspace_id TEXT PRIMARY KEY, event_id TEXT NOT NULL) WITHOUT ROWID;`,
  },
];
