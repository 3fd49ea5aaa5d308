import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterEach, beforeEach, test } from "node:test";
import { Worker } from "node:worker_threads";
import {
  openStore,
  RECORDS_SEALED_SPECS,
  RecordsSealer,
  SEALED_KEY,
  type Migration,
  type Store,
  type StoredRecords,
  type StoreOptions,
} from "../src/index.ts";
import { unsealCopy } from "../src/sql.ts";

interface Card {
  id: string;
  state: string;
  summary: string;
}

const MIGRATIONS: Migration[] = [
  {
    version: 1,
    sql: `CREATE TABLE approvals (id TEXT PRIMARY KEY, state TEXT NOT NULL, role_id TEXT, json TEXT NOT NULL);
          CREATE INDEX approvals_state ON approvals (state);`,
  },
];

const KEY_A = new Uint8Array(32).fill(1);
const KEY_B = new Uint8Array(32).fill(2);

let directory: string;
let dbPath: string;

beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), "plenvaro-store-"));
  dbPath = join(directory, "txn.sqlite");
});
afterEach(() => rmSync(directory, { recursive: true, force: true }));

function openCards(options: StoreOptions = {}): { store: Store; cards: StoredRecords<Card, { state: string }> } {
  const store = openStore("txn.sqlite", MIGRATIONS, { dbPath, ...options });
  return { store, cards: store.records("approvals", ({ state }: Card) => ({ state })) };
}

function cardsWith(atRestKey: Uint8Array | undefined): string[] {
  const { store, cards } = openCards(atRestKey ? { atRestKey } : {});
  const ids = cards.list().map((card) => card.id);
  store.close();
  return ids.sort();
}

function card(id: string, state = "pending", summary = "Zwetschgendatschi"): Card {
  return { id, state, summary };
}

test("records are filtered, and keep their first place when they are stored again", () => {
  const { store, cards } = openCards();
  for (const id of ["c", "a", "b"]) cards.put(card(id));
  cards.put(card("c", "approved"));
  const ids = (filter: Parameters<typeof cards.list>[0]): string[] => cards.list(filter).map(({ id }) => id);
  assert.deepEqual(ids({}), ["c", "a", "b"]);
  assert.deepEqual(ids({ state: "pending" }), ["a", "b"]);
  assert.deepEqual(ids({ state: ["approved", "rejected"] }), ["c"]);
  assert.deepEqual(ids({ state: [] }), []);
  assert.deepEqual(cards.get("c"), card("c", "approved"));
  assert.equal(cards.get("d"), undefined);
  assert.throws(() => cards.list({ "state = '' OR 1": "x" } as never), { code: "invalid_input" });
  assert.throws(() =>
    store.transaction(() => {
      cards.remove("a");
      throw new Error("changed my mind");
    }),
  );
  assert.deepEqual(ids({}), ["c", "a", "b"]);
  store.close();
  assert.equal(statSync(dbPath).mode & 0o777, 0o600);
});

test("a new file that somebody else is setting up is waited for", async () => {
  const other = new Worker(
    `const { parentPort, workerData } = require("node:worker_threads");
     const db = new (require("node:sqlite").DatabaseSync)(workerData);
     db.exec("BEGIN IMMEDIATE");
     parentPort.postMessage("locked");
     setTimeout(() => db.close(), 200);`,
    { eval: true, workerData: dbPath, execArgv: [] },
  );
  const ended = once(other, "exit");
  await once(other, "message");
  const { store } = openCards();
  assert.equal(store.prepare("PRAGMA journal_mode").get()?.journal_mode, "wal");
  store.close();
  await ended;
});

test("a file that was plain has no word of it left once it is opened with a key", () => {
  const plain = openCards();
  // Enough rows to fill many pages, and to move some of them about.
  for (let n = 0; n < 400; n += 1)
    plain.cards.put(card(`card-${n % 300}`, "pending", `Zwetschgendatschi ${"x".repeat(n)}`));
  for (let n = 0; n < 300; n += 3) plain.cards.remove(`card-${n}`);
  plain.store.close();
  assert.ok(readFileSync(dbPath).includes("Zwetschgendatschi"));

  const { store, cards } = openCards({ atRestKey: KEY_A });
  assert.deepEqual(store.atRest, { mode: "encrypted", key: "fresh", migrated: 200, orphaned: 0, restored: 0 });
  cards.put(card("new"));
  assert.equal(cards.list().length, 201);
  for (const file of readdirSync(directory)) {
    assert.ok(!readFileSync(join(directory, file)).includes("Zwetschgendatschi"), `${file} holds a word of a card`);
  }
  store.close();
  const again = openCards({ atRestKey: KEY_A });
  assert.deepEqual(again.store.atRest, { mode: "encrypted", key: "ok", migrated: 0, orphaned: 0, restored: 0 });
  again.store.close();
});

test("cards wait for the key that sealed them", () => {
  const first = openCards({ atRestKey: KEY_A });
  for (const id of ["a", "b", "c"]) first.cards.put(card(id));
  first.store.close();

  const second = openCards({ atRestKey: KEY_B });
  assert.deepEqual(second.store.atRest, { mode: "encrypted", key: "moved", migrated: 0, orphaned: 3, restored: 0 });
  assert.deepEqual(second.cards.list(), []);
  second.cards.put(card("d"));
  second.store.close();

  assert.deepEqual(cardsWith(KEY_A), ["a", "b", "c"]);
  assert.deepEqual(cardsWith(undefined), []);
  assert.deepEqual(cardsWith(KEY_B), ["d"]);

  // A row that took the place of one set aside stays, and so does the one set aside.
  const taken = openCards({ atRestKey: KEY_B });
  taken.cards.put(card("a", "rejected"));
  taken.store.rekey(KEY_A);
  taken.store.close();
  const back = openCards({ atRestKey: KEY_A });
  assert.equal(back.store.atRest.restored, 2);
  assert.equal(back.cards.get("a")?.state, "rejected");
  assert.equal(back.store.prepare("SELECT COUNT(*) AS n FROM records_sealed_orphans").get()?.n, 1);
  back.store.close();
});

test("a new key takes over, and a copy can be opened for good", () => {
  const { store, cards } = openCards();
  cards.put(card("a"));
  cards.put(card("b"));
  assert.equal(store.rekey(KEY_A), 2);
  cards.put(card("c"));
  assert.equal(store.rekey(KEY_B), 3);
  assert.equal(cards.list().length, 3);
  store.close();
  assert.deepEqual(cardsWith(KEY_B), ["a", "b", "c"]);

  const copy = new DatabaseSync(dbPath);
  const specs = RECORDS_SEALED_SPECS["txn.sqlite"] ?? [];
  assert.equal(unsealCopy(copy, specs, KEY_A), 0);
  assert.equal(unsealCopy(copy, specs, KEY_B), 3);
  copy.close();
  assert.deepEqual(cardsWith(undefined), ["a", "b", "c"]);
});

test("who has the file open while another changes its key can't write what nobody will read", () => {
  const server = openCards({ atRestKey: KEY_A });
  const other = openCards({ atRestKey: KEY_A });
  server.cards.put(card("a"));
  other.cards.put(card("b"));
  assert.equal(server.store.rekey(KEY_B), 2);
  assert.throws(() => other.cards.put(card("c")), { code: "conflict" });
  assert.throws(() => other.store.rekey(KEY_A), { code: "conflict" });
  server.cards.put(card("d"));
  server.store.close();
  other.store.close();
  assert.deepEqual(cardsWith(KEY_B), ["a", "b", "d"]);
});

test("a sealed cell opens in its own place only, and never in part", () => {
  const db = new DatabaseSync(":memory:");
  const specs = [
    { table: "letters", id: ["box", "no"], cols: ["json", "note"] },
    { table: "cards", id: ["id"], cols: ["json"], hide: ["body"] },
  ];
  const sealer = new RecordsSealer(db, specs, { key: KEY_A, nowMs: () => 0 });
  const value = { text: "hello" };
  const sealed = sealer.enc("letters", ["a", 1], "json", value);
  assert.notEqual(sealed, sealer.enc("letters", ["a", 1], "json", value));
  assert.deepEqual(sealer.dec("letters", ["a", 1], "json", sealed), value);
  const elsewhere = [
    sealer.dec("letters", ["a", 2], "json", sealed),
    sealer.dec("letters", ["a", 1], "note", sealed),
    sealer.dec("letters", ["a", 1], "json", sealed.slice(0, -8)),
    new RecordsSealer(db, specs, { nowMs: () => 0 }).dec("letters", ["a", 1], "json", sealed),
  ];
  assert.deepEqual(elsewhere, [undefined, undefined, undefined, undefined]);

  const partly = { state: "open", body: "secret", [SEALED_KEY]: "forged" };
  const cell = sealer.enc("cards", "a", "json", partly);
  assert.equal(JSON.parse(cell).state, "open");
  assert.doesNotMatch(cell, /secret|forged/);
  assert.deepEqual(sealer.dec("cards", "a", "json", cell), { state: "open", body: "secret" });
  assert.equal(sealer.dec("cards", "b", "json", cell), undefined);
  assert.equal(sealer.enc("cards", "a", "json", { state: "open" }), '{"state":"open"}');
  assert.equal(sealer.enc("cards", "a", "json", null), "null");
});

test("a visible member that is named like the sealed one doesn't keep a cell in the clear", () => {
  const db = new DatabaseSync(":memory:");
  db.exec("CREATE TABLE cards (id TEXT PRIMARY KEY, json TEXT)");
  const json = JSON.stringify({ body: "secret", more: { [SEALED_KEY]: 1 } });
  db.prepare("INSERT INTO cards VALUES ('a', ?), ('b', 'no JSON')").run(json);
  const specs = [{ table: "cards", id: ["id"], cols: ["json"], hide: ["body"] }];
  assert.equal(new RecordsSealer(db, specs, { key: KEY_A, nowMs: () => 0 }).state.migrated, 1);
  assert.doesNotMatch(String(db.prepare("SELECT json FROM cards").get()?.json), /secret/);
});

test("a store that can't be opened says why and is left alone", () => {
  const { store, cards } = openCards({ atRestKey: KEY_A });
  cards.put(card("a"));
  store.close();
  assert.throws(() => openCards({ atRestKey: new Uint8Array(16) }), /16 bytes, not 32/);
  assert.deepEqual(cardsWith(KEY_A), ["a"]);

  const withReference = [
    ...MIGRATIONS,
    {
      version: 2,
      sql: "CREATE TABLE notes (id TEXT PRIMARY KEY, card TEXT REFERENCES approvals (id) ON DELETE CASCADE)",
    },
  ];
  assert.throws(() => openStore("txn.sqlite", withReference, { dbPath }), /"notes" → "approvals"/);

  writeFileSync(dbPath, "no database at all ".repeat(100));
  assert.throws(() => openCards(), { code: "backend_error", message: /txn\.sqlite: file is not a database/ });
});
