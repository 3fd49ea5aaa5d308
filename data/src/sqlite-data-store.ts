import { openSqliteDriver, type Clock, type SqliteDriver } from "@plenvaro/core";
import type { CollectionDefinition } from "./collection.ts";
import { DATA_KEY_ENV, parseDataKey } from "./data-key.ts";
import { SqlDataStore } from "./sql-data-store.ts";
import type { Tombstone } from "./subject-keys.ts";
import { SubjectKeyring } from "./subject-keyring.ts";

export interface SqliteDataStoreOptions {
  dbPath: string;
  clock: Clock;
  env?: NodeJS.ProcessEnv;
  collections?: readonly CollectionDefinition[];
}

/** The data store on a file of its own, ready at once. Its keys also seal what other stores keep about a subject. */
export class SqliteDataStore extends SqlDataStore {
  declare readonly keyring: SubjectKeyring;
  private readonly sqlite: SqliteDriver;

  constructor({ dbPath, clock, env = process.env, collections = [] }: SqliteDataStoreOptions) {
    const rootKey = parseDataKey(env[DATA_KEY_ENV]);
    // What a new key seals is written to other files: a power cut must not take the key and leave those.
    const driver = openSqliteDriver({ path: dbPath, fullSync: true });
    super(driver, clock, new SubjectKeyring(driver, { rootKey, clock }));
    this.sqlite = driver;
    for (const definition of collections) this.register(definition);
  }

  register(definition: CollectionDefinition): this {
    this.sqlite.execSync(this.define(definition));
    return this;
  }

  tombstones(): Tombstone[] {
    return this.keyring.tombstones();
  }

  close(): void {
    this.sqlite.closeSync();
  }
}
