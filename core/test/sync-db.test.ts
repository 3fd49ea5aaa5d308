import assert from "node:assert/strict";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { syncDbFromSqliteConnection, type SqlRow, type SyncDb, type SyncStatement } from "../src/index.ts";
import { runSyncDbContract } from "../src/sql.ts";

const open = (): SyncDb => syncDbFromSqliteConnection(new DatabaseSync(":memory:"));

test("SQLite's own connection meets the contract", () => runSyncDbContract(open));

test("the contract finds the faults of other bindings", () => {
  const faults: [name: string, broken: (db: SyncDb) => Partial<SyncDb>][] = [
    [
      "changed rows",
      (db) => withStatements(db, ({ run }) => ({ run: (...values) => ({ changes: run(...values).changes + 1 }) })),
    ],
    ["NULL", (db) => withStatements(db, ({ get }) => ({ get: (...values) => withoutNulls(get(...values)) }))],
    ["rolled-back transaction", (db) => ({ transaction: (fn) => wrappingErrors(() => db.transaction(fn)) })],
  ];
  for (const [name, broken] of faults) {
    const openBroken = (): SyncDb => {
      const db = open();
      return { ...db, ...broken(db) };
    };
    assert.throws(() => runSyncDbContract(openBroken), new RegExp(`^Error: \\[${name}\\] `));
  }
});

function withStatements(db: SyncDb, alter: (statement: SyncStatement) => Partial<SyncStatement>): Partial<SyncDb> {
  const prepare = (text: string): SyncStatement => {
    const statement = db.prepare(text);
    return { ...statement, ...alter(statement) };
  };
  return { prepare: prepare as SyncDb["prepare"] };
}

function withoutNulls(row: SqlRow | undefined): SqlRow {
  return Object.fromEntries(Object.entries(row ?? {}).filter(([, value]) => value !== null));
}

function wrappingErrors<T>(work: () => T): T {
  try {
    return work();
  } catch (error) {
    throw new Error("wrapped", { cause: error });
  }
}

test("nothing is kept of a transaction that a full disk has ended", () => {
  const db = open();
  db.exec("CREATE TABLE notes (text TEXT); PRAGMA max_page_count = 8");
  const add = db.prepare("INSERT INTO notes (text) VALUES (?)");
  const carryingOn = (): void => {
    assert.throws(() => db.transaction(() => add.run("x".repeat(100_000))), /full/);
    add.run("later");
  };
  assert.throws(() => db.transaction(carryingOn), { code: "backend_error" });
  assert.deepEqual(db.prepare("SELECT * FROM notes").all(), []);
  add.run("next");
  assert.equal(db.prepare("SELECT text FROM notes").get()?.text, "next");
});

test("a transaction inside another can fail alone", () => {
  const db = open();
  db.exec("CREATE TABLE notes (id TEXT)");
  const add = (id: string): unknown => db.prepare("INSERT INTO notes (id) VALUES (?)").run(id);
  db.transaction(() => {
    add("outer");
    assert.throws(() =>
      db.transaction(() => {
        add("inner");
        throw new Error("inner only");
      }),
    );
    db.transaction(() => add("second"));
  });
  assert.throws(() => db.transaction(async () => add("later")), { code: "invalid_input" });
  assert.throws(() => db.transaction(() => Promise.resolve(add("later"))), { code: "invalid_input" });
  assert.deepEqual(
    db
      .prepare("SELECT id FROM notes")
      .all()
      .map((row) => row.id),
    ["outer", "second"],
  );
});
