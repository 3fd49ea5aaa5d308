import type { SqlDriver } from "./sql-driver.ts";
import { SqlDriverError } from "./sql-error.ts";
import type { SyncDb } from "./sync-db.ts";

/** A step of a store's schema. A released one never changes: what comes later is a step of its own. */
export interface Migration {
  version: number;
  sql: string;
}

export interface MigrationOptions {
  /** Where the applied versions are noted. */
  table?: string;
}

const MIGRATIONS_TABLE = "_migrations";

/** Applies what is not recorded yet, in the order of the versions, and gives the versions it applied. */
export async function migrate(
  driver: SqlDriver,
  migrations: readonly Migration[],
  at: string,
  { table = MIGRATIONS_TABLE }: MigrationOptions = {},
): Promise<number[]> {
  const versions = await recordedVersions(driver, table);
  const applied: number[] = [];
  for (const { version, sql } of pendingOf(migrations, versions)) {
    const isNew = await driver.transaction(async (executor) => {
      const { changes } = await executor.prepare(recordSql(table)).run(version, at);
      if (changes > 0) await executor.exec(sql);
      return changes > 0;
    });
    if (isNew) applied.push(version);
  }
  return applied;
}

/** The same, at once. */
export function migrateSync(
  { sync }: { sync: SyncDb },
  migrations: readonly Migration[],
  at: string,
  { table = MIGRATIONS_TABLE }: MigrationOptions = {},
): number[] {
  sync.exec(tableSql(table));
  const versions = sync.prepare<{ version: number }>(versionsSql(table)).all();
  return pendingOf(migrations, versions)
    .filter(({ version, sql }) =>
      sync.transaction(() => {
        const { changes } = sync.prepare(recordSql(table)).run(version, at);
        if (changes > 0) sync.exec(sql);
        return changes > 0;
      }),
    )
    .map(({ version }) => version);
}

/** The highest applied version, 0 when there is none. */
export async function schemaVersion(
  driver: SqlDriver,
  { table = MIGRATIONS_TABLE }: MigrationOptions = {},
): Promise<number> {
  const versions = await recordedVersions(driver, table);
  return Math.max(0, ...versions.map(({ version }) => Number(version)));
}

async function recordedVersions(driver: SqlDriver, table: string): Promise<{ version: number }[]> {
  await driver.exec(tableSql(table));
  return driver.prepare<{ version: number }>(versionsSql(table)).all();
}

function pendingOf(migrations: readonly Migration[], recorded: { version: number }[]): Migration[] {
  const applied = new Set(recorded.map(({ version }) => Number(version)));
  const ordered = migrations.toSorted((a, b) => a.version - b.version);
  const twice = ordered.find(({ version }, index) => version === ordered[index + 1]?.version);
  if (twice) throw new SqlDriverError(`Two migrations have the version ${twice.version}.`, "invalid_input");
  return ordered.filter(({ version }) => !applied.has(version));
}

function tableSql(table: string): string {
  return `CREATE TABLE IF NOT EXISTS "${table}" (version INTEGER PRIMARY KEY, applied_at TEXT NOT NULL)`;
}

function versionsSql(table: string): string {
  return `SELECT version FROM "${table}"`;
}

/** Changes nothing when another process has applied the version in the meantime. */
function recordSql(table: string): string {
  return `INSERT INTO "${table}" (version, applied_at) VALUES (?, ?) ON CONFLICT (version) DO NOTHING`;
}
