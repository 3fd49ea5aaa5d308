/*
 * Gives the name of the identity database and the SQL that creates its tables. Logins, tokens and
 * invitations have a token's hash as their primary key, which is how the code that checks a token
 * finds its row.
 */
import type { Migration } from "@plenvaro/core";

export const IDENTITY_FILE = "identity.sqlite";

/**
 * `memberships_active` covers only rows without `left_at`. A person may therefore have several
 * ended memberships in a workspace, but one active membership at most. Workspaces, invitations and
 * organizations keep their details as JSON, so a new optional field there needs no new column.
 */
export const IDENTITY_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE people (
        id TEXT PRIMARY KEY, email TEXT NOT NULL UNIQUE, name TEXT NOT NULL, identities TEXT NOT NULL,
        created_at TEXT NOT NULL);
      CREATE TABLE person_email_aliases (email TEXT PRIMARY KEY, person_id TEXT NOT NULL);
      CREATE TABLE workspaces (id TEXT PRIMARY KEY, json TEXT NOT NULL);
      CREATE TABLE memberships (
        workspace_id TEXT NOT NULL, person_id TEXT NOT NULL, role TEXT NOT NULL, ranges TEXT NOT NULL,
        joined_at TEXT NOT NULL, left_at TEXT);
      CREATE INDEX memberships_workspace ON memberships (workspace_id);
      CREATE UNIQUE INDEX memberships_active ON memberships (person_id, workspace_id) WHERE left_at IS NULL;
      CREATE TABLE invitations (
        hash TEXT PRIMARY KEY, id TEXT NOT NULL UNIQUE, workspace_id TEXT NOT NULL, json TEXT NOT NULL);
      CREATE TABLE logins (
        hash TEXT PRIMARY KEY, person_id TEXT NOT NULL, expires_at TEXT NOT NULL, used INTEGER NOT NULL) WITHOUT ROWID;
      CREATE TABLE tokens (
        hash TEXT PRIMARY KEY, kind TEXT NOT NULL, person_id TEXT NOT NULL, workspace_id TEXT NOT NULL,
        expires_at TEXT, revoked INTEGER NOT NULL) WITHOUT ROWID;
      CREATE INDEX tokens_holder ON tokens (person_id, workspace_id);
      CREATE TABLE organizations (id TEXT PRIMARY KEY, json TEXT NOT NULL);`,
  },
];
