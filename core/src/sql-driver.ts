export type SqlDialect = "sqlite" | "postgres";

/** What a column holds when it is read. */
export type SqlValue = null | number | bigint | string | Uint8Array;

/** What can stand for a `?`. A boolean is stored as 1 or 0. */
export type SqlParameter = SqlValue | boolean;

export type SqlRow = Record<string, SqlValue>;

/** A prepared statement. `Row` is what its author knows about the columns that it selects. */
export interface SqlStatement<Row = SqlRow> {
  run(...parameters: SqlParameter[]): Promise<{ changes: number }>;
  get(...parameters: SqlParameter[]): Promise<Row | undefined>;
  all(...parameters: SqlParameter[]): Promise<Row[]>;
}

/** Runs SQL, which is written once, in SQLite's dialect, with `?` for the parameters. */
export interface SqlExecutor {
  readonly dialect: SqlDialect;
  prepare<Row = SqlRow>(text: string): SqlStatement<Row>;
  /** Runs the statements of a script, one after another. */
  exec(text: string): Promise<void>;
}

export interface SqlDriver extends SqlExecutor {
  /**
   * Everything that goes through the given executor is kept together, or not at all when `fn` fails. On PostgreSQL a
   * failed statement ends the transaction, even where `fn` catches the error.
   */
  transaction<T>(fn: (executor: SqlExecutor) => Promise<T>): Promise<T>;
  close(): Promise<void>;
}
