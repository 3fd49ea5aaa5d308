import type { DatabaseSync } from "node:sqlite";
import { systemClock, type Clock } from "./clock.ts";
import { migrateSync, type Migration } from "./migrations.ts";
import { RecordsSealer, type AtRestState } from "./records-sealer.ts";
import { RECORDS_SEALED_SPECS } from "./sealed-tables.ts";
import type { SqlRow } from "./sql-driver.ts";
import { openSqliteDriver, SqliteDriver } from "./sqlite-driver.ts";
import { StoredRecords, type FilterColumns } from "./stored-records.ts";
import type { SyncDb, SyncStatement } from "./sync-db.ts";

export interface StoreOptions {
  /** The file. Without one the store lives in memory. */
  dbPath?: string;
  /** An open connection to use instead. Whoever opened it closes it. */
  database?: DatabaseSync;
  clock?: Clock;
  /** 32 bytes. Without a key the records are stored as plain JSON. */
  atRestKey?: Uint8Array;
  /** A commit has reached the disk when it returns. */
  fullSync?: boolean;
}

/** Opens a store's file, brings its schema up to date, and seals what is to be sealed in a file of this name. */
export function openStore(file: string, migrations: readonly Migration[], options: StoreOptions = {}): Store {
  const { dbPath = ":memory:", database, clock = systemClock, atRestKey: key, fullSync } = options;
  const driver = database ? new SqliteDriver(database) : openSqliteDriver({ path: dbPath, fullSync });
  try {
    migrateSync(driver, migrations, clock.now());
    const specs = RECORDS_SEALED_SPECS[file] ?? [];
    const sealer = new RecordsSealer(driver.database, specs, { key, nowMs: () => Date.parse(clock.now()) });
    return new Store(driver, sealer, database === undefined);
  } catch (error) {
    if (!database) driver.closeSync();
    throw error;
  }
}

/** A text with one place for each member of a list has no end of forms, so only so many statements are kept. */
const KEPT_STATEMENTS = 200;

/** An open store file. Everything is done when it returns. */
export class Store implements SyncDb {
  readonly driver: SqliteDriver;
  readonly sealer: RecordsSealer;
  private readonly ownsDatabase: boolean;
  private readonly syncLevel: number;
  private readonly statements = new Map<string, SyncStatement<unknown>>();

  constructor(driver: SqliteDriver, sealer: RecordsSealer, ownsDatabase: boolean) {
    this.driver = driver;
    this.sealer = sealer;
    this.ownsDatabase = ownsDatabase;
    this.syncLevel = this.prepare<{ synchronous: number }>("PRAGMA synchronous").get()?.synchronous ?? 2;
  }

  get database(): DatabaseSync {
    return this.driver.database;
  }

  /** What opening the file found about its key. */
  get atRest(): AtRestState {
    return this.sealer.state;
  }

  /**
   * The JSON records of a table that has the columns `id` and `json`. Its other columns repeat members of the record,
   * to filter by, as `columnsOf` picks them.
   */
  records<Item extends { id: string }, Columns extends FilterColumns>(
    table: string,
    columnsOf: (record: Item) => Columns,
  ): StoredRecords<Item, Columns> {
    return new StoredRecords(this.driver.sync, this.sealer, table, columnsOf);
  }

  exec(text: string): void {
    this.driver.execSync(text);
  }

  /** A text that comes again is not compiled again, so a statement can be prepared where it is used. */
  prepare<Row = SqlRow>(text: string): SyncStatement<Row> {
    let statement = this.statements.get(text);
    if (!statement) {
      statement = this.driver.sync.prepare(text);
      if (this.statements.size === KEPT_STATEMENTS) this.statements.clear();
      this.statements.set(text, statement);
    }
    return statement as SyncStatement<Row>;
  }

  /** Keeps everything that `fn` writes, or nothing when it fails. Inside another transaction it can fail alone. */
  transaction<T>(fn: () => T): T {
    return this.driver.transactionSync(fn);
  }

  /** For a write that can be made again if the power takes it: it doesn't wait for the disk. */
  unsynced<T>(write: () => T): T {
    this.exec("PRAGMA synchronous = NORMAL");
    try {
      return write();
    } finally {
      this.exec(`PRAGMA synchronous = ${this.syncLevel}`);
    }
  }

  /** Waits until the commits so far have reached the disk, for a store that doesn't wait at each. */
  flush(): void {
    this.exec("PRAGMA wal_checkpoint(PASSIVE)");
  }

  /**
   * Seals the records with a new key, and gives the number of rows. Whoever else has the file open has to open it again
   * with that key before they can write.
   */
  rekey(newKey: Uint8Array): number {
    return this.sealer.rekey(newKey);
  }

  close(): void {
    if (this.ownsDatabase) this.driver.closeSync();
  }
}
