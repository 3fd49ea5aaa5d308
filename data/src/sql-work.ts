import type { SqlExecutor, SqlParameter, SyncDb } from "@plenvaro/core";

/**
 * Database work that is written once. Each statement is yielded, and its rows come back: at once from SQLite, after a
 * wait from PostgreSQL.
 */
export type SqlWork<T> = Generator<Query, T, unknown[]>;

interface Query {
  text: string;
  parameters: SqlParameter[];
}

/** The rows of a statement: `yield*` it, as one would await it. */
export function* query<Row>(text: string, ...parameters: SqlParameter[]): SqlWork<Row[]> {
  // The statement's author vouches for the type of its rows.
  return (yield { text, parameters }) as Row[];
}

export function runAtOnce<T>(db: SyncDb, work: SqlWork<T>): T {
  let step = work.next([]);
  while (!step.done) {
    const { text, parameters } = step.value;
    step = work.next(db.prepare(text).all(...parameters));
  }
  return step.value;
}

export async function runWaiting<T>(executor: SqlExecutor, work: SqlWork<T>): Promise<T> {
  let step = work.next([]);
  while (!step.done) {
    const { text, parameters } = step.value;
    step = work.next(await executor.prepare(text).all(...parameters));
  }
  return step.value;
}
