import type { DatabaseSync } from "node:sqlite";
import { isAsyncFunction, isPromise } from "node:util/types";
import type { SqlParameter, SqlRow } from "./sql-driver.ts";
import { SqlDriverError } from "./sql-error.ts";
import { countPlaceholders } from "./sql-text.ts";

/** SQL without waiting, on one SQLite connection. */
export interface SyncDb {
  exec(text: string): void;
  prepare<Row = SqlRow>(text: string): SyncStatement<Row>;
  /** Runs `fn` at once. Inside another transaction it is a part of that one, which can fail alone. */
  transaction<T>(fn: () => T): T;
}

export interface SyncStatement<Row = SqlRow> {
  run: (...parameters: SqlParameter[]) => { changes: number };
  get: (...parameters: SqlParameter[]) => Row | undefined;
  all: (...parameters: SqlParameter[]) => Row[];
}

/** The connections on which an asynchronous transaction runs, each with that transaction. */
const holders = new WeakMap<DatabaseSync, object>();

/** The connections on which a synchronous transaction was begun. */
const begun = new WeakSet<DatabaseSync>();

/** Reserves the connection for one transaction. `undefined` releases it. */
export function holdConnection(connection: DatabaseSync, transaction: object | undefined): void {
  if (transaction) holders.set(connection, transaction);
  else holders.delete(connection);
}

/** The connection as everybody uses it, or, given an asynchronous transaction, as that one does. */
export function syncDbFromSqliteConnection(connection: DatabaseSync, transaction?: object): SyncDb {
  const use: Use = (work) => {
    // A connection has one transaction: a write that slipped in would vanish if the other's author rolls back.
    if (holders.get(connection) !== transaction) {
      const reason = transaction ? "This transaction has ended" : "Another transaction is running on this connection";
      throw new SqlDriverError(`${reason}.`, "conflict");
    }
    // As when the disk is full. What came next would be kept, even if the transaction is then rolled back.
    if ((transaction || begun.has(connection)) && !connection.isTransaction) {
      throw new SqlDriverError("An earlier failure has ended this transaction.", "backend_error");
    }
    return reportingFailures(work);
  };
  const exec = (text: string): void => use(() => connection.exec(text));

  return {
    exec,
    prepare: <Row>(text: string) => syncStatement<Row>(connection, text, use),
    transaction: (fn) => {
      if (isAsyncFunction(fn)) throw asynchronousCallback();
      const nested = connection.isTransaction;
      exec(nested ? "SAVEPOINT nested" : "BEGIN IMMEDIATE");
      if (!nested) begun.add(connection);
      try {
        const result = fn();
        if (isPromise(result)) throw asynchronousCallback();
        exec(nested ? "RELEASE nested" : "COMMIT");
        return result;
      } catch (error) {
        // Some failures, such as a full disk, have ended the transaction already.
        if (connection.isTransaction) exec(nested ? "ROLLBACK TO nested; RELEASE nested" : "ROLLBACK");
        throw error;
      } finally {
        if (!nested) begun.delete(connection);
      }
    },
  };
}

type Use = <T>(work: () => T) => T;

function syncStatement<Row>(connection: DatabaseSync, text: string, use: Use): SyncStatement<Row> {
  const statement = reportingFailures(() => connection.prepare(text));
  const expected = countPlaceholders(text);
  const boundAll = (parameters: SqlParameter[]): SupportedParameter[] => {
    // SQLite would take NULL for those that are missing.
    if (parameters.length !== expected) {
      throw new SqlDriverError(`${expected} parameters wanted, ${parameters.length} given: ${text}`, "invalid_input");
    }
    return parameters.map(bound);
  };
  return {
    run: (...parameters) => use(() => ({ changes: Number(statement.run(...boundAll(parameters)).changes) })),
    // The statement's author vouches for the type of its rows.
    get: (...parameters) => use(() => statement.get(...boundAll(parameters)) as Row | undefined),
    all: (...parameters) => use(() => statement.all(...boundAll(parameters)) as Row[]),
  };
}

type SupportedParameter = Exclude<SqlParameter, boolean>;

/** A plain number would be bound as a real one, and read "1.0" in a text column. */
function bound(parameter: SqlParameter): SupportedParameter {
  if (typeof parameter === "boolean") return parameter ? 1n : 0n;
  return Number.isSafeInteger(parameter) ? BigInt(parameter as number) : parameter;
}

const SQLITE_UNIQUENESS_FAILURES = [1555, 2067, 2579];

function reportingFailures<T>(work: () => T): T {
  try {
    return work();
  } catch (error) {
    if (!(error instanceof Error) || !("errcode" in error)) throw error;
    const code = SQLITE_UNIQUENESS_FAILURES.includes(Number(error.errcode)) ? "conflict" : "backend_error";
    throw new SqlDriverError(error.message, code, { cause: error });
  }
}

function asynchronousCallback(): SqlDriverError {
  return new SqlDriverError("A synchronous transaction can't wait: its callback was asynchronous.", "invalid_input");
}
