/*
 * Holds the SQLite and PostgreSQL drivers to one behaviour by running the same suite on both, so
 * that SQL written for one means the same on the other. One PostgreSQL server is started for the
 * whole run, and tests keep apart by using different schemas. Within the shared suite the tests
 * use one driver and one notes table in turn, so rows left by an earlier test are still there for
 * the later ones. The tests after it cover what belongs to a single database: waiting writes on
 * SQLite, and simultaneous starts and connection errors on PostgreSQL.
 */
import assert from "node:assert/strict";
import { after, before, describe, test } from "node:test";
import { migrate, openSqliteDriver, schemaVersion, SqlDriverError, type SqlDriver } from "../src/index.ts";
import { columnsQuery, jsonEntries, jsonExtract, openDriver, openPostgresDriver, upsert } from "../src/sql.ts";
import { freePort, startTestPostgres, type TestPostgres } from "./postgres.ts";

let server: TestPostgres;
let url: string;

before(async () => {
  server = await startTestPostgres();
  url = server.url;
});

after(() => server.stop());

/**
 * Each driver is opened through a function because url has no value until the hook above has run,
 * which is after this list is built.
 */
const drivers: { name: string; open: () => Promise<SqlDriver> }[] = [
  { name: "SQLite", open: () => openDriver({ url: ":memory:" }) },
  { name: "PostgreSQL", open: () => openDriver({ url, schema: "house" }) },
];

for (const { name, open } of drivers) {
  describe(`on ${name}`, () => {
    let driver: SqlDriver;

    before(async () => {
      driver = await open();
      // Semicolons and question marks stand in comments, in a quoted name and in strings, where a
      // naive split or placeholder count would break the script. STRICT and BLOB are SQLite's
      // words, so the PostgreSQL driver has to cope with them too.
      await driver.exec(`
        -- A comment with a ; and a ?
        CREATE TABLE notes (id TEXT PRIMARY KEY, "odd;?name" TEXT, size INTEGER, share REAL, done INTEGER, raw BLOB) STRICT;
        /* another; one? */
        INSERT INTO notes (id, "odd;?name") VALUES ('it''s; a ?', '?;');`);
    });
    after(() => driver.close());

    test("placeholders and semicolons count only where they are code", async () => {
      // Of the question marks here, the one after "id =" is the single placeholder. Counting
      // another would ask for more parameters than are given.
      const found = await driver
        .prepare(`SELECT "odd;?name" AS odd, 'a?;' AS text /* ? */ FROM notes WHERE id = ? -- ?`)
        .get("it's; a ?");
      assert.deepEqual({ ...found }, { odd: "?;", text: "a?;" });
    });

    test("values come back as they went in", async () => {
      // 2 ** 40 doesn't fit in 32 bits, so an INTEGER column has to hold 64-bit values on both
      // databases.
      const row = { id: "values", size: 2 ** 40, share: 0.5, done: 1, raw: new Uint8Array([0, 255]) };
      const insert = driver.prepare("INSERT INTO notes (id, size, share, done, raw) VALUES (?, ?, ?, ?, ?)");
      // The boolean goes in as true and is expected back as 1, the value in row.
      assert.deepEqual(await insert.run(row.id, row.size, row.share, true, row.raw), { changes: 1 });
      const stored = await driver.prepare("SELECT id, size, share, done, raw FROM notes WHERE id = ?").get(row.id);
      // Strict deepEqual compares prototypes as well, so the row is spread into a plain object and
      // the bytes are copied into a plain Uint8Array, which a Buffer would not equal.
      assert.deepEqual({ ...stored, raw: new Uint8Array(stored?.raw as Uint8Array) }, row);
      assert.equal(await driver.prepare("SELECT id FROM notes WHERE id = ?").get("nobody"), undefined);
      // PostgreSQL widens the sum of 64-bit integers to numeric, yet a JavaScript number must come
      // back. The row from the setup has a NULL size, which SUM skips.
      assert.equal((await driver.prepare("SELECT SUM(size) AS total FROM notes").get())?.total, 2 ** 40);
      // A number in a text column stays the text of that number.
      await driver.prepare("INSERT INTO notes (id) VALUES (?)").run(7);
      assert.equal((await driver.prepare("SELECT id FROM notes WHERE id = ?").get("7"))?.id, "7");
    });

    test("a missing parameter is refused, not taken for NULL", async () => {
      // The async wrapper turns an error thrown at once into a rejection, so a driver may refuse
      // in either way.
      await assert.rejects(async () => driver.prepare("INSERT INTO notes (id, size) VALUES (?, ?)").run("short"));
    });

    test("the same key twice is a conflict, and an upsert isn't", async () => {
      const put = driver.prepare(upsert("notes", ["id"], ["size"]));
      await put.run("twice", 1);
      await put.run("twice", 2);
      assert.equal((await driver.prepare("SELECT size FROM notes WHERE id = ?").get("twice"))?.size, 2);
      const insert = driver.prepare("INSERT INTO notes (id) VALUES (?)");
      await assert.rejects(insert.run("twice"), { name: "SqlDriverError", code: "conflict" });
      // Wrapped for the same reason as above: prepare itself may throw when the table doesn't
      // exist.
      await assert.rejects(async () => driver.prepare("SELECT nothing FROM nowhere").all(), { code: "backend_error" });
    });

    test("JSON, LIKE, NULL and the order of texts mean the same", async () => {
      await driver.exec("CREATE TABLE cards (id TEXT PRIMARY KEY, scope TEXT)");
      const insert = driver.prepare("INSERT INTO cards (id, scope) VALUES (?, ?)");
      // The brand entry comes second, so a query that looked at the first entry alone would miss
      // it.
      await insert.run("b", JSON.stringify([{ kind: "store", id: "1" }, { kind: "brand" }]));
      await insert.run("a", null);
      await insert.run("B", JSON.stringify([{ kind: "store", id: "2" }]));
      const ids = async (condition: string, ...parameters: string[]): Promise<unknown[]> => {
        const rows = await driver.prepare(`SELECT id FROM cards WHERE ${condition} ORDER BY id`).all(...parameters);
        return rows.map((row) => row.id);
      };
      const { dialect } = driver;
      // The name entry is the alias under which jsonEntries offers each element of the array.
      const kind = jsonExtract(dialect, "entry.value", "kind");
      assert.deepEqual(
        await ids(`EXISTS (SELECT 1 FROM ${jsonEntries(dialect, "scope")} WHERE ${kind} = ?)`, "brand"),
        ["b"],
      );
      // LIKE ignores case as it does in SQLite, while plain LIKE in PostgreSQL would find "b"
      // alone.
      assert.deepEqual(await ids("id LIKE ?", "b%"), ["B", "b"]);
      assert.deepEqual(await ids("scope IS NULL OR id = ?", "b"), ["a", "b"]);
      // Texts are ordered by character code, so "B" (66) comes before "a" (97). A language-aware
      // collation would put "a" first.
      assert.deepEqual(await ids("TRUE"), ["B", "a", "b"]);
      const columns = await driver.prepare(columnsQuery(dialect)).all("cards");
      assert.deepEqual(
        columns.map((column) => column.name),
        ["id", "scope"],
      );
    });

    test("a failed transaction raises the very error, and leaves nothing", async () => {
      const refusal = new TypeError("no");
      const failing = driver.transaction(async (executor) => {
        await executor.exec("INSERT INTO notes (id) VALUES ('lost')");
        throw refusal;
      });
      // Compared by identity: the caller must get its own error object back, not a wrapper around
      // it.
      await assert.rejects(failing, (error) => error === refusal);
      assert.equal(await driver.prepare("SELECT 1 FROM notes WHERE id = 'lost'").get(), undefined);
      const kept = await driver.transaction(async (executor) => {
        await executor.prepare("INSERT INTO notes (id) VALUES (?)").run("kept");
        return "done";
      });
      assert.equal(kept, "done");
      assert.ok(await driver.prepare("SELECT 1 FROM notes WHERE id = 'kept'").get());
    });

    test("inside a transaction the driver itself refuses, instead of waiting for ever", async () => {
      // The callback uses the outer driver instead of the executor it is given. Waiting would
      // never end here, since the query would wait for the transaction and the transaction for the
      // query.
      const misuse = driver.transaction(async () => driver.prepare("SELECT 1 AS one").get());
      await assert.rejects(misuse, { code: "conflict" });
      // The refusal must not leave the driver locked.
      assert.equal((await driver.prepare("SELECT 1 AS one").get())?.one, 1);
    });

    test("migrations run once each, by version, and a failed one leaves nothing", async () => {
      const step = (version: number, sql = `CREATE TABLE step_${version} (id INTEGER PRIMARY KEY)`) => ({
        version,
        sql,
      });
      const at = "2026-01-01T00:00:00.000Z";
      assert.equal(await schemaVersion(driver), 0);
      // Given as 4, 1, 2 and applied as 1, 2, 4.
      assert.deepEqual(await migrate(driver, [step(4), step(1), step(2)], at), [1, 2, 4]);
      // Version 3 still runs although 4 is already in, so what has been applied is judged version
      // by version and not by the highest number.
      assert.deepEqual(await migrate(driver, [step(4), step(1), step(2), step(3)], at), [3]);
      assert.equal(await schemaVersion(driver), 4);
      // The second statement fails because the table exists by then. The first must be undone with
      // it, or the corrected step 5 below could not create the same table.
      const broken = step(5, "CREATE TABLE half (id TEXT); CREATE TABLE half (id TEXT)");
      await assert.rejects(migrate(driver, [broken], at), { code: "backend_error" });
      assert.equal(await schemaVersion(driver), 4);
      assert.deepEqual(await migrate(driver, [step(5, "CREATE TABLE half (id TEXT)")], at), [5]);
      await assert.rejects(migrate(driver, [step(6), step(6)], at), { code: "invalid_input" });
    });
  });
}

test("other writes wait for an asynchronous transaction on SQLite, and survive its rollback", async () => {
  const driver = openSqliteDriver({ path: ":memory:" });
  driver.execSync("CREATE TABLE notes (id TEXT)");
  const insert = driver.prepareSync("INSERT INTO notes (id) VALUES (?)");
  // Two gates control the timing: isOpen tells that the transaction has written its row, and
  // mayEnd holds it open until the test lets it fail.
  const { promise: isOpen, resolve: opened } = Promise.withResolvers<void>();
  const { promise: mayEnd, resolve: end } = Promise.withResolvers<void>();
  const failing = driver.transaction(async (executor) => {
    await executor.prepare("INSERT INTO notes (id) VALUES ('lost')").run();
    opened();
    await mayEnd;
    throw new Error("rolled back");
  });
  await isOpen;
  // Not awaited here, because it can't finish before end() is called and the test would hang.
  const waiting = insert.run("waited");
  const next = driver.transaction((executor) => executor.exec("INSERT INTO notes (id) VALUES ('queued')"));
  // A synchronous call can't wait for the transaction, so it has to fail at once.
  assert.throws(() => insert.runSync("at once"), { code: "conflict" });
  end();
  await assert.rejects(failing, /rolled back/);
  await Promise.all([waiting, next]);
  // "lost" went with the rollback and "at once" was never written. The two that waited ran in the
  // order they were asked for.
  assert.deepEqual(
    driver
      .prepareSync("SELECT id FROM notes")
      .allSync()
      .map((row) => row.id),
    ["waited", "queued"],
  );
  // Closing a second time must do no harm.
  await driver.close();
  await driver.close();
});

test("several servers can start on an empty PostgreSQL at once", async () => {
  const migrations = [{ version: 1, sql: "CREATE TABLE notes (id TEXT PRIMARY KEY)" }];
  const start = async (): Promise<number[]> => {
    const driver = await openPostgresDriver({ url, schema: "shared", max: 1 });
    try {
      return await migrate(driver, migrations, "2026-01-01T00:00:00.000Z");
    } finally {
      await driver.close();
    }
  };
  // All eight race to set up the same new schema. One of them reports [1] and the others an empty
  // list, so the flattened result holds a single 1.
  const applied = await Promise.all(Array.from({ length: 8 }, start));
  assert.deepEqual(applied.flat(), [1]);
});

test("PostgreSQL that can't be used says why", async () => {
  // PostgreSQL names hold at most 63 bytes, so 64 characters are refused. The slash in "hush/x"
  // cuts the login short, and the lookahead in that pattern makes sure that no part of the message
  // shows the password.
  const cases: [options: Parameters<typeof openPostgresDriver>[0], message: RegExp, code: string][] = [
    [{ url, schema: "Upper" }, /^illegal postgres schema name: Upper$/, "invalid_input"],
    [{ url, schema: "x".repeat(64) }, /^illegal postgres schema name/, "invalid_input"],
    [{ url: url.replace("postgres@", "postgres:hush/x@") }, /^illegal postgres url: (?!.*hush)/, "invalid_input"],
    [{ url: url.replace(/postgres$/, "nowhere") }, /^cannot reach postgres: .*"nowhere"/, "backend_error"],
    [
      { url: `postgres://127.0.0.1:${await freePort()}/x`, schema: "house" },
      /^cannot reach postgres: ./,
      "backend_error",
    ],
  ];
  for (const [options, message, code] of cases) {
    await assert.rejects(openPostgresDriver(options), (error) => {
      assert.ok(error instanceof SqlDriverError);
      assert.match(error.message, message);
      assert.equal(error.code, code);
      return true;
    });
  }
  // These are the accepted edges: the longest name allowed, and a reserved word that works as a
  // schema name only when it is quoted.
  for (const schema of ["x".repeat(63), "user"]) {
    const driver = await openPostgresDriver({ url, schema });
    assert.equal((await driver.prepare("SELECT current_schema() AS name").get())?.name, schema);
    await Promise.all([driver.close(), driver.close()]);
  }
});
