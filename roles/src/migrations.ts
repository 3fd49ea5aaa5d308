import type { Migration } from "@plenvaro/core";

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
];
