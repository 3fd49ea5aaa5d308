/*
 * Lists the SQL steps that create the tables of this package, in ascending order of version. Each
 * table has a text primary key and a `json` column; the further columns hold values that SQL can
 * filter on.
 */
import type { Migration } from "@plenvaro/core";

/**
 * The statements have no IF NOT EXISTS, so a step fails on a database where it has already run.
 * Version 2 adds tables and leaves those of version 1 unaltered.
 */
export const ROLES_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE assignments (
        id TEXT PRIMARY KEY,
        workspace_id TEXT NOT NULL,
        person_id TEXT NOT NULL,
        role_id TEXT NOT NULL,
        revoked_at TEXT,
        json TEXT NOT NULL
      );
      CREATE INDEX assignments_by_workspace ON assignments (workspace_id, role_id);
      CREATE INDEX assignments_by_person ON assignments (person_id, workspace_id);
      CREATE INDEX assignments_by_role ON assignments (role_id);

      CREATE TABLE workspace_policies (
        id TEXT PRIMARY KEY,
        json TEXT NOT NULL
      );
    `,
  },
  {
    version: 2,
    sql: `
      CREATE TABLE range_groups (id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX range_groups_by_workspace ON range_groups (workspace_id);

      CREATE TABLE product_lines (id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX product_lines_by_workspace ON product_lines (workspace_id);

      CREATE TABLE role_copies (id TEXT PRIMARY KEY, json TEXT NOT NULL);
      CREATE TABLE counted_decisions (id TEXT PRIMARY KEY, json TEXT NOT NULL);
    `,
  },
];
