/*
 * Checks through the `SyncDb` interface alone that a binding behaves as stores expect. The runner
 * goes through a list of named cases, asks its caller for a database for each, and rethrows the
 * first failure under the case's name. A case drops and creates its own table before it writes, so
 * leftovers from an earlier run don't disturb it. Values are compared strictly, which makes the
 * type a binding returns part of what is checked.
 */
import { isDeepStrictEqual } from "node:util";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { SyncDb } from "./sync-db.ts";

/** One thing that stores rely on. It works on a table of its own, and throws at the first unmet expectation. */
export interface SyncDbCase {
  name: string;
  run: (db: SyncDb) => void;
}

/** Every `SyncDb` has to pass these, whatever binding it stands on. */
export const SYNC_DB_CONTRACT: readonly SyncDbCase[] = [
  {
    name: "scripts of several statements",
    // The insert works only if `exec` went on past the first statement: one that stopped after the
    // DROP would leave no table.
    run: (db) => {
      db.exec(`DROP TABLE IF EXISTS c_multi;
        CREATE TABLE c_multi (id TEXT PRIMARY KEY NOT NULL, n INTEGER NOT NULL) STRICT;
        CREATE INDEX IF NOT EXISTS c_multi_n ON c_multi (n);`);
      db.prepare("INSERT INTO c_multi (id, n) VALUES (?, ?)").run("a", 1);
      expect("多语句 exec", db.prepare("SELECT n FROM c_multi").get()?.n, 1);
    },
  },
  {
    name: "changed rows",
    run: (db) => {
      renew(db, "c_changes", "id TEXT PRIMARY KEY, n INTEGER");
      const insert = db.prepare("INSERT INTO c_changes (id, n) VALUES (?, ?)");
      expect("insert 一行", insert.run("a", 1).changes, 1);
      insert.run("b", 2);
      // The rows now hold 2 and 3, so the delete from 2 upwards has to count both.
      expect("update 两行", db.prepare("UPDATE c_changes SET n = n + 1").run().changes, 2);
      expect("delete 两行", db.prepare("DELETE FROM c_changes WHERE n >= ?").run(2).changes, 2);
    },
  },
  {
    name: "ordered rows",
    run: (db) => {
      renew(db, "c_all", "id TEXT PRIMARY KEY, n INTEGER");
      const insert = db.prepare("INSERT INTO c_all (id, n) VALUES (?, ?)");
      // Stored in the opposite order to the one expected, so that rows returned as they were
      // inserted fail the check.
      insert.run("b", 2);
      insert.run("a", 1);
      const rows = db.prepare("SELECT id, n FROM c_all ORDER BY n").all();
      expect(
        "all 的顺序",
        rows.map((row) => row.id),
        ["a", "b"],
      );
      expect("all 的列值", rows[0]?.n, 1);
    },
  },
  {
    name: "reused statements",
    run: (db) => {
      renew(db, "c_reuse", "id TEXT PRIMARY KEY, n INTEGER");
      const insert = db.prepare("INSERT INTO c_reuse (id, n) VALUES (?, ?)");
      for (let n = 0; n < 5; n += 1) insert.run(`k${n}`, n);
      const select = db.prepare("SELECT n FROM c_reuse WHERE id = ?");
      // The second lookup has to give 1, not the 3 of the first: neither the parameter nor the
      // result may stick to the statement.
      expect("第一次查", select.get("k3")?.n, 3);
      expect("同一条语句再查一次", select.get("k1")?.n, 1);
    },
  },
  {
    name: "NULL",
    run: (db) => {
      renew(db, "c_null", "id TEXT PRIMARY KEY, note TEXT");
      db.prepare("INSERT INTO c_null (id, note) VALUES (?, ?)").run("a", null);
      // A missing row or column would give undefined here, which the strict comparison tells apart
      // from null.
      expect("NULL 读回来要是 null", db.prepare("SELECT note FROM c_null WHERE id = ?").get("a")?.note, null);
    },
  },
  {
    name: "rolled-back transaction",
    run: (db) => {
      renew(db, "c_tx", "id TEXT PRIMARY KEY");
      const insert = db.prepare("INSERT INTO c_tx (id) VALUES (?)");
      insert.run("kept");
      const failure = new Error("from the callback");
      const raised = raisedBy(() =>
        db.transaction(() => {
          // This statement was prepared before the transaction began, and its write must be undone
          // all the same.
          insert.run("rolled-back");
          throw failure;
        }),
      );
      // Compared by identity, so a wrapped or copied error fails even when its message is the
      // same.
      expect("transaction 里的错要原样抛出来", raised === failure, true);
      expect("回滚之后只剩事务之前那一行", db.prepare("SELECT COUNT(*) AS n FROM c_tx").get()?.n, 1);
    },
  },
  {
    name: "committed transaction",
    run: (db) => {
      renew(db, "c_tx_ok", "id TEXT PRIMARY KEY");
      const answer = db.transaction(() => {
        db.prepare("INSERT INTO c_tx_ok (id) VALUES (?)").run("a");
        return "done";
      });
      expect("transaction 的返回值", answer, "done");
      expect("提交了", db.prepare("SELECT COUNT(*) AS n FROM c_tx_ok").get()?.n, 1);
    },
  },
  {
    name: "partial unique index",
    run: (db) => {
      renew(db, "c_uniq", "id TEXT PRIMARY KEY, ref TEXT");
      // The index leaves out rows whose `ref` is NULL, so uniqueness binds only those that have
      // one.
      db.exec("CREATE UNIQUE INDEX IF NOT EXISTS c_uniq_ref ON c_uniq (ref) WHERE ref IS NOT NULL;");
      const insert = db.prepare("INSERT INTO c_uniq (id, ref) VALUES (?, ?)");
      insert.run("a", "order-1");
      const raised = raisedBy(() => insert.run("b", "order-1"));
      // Any error will do here; its class and code aren't looked at.
      expect("同一个 source_ref 第二次入账要抛", raised !== undefined, true);
    },
  },
  {
    name: "upsert",
    run: (db) => {
      renew(db, "c_upsert", "k TEXT PRIMARY KEY, v TEXT");
      const put = db.prepare("INSERT INTO c_upsert (k, v) VALUES (?, ?) ON CONFLICT(k) DO UPDATE SET v = excluded.v");
      put.run("a", "one");
      put.run("a", "two");
      expect("upsert 覆盖", db.prepare("SELECT v FROM c_upsert WHERE k = ?").get("a")?.v, "two");
    },
  },
  {
    name: "counted keys",
    run: (db) => {
      // Dropping an AUTOINCREMENT table also drops its counter, so the keys start at 1 again on a
      // database used before.
      db.exec(`DROP TABLE IF EXISTS c_auto;
        CREATE TABLE c_auto (id INTEGER PRIMARY KEY AUTOINCREMENT, v TEXT NOT NULL);`);
      const insert = db.prepare("INSERT INTO c_auto (v) VALUES (?)");
      insert.run("a");
      insert.run("b");
      const rows = db.prepare("SELECT id FROM c_auto ORDER BY id").all();
      expect(
        "自增主键",
        rows.map((row) => row.id),
        [1, 2],
      );
    },
  },
  {
    name: "clamped arithmetic",
    run: (db) => {
      renew(db, "c_agg", "id TEXT PRIMARY KEY, remaining REAL");
      const insert = db.prepare("INSERT INTO c_agg (id, remaining) VALUES (?, ?)");
      insert.run("a", 5);
      insert.run("b", 3);
      // With two arguments MAX is SQLite's scalar function, not the aggregate: 5 - 9 is -4, which
      // becomes 0, and the sum is then 0 + 3 = 3.
      db.prepare("UPDATE c_agg SET remaining = MAX(0, remaining - ?) WHERE id = ?").run(9, "a");
      expect("扣不成负数", db.prepare("SELECT SUM(remaining) AS s FROM c_agg").get()?.s, 3);
    },
  },
];

/** Runs every case on a fresh database, and stops at the first that fails. */
export function runSyncDbContract(open: () => SyncDb): void {
  for (const { name, run } of SYNC_DB_CONTRACT) {
    try {
      // `open` is called once for each case, and what it returns isn't closed here, so closing is
      // up to the caller.
      run(open());
    } catch (error) {
      throw new Error(`[${name}] ${messageOf(error)}`, { cause: error });
    }
  }
}

/**
 * The table and its columns go into the SQL as they are, so they have to be constants of this
 * code.
 */
function renew(db: SyncDb, table: string, columns: string): void {
  db.exec(`DROP TABLE IF EXISTS ${table}; CREATE TABLE ${table} (${columns});`);
}

/**
 * Strict about types: 1 doesn't equal "1" or 1n. Arrays are compared by their members.
 */
function expect(label: string, actual: unknown, expected: unknown): void {
  if (isDeepStrictEqual(actual, expected)) return;
  // `JSON.stringify` gives undefined for undefined, hence the word in its place.
  throw new Error(`${label}: ${JSON.stringify(expected)} expected, ${JSON.stringify(actual) ?? "nothing"} found`);
}

/**
 * Hands back the very object that was thrown, for a check by identity, or undefined when the work
 * succeeded.
 */
function raisedBy(work: () => void): unknown {
  try {
    work();
  } catch (error) {
    return error;
  }
  return undefined;
}
