/*
 * Checks on real files that subject keys disappear when destroyed and that a data key protects
 * those that remain. Each test has a temporary directory of its own, and opening a store again
 * within a test reads what the earlier one left in data.db. Keys are searched for as raw bytes in
 * every file of that directory, which also covers files that SQLite puts beside the database.
 */
import assert from "node:assert/strict";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, test } from "node:test";
import { openSqliteDriver, systemClock } from "@plenvaro/core";
import { DATA_KEY_ENV, SqliteDataStore, SqlSubjectKeyring } from "../src/index.ts";

let directory: string;
beforeEach(() => (directory = mkdtempSync(join(tmpdir(), "plenvaro-data-"))));
afterEach(() => rmSync(directory, { recursive: true, force: true }));

function openStore(dataKey?: string): SqliteDataStore {
  return new SqliteDataStore({
    dbPath: join(directory, "data.db"),
    clock: systemClock,
    env: { [DATA_KEY_ENV]: dataKey },
  });
}

function filesWith(bytes: Uint8Array): string[] {
  return readdirSync(directory).filter((file) => readFileSync(join(directory, file)).includes(bytes));
}

test("nothing is left of a destroyed key in the files", () => {
  const store = openStore();
  // Enough keys to fill many pages, and to move some of them about.
  const subjects = Array.from({ length: 500 }, (_, n) => `contacts:${(n * 7919) % 500}`);
  // 7919 and 500 share no divisor, so the 500 subjects are distinct and merely shuffled (0, 419,
  // 338, ...). `keys[i]` belongs to `subjects[i]`, which the slices below rely on.
  const keys = subjects.map((subject) => store.keyring.findOrCreate(subject));
  assert.notDeepEqual(filesWith(keys[250] as Buffer), []);
  for (const subject of subjects.slice(200, 300)) store.keyring.destroy(subject);
  for (const key of keys.slice(200, 300)) assert.deepEqual(filesWith(key), []);
  // Destroying a hundred keys must leave the others intact.
  assert.deepEqual(store.keyring.find("contacts:0"), keys[0]);
  store.close();
});

test("the key ring for any driver waits for a transaction, and leaves nothing in SQLite's files either", async () => {
  const driver = openSqliteDriver({ path: join(directory, "data.db") });
  const keyring = await SqlSubjectKeyring.open(driver, { clock: systemClock });
  const key = await keyring.findOrCreate("contacts:1");
  // Both calls start without waiting for each other, so the lookup arrives while the transaction
  // is open.
  const [, found] = await Promise.all([driver.transaction(async () => {}), keyring.find("contacts:1")]);
  assert.deepEqual(found, key);
  assert.notDeepEqual(filesWith(key), []);
  await keyring.destroy("contacts:1");
  assert.deepEqual(filesWith(key), []);
  await driver.close();
});

test("the data key wraps the keys, those from before it too, and no other opens them", () => {
  const plain = openStore();
  const sealed = plain.keyring.seal("meeting:1", Buffer.from("minutes"));
  const key = plain.keyring.findOrCreate("meeting:1");
  plain.close();

  const wrapping = openStore("ab".repeat(32));
  // Opening the store with a data key is enough to wrap the keys already there: the raw key has
  // gone from the files before anything is read.
  assert.deepEqual(filesWith(key), []);
  assert.equal(wrapping.keyring.open("meeting:1", sealed)?.toString(), "minutes");
  wrapping.close();

  for (const dataKey of [undefined, "cd".repeat(32)]) {
    const store = openStore(dataKey);
    // What can't be opened now isn't erased.
    assert.throws(() => store.keyring.open("meeting:1", sealed), { code: "backend_error" });
    // Sealing fails as well, instead of quietly replacing a key that can't be unwrapped.
    assert.throws(() => store.keyring.seal("meeting:1", Buffer.from("more")), { code: "backend_error" });
    store.close();
  }
  assert.throws(() => openStore("too short"), { code: "invalid_input" });
});
