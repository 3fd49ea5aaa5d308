/*
 * Carries records between the data store and a SQLite file. Both fetching functions end in
 * `writeFile` and give false when they wrote nothing; one works on a running server through
 * `Backends`, the other on a stopped one. `replaceRecords` goes the opposite way and puts a file's
 * records into the backend in use.
 */
import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { openJsonFile, openSqliteDriver, systemClock, type SqlExecutor } from "@plenvaro/core";
import { openPostgresDriver } from "@plenvaro/core/sql";
import type { StoppedServer } from "../../assembly/feature.ts";
import { createSecretStore, SECRETS_FILE } from "../../secrets/secret-store.ts";
import { DATABASE_URL_ENV, STATE_FILE } from "../files.ts";
import type { Backends } from "./backends.ts";
import { clearRecords, copyRecords } from "./copy-records.ts";
import { openDatabase, SCHEMA } from "./database.ts";
import { STATE_FORM } from "./storage-state.ts";

/** Writes a data store that lies in PostgreSQL as a new SQLite file. False for one in the data directory. */
export async function fetchRecords(backends: Backends, path: string): Promise<boolean> {
  if (backends.databaseUrl === undefined) return false;
  await backends.withoutWrites(async (inUse) => writeFile((await inUse.database()).driver, path));
  return true;
}

/** Through the bare driver: opening it as a data store would migrate it. */
export async function fetchRecordsBeforeStart(stopped: StoppedServer, path: string): Promise<boolean> {
  // A URL in the environment wins over the saved one, and a blank one counts as unset.
  const url = stopped.env[DATABASE_URL_ENV]?.trim() || savedUrl(stopped, `${path}.secrets`);
  if (!url) return false;
  const driver = await openPostgresDriver({ url, schema: SCHEMA });
  try {
    // `to_regclass` gives NULL for a table that isn't there, so a schema that was never set up
    // yields no row: no file is written, and the answer is false.
    const isSetUp = await driver.prepare("SELECT 1 WHERE to_regclass('_subject_keys') IS NOT NULL").get();
    if (isSetUp) await writeFile(driver, path);
    return isSetUp !== undefined;
  } finally {
    await driver.close();
  }
}

export function replaceRecords(backends: Backends, path: string): Promise<void> {
  return backends.withoutWrites(async (inUse) => {
    const { driver } = await inUse.database();
    const source = openSqliteDriver({ path });
    try {
      // Clearing and copying share one transaction, so a copy that fails leaves the old records in
      // place.
      await driver.transaction(async (target) => {
        await clearRecords(target);
        await copyRecords(source, target);
      });
    } finally {
      await source.close();
    }
  });
}

async function writeFile(source: SqlExecutor, path: string): Promise<void> {
  // No features are needed: `copyRecords` creates the collection tables itself, and opening the
  // store brings the key tables that it expects.
  const { driver } = await openDatabase({ path }, { clock: systemClock, env: {}, features: [] });
  try {
    await driver.transaction((target) => copyRecords(source, target));
  } finally {
    await driver.close();
  }
}

/** Read from a copy of the secret store, since opening that migrates it. */
function savedUrl({ dataDir, secretsKey, clock, report }: StoppedServer, dbPath: string): string | undefined {
  const { in_use } = openJsonFile(join(dataDir, STATE_FILE), STATE_FORM, { report }).read();
  if (in_use === undefined || !existsSync(join(dataDir, SECRETS_FILE))) return undefined;
  using original = new DatabaseSync(join(dataDir, SECRETS_FILE), { readOnly: true });
  // VACUUM INTO refuses a file that already has content, so the copy has to be deleted at the end
  // for a later call to use the same path.
  original.prepare("VACUUM INTO ?").run(dbPath);
  const secrets = createSecretStore({ dbPath, clock, key: secretsKey });
  try {
    return secrets.get(in_use)?.database_url;
  } finally {
    secrets.close();
    rmSync(dbPath);
  }
}
