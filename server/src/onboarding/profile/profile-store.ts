/*
 * Keeps each brand's profile as one JSON text in a database shared by all brands, beside the marks
 * for settlements that have run and wizards that were finished. The store prepares its statements
 * as it is created, so the migrations must have made the tables by then. The schema knows nothing
 * of a profile's fields: a new one needs no new column.
 */
import type { Migration, Store } from "@plenvaro/core";
import type { StoredProfile } from "./records.ts";

export const PROFILES_FILE = "profiles.db";

export const PROFILES_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE brand_profiles (workspace_id TEXT PRIMARY KEY, json TEXT NOT NULL);

      -- The profiles as they were before a settlement changed them.
      CREATE TABLE brand_profile_backups (
        tag TEXT NOT NULL,
        at TEXT NOT NULL,
        workspace_id TEXT NOT NULL,
        json TEXT NOT NULL
      );

      CREATE TABLE brand_profile_settlements (key TEXT PRIMARY KEY, at TEXT NOT NULL);

      CREATE TABLE onboarding_completions (workspace_id TEXT PRIMARY KEY, at TEXT NOT NULL);

      -- An English form belongs to one wording of a fact: when the fact changes, it has none.
      CREATE TABLE company_locales (
        workspace_id TEXT NOT NULL,
        fact TEXT NOT NULL,
        source TEXT NOT NULL,
        suggested TEXT,
        confirmed TEXT,
        PRIMARY KEY (workspace_id, fact, source)
      );
    `,
  },
];

/** The profiles of all brands. */
export interface ProfileStore {
  /**
   * Parses the text anew on each call, so a caller may change the answer without touching what is
   * stored.
   */
  get(workspace_id: string): StoredProfile | undefined;
  /** Replaces the whole record. */
  put(workspace_id: string, profile: StoredProfile): void;
  /** Whether the one-time settlement of this key has run. */
  migrated(key: string): boolean;
  /**
   * When the settlement was first marked, or undefined if it wasn't.
   */
  migratedAt(key: string): string | undefined;
  markMigrated(key: string, at: string): void;
  /** Whether the brand has finished the wizard. */
  completed(workspace_id: string): boolean;
  markCompleted(workspace_id: string, at: string): void;
  /**
   * Copies every profile as it stands, so it has to run before the change it guards against. A
   * repeated tag adds a second set of rows.
   */
  backup(tag: string, at: string): void;
}

export function createProfileStore(store: Store): ProfileStore {
  const get = store.prepare<{ json: string }>("SELECT json FROM brand_profiles WHERE workspace_id = ?");
  const put = store.prepare("INSERT OR REPLACE INTO brand_profiles (workspace_id, json) VALUES (?, ?)");
  const settlement = store.prepare<{ at: string }>("SELECT at FROM brand_profile_settlements WHERE key = ?");
  // A second mark is ignored, which keeps the first time.
  const markMigrated = store.prepare("INSERT OR IGNORE INTO brand_profile_settlements (key, at) VALUES (?, ?)");
  const completion = store.prepare("SELECT at FROM onboarding_completions WHERE workspace_id = ?");
  const markCompleted = store.prepare("INSERT OR IGNORE INTO onboarding_completions (workspace_id, at) VALUES (?, ?)");
  // Fills the columns by position: tag, at, workspace_id, json.
  const backup = store.prepare("INSERT INTO brand_profile_backups SELECT ?, ?, workspace_id, json FROM brand_profiles");
  const migratedAt = (key: string) => settlement.get(key)?.at;
  return {
    get(workspace_id) {
      const row = get.get(workspace_id);
      return row && (JSON.parse(row.json) as StoredProfile);
    },
    // `JSON.stringify` leaves out members that are undefined, so setting a field to undefined is
    // how a writer removes it.
    put: (workspace_id, profile) => void put.run(workspace_id, JSON.stringify(profile)),
    migrated: (key) => migratedAt(key) !== undefined,
    migratedAt,
    markMigrated: (key, at) => void markMigrated.run(key, at),
    completed: (workspace_id) => completion.get(workspace_id) !== undefined,
    markCompleted: (workspace_id, at) => void markCompleted.run(workspace_id, at),
    backup: (tag, at) => void backup.run(tag, at),
  };
}
