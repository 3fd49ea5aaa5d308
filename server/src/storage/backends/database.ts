import { createHash } from "node:crypto";
import type { RawCipher } from "@plenvaro/blob";
import { openSqliteDriver, type SqlDriver } from "@plenvaro/core";
import { openPostgresDriver } from "@plenvaro/core/sql";
import { SqlDataStore } from "@plenvaro/data";
import type { Server } from "../../assembly/server.ts";

/** A schema of its own, so that the database can hold other things, and no table of those is ever touched. */
export const SCHEMA = "plenvaro";

export type DatabasePlace = { url: string } | { path: string };

/** The data store, open. */
export interface Database {
  driver: SqlDriver;
  records: SqlDataStore;
}

export async function openDatabase(
  place: DatabasePlace,
  { clock, env, features }: Pick<Server, "clock" | "env" | "features">,
): Promise<Database> {
  // What a new key seals is written elsewhere: a power cut must not take the key and leave that.
  const driver =
    "url" in place
      ? await openPostgresDriver({ url: place.url, schema: SCHEMA })
      : openSqliteDriver({ path: place.path, fullSync: true });
  try {
    const collections = features.flatMap((feature) => feature.collections ?? []);
    return { driver, records: await SqlDataStore.open({ driver, clock, env, collections }) };
  } catch (error) {
    await driver.close();
    throw error;
  }
}

/** A key's id outlives the key in its tombstone, so it names the brand, and not who was erased. */
export function keyIdOf(storedSubject: string): string {
  const [workspace_id] = storedSubject.split("/", 1);
  return `${workspace_id}/${createHash("sha256").update(storedSubject).digest("hex")}`;
}

/** Opens the data store only for a blob that is about somebody. */
export function cipherOver(database: () => Promise<Database>): RawCipher {
  return {
    seal: async (subject, bytes) => (await database()).records.keyring.seal(keyIdOf(subject), bytes),
    open: async (subject, sealed) => (await database()).records.keyring.open(keyIdOf(subject), sealed),
  };
}
