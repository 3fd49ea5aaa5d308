import { closeSync, existsSync, openSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";
import type { SqlDriver, SqlExecutor, SqlParameter, SqlRow, SqlStatement } from "./sql-driver.ts";
import { SqlDriverError } from "./sql-error.ts";
import { holdConnection, syncDbFromSqliteConnection, type SyncDb, type SyncStatement } from "./sync-db.ts";
import { assertOutsideTransaction, runInTransaction } from "./transaction-scope.ts";

export interface SqliteDriverOptions {
  /** A file, or ":memory:". */
  path: string;
  /** A commit has reached the disk when it returns. Otherwise the last ones can be lost with the power, never torn. */
  fullSync?: boolean;
}

const BUSY_TIMEOUT_MS = 5_000;
const BUSY_PAUSE_MS = 10;
const SQLITE_BUSY = 5;

export function openSqliteDriver(options: SqliteDriverOptions): SqliteDriver {
  try {
    return new SqliteDriver(openSqliteConnection(options));
  } catch (cause) {
    throw new SqlDriverError(`cannot open ${options.path}: ${(cause as Error).message}`, "backend_error", { cause });
  }
}

function openSqliteConnection({ path, fullSync = false }: SqliteDriverOptions): DatabaseSync {
  // SQLite gives the files beside it the mode of the database. One that is there already isn't touched: closing it would
  // drop the locks that other connections of this process have on it.
  if (path !== ":memory:" && !existsSync(path)) closeSync(openSync(path, "a", 0o600));
  const connection = new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS });
  try {
    useWriteAheadLog(connection);
    connection.exec(`
      PRAGMA synchronous = ${fullSync ? "FULL" : "NORMAL"};
      PRAGMA secure_delete = ON;`);
    return connection;
  } catch (error) {
    connection.close();
    throw error;
  }
}

/** Of two processes that switch a new file over at once, SQLite refuses one without waiting out the busy time-out. */
function useWriteAheadLog(connection: DatabaseSync): void {
  const deadline = performance.now() + BUSY_TIMEOUT_MS;
  for (;;) {
    try {
      return connection.exec("PRAGMA journal_mode = WAL");
    } catch (error) {
      if ((error as { errcode?: number }).errcode !== SQLITE_BUSY || performance.now() > deadline) throw error;
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, BUSY_PAUSE_MS);
  }
}

/** A statement that can be run with and without waiting. */
export interface SqliteStatement<Row = SqlRow> extends SqlStatement<Row> {
  runSync(...parameters: SqlParameter[]): { changes: number };
  getSync(...parameters: SqlParameter[]): Row | undefined;
  allSync(...parameters: SqlParameter[]): Row[];
}

export class SqliteDriver implements SqlDriver {
  readonly dialect = "sqlite";
  readonly database: DatabaseSync;
  /** The same connection, for code that never waits. */
  readonly sync: SyncDb;
  /** Settles with the asynchronous transaction that has the connection. */
  private running: Promise<void> | undefined;

  constructor(database: DatabaseSync) {
    this.database = database;
    this.sync = syncDbFromSqliteConnection(database);
  }

  execSync(text: string): void {
    this.sync.exec(text);
  }

  prepareSync<Row = SqlRow>(text: string): SqliteStatement<Row> {
    const statement = this.sync.prepare<Row>(text);
    return {
      ...asynchronous(statement, (work) => this.whenFree(work)),
      runSync: statement.run,
      getSync: statement.get,
      allSync: statement.all,
    };
  }

  transactionSync<T>(fn: () => T): T {
    return this.sync.transaction(fn);
  }

  closeSync(): void {
    if (this.database.isOpen) this.database.close();
  }

  async exec(text: string): Promise<void> {
    await this.whenFree(() => this.execSync(text));
  }

  prepare<Row = SqlRow>(text: string): SqlStatement<Row> {
    return this.prepareSync<Row>(text);
  }

  async transaction<T>(fn: (executor: SqlExecutor) => Promise<T>): Promise<T> {
    const { promise: ended, resolve: end } = Promise.withResolvers<void>();
    const transaction = {};
    await this.whenFree(() => {
      this.sync.exec("BEGIN IMMEDIATE");
      this.running = ended;
      holdConnection(this.database, transaction);
    });
    const db = syncDbFromSqliteConnection(this.database, transaction);
    try {
      const result = await runInTransaction(this, () => fn(executorOn(db)));
      db.exec("COMMIT");
      return result;
    } catch (error) {
      // Some failures, such as a full disk, have ended the transaction already.
      if (this.database.isOpen && this.database.isTransaction) db.exec("ROLLBACK");
      throw error;
    } finally {
      holdConnection(this.database, undefined);
      this.running = undefined;
      end();
    }
  }

  async close(): Promise<void> {
    await this.whenFree(() => this.closeSync());
  }

  /** Does the work at once, or as soon as no asynchronous transaction has the connection. */
  private async whenFree<T>(work: () => T): Promise<T> {
    while (this.running) {
      assertOutsideTransaction(this);
      await this.running;
    }
    return work();
  }
}

type Schedule = <T>(work: () => T) => Promise<T>;

function executorOn(db: SyncDb): SqlExecutor {
  return {
    dialect: "sqlite",
    prepare: (text) => asynchronous(db.prepare(text), async (work) => work()),
    exec: async (text) => db.exec(text),
  };
}

function asynchronous<Row>(statement: SyncStatement<Row>, schedule: Schedule): SqlStatement<Row> {
  return {
    run: (...parameters) => schedule(() => statement.run(...parameters)),
    get: (...parameters) => schedule(() => statement.get(...parameters)),
    all: (...parameters) => schedule(() => statement.all(...parameters)),
  };
}
