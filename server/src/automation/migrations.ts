/*
 * Defines the tables behind the fire counter, the fire log and the patrol's seen log. The counter
 * and the seen log insert by position, so their statements depend on this column order.
 */
import type { Migration } from "@plenvaro/core";

export const AUTOMATION_FILE = "automation.sqlite";

export const AUTOMATION_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE automation_fires (
        assignment_id TEXT NOT NULL,
        day TEXT NOT NULL,
        count INTEGER NOT NULL,
        PRIMARY KEY (assignment_id, day)
      );

      CREATE TABLE fire_log (id TEXT PRIMARY KEY, task_id TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX fire_log_by_task ON fire_log (task_id);

      CREATE TABLE patrol_seen (key TEXT PRIMARY KEY, at TEXT NOT NULL, sig TEXT NOT NULL);
    `,
  },
];
