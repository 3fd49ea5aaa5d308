/*
 * Checks that credentials are sealed in a SQLite file and open only under the right key and id.
 * Each test has a scratch directory of its own, in which several stores can be open on one file: a
 * second store shows what was really written, and not what the first remembers. Damage is done
 * with plain SQL behind the store's back.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test, type TestContext } from "node:test";
import { FixedClock } from "@plenvaro/kernel";
import { createSecretStore } from "../../src/secrets/secret-store.ts";
import { makeKey, parseSecretsKey } from "../../src/secrets/secrets-key.ts";
import { scratchDirectory } from "../../src/testing/scratch.ts";

const KEY = makeKey();

function vault(t: TestContext) {
  const directory = scratchDirectory(t);
  const dbPath = join(directory, "secrets.sqlite");
  const clock = new FixedClock("2026-03-02T10:00:00.000Z");
  // Without an argument the store has no key. Each store is closed when the test ends.
  const open = (key?: string) => {
    const store = createSecretStore({ dbPath, clock, key });
    t.after(() => store.close());
    return store;
  };
  const tamper = (sql: string): void => {
    // The connection closes itself at the end of the function.
    using database = new DatabaseSync(dbPath);
    database.exec(sql);
  };
  return { directory, clock, open, tamper };
}

test("a key is 32 bytes, in hexadecimal or base64", () => {
  const bytes = Buffer.from(KEY, "hex");
  for (const text of [KEY, ` ${KEY.toUpperCase()}\n`, bytes.toString("base64")]) {
    assert.deepEqual(parseSecretsKey(text), bytes);
  }
  // Blank text means that there is no key, which is not an error. A key one byte too short or too
  // long is one.
  assert.equal(parseSecretsKey(" "), undefined);
  for (const length of [31, 33]) {
    assert.throws(() => parseSecretsKey(Buffer.alloc(length).toString("base64")), { code: "key_invalid" });
  }
});

test("credentials come back, and neither a record nor the file shows them", (t) => {
  const { directory, clock, open } = vault(t);
  const store = open(KEY);
  const first = store.put("mail", { password: "first-password" });
  clock.advance(1_000);
  const second = store.put("mail", { password: "second-password", smtp_password: "third-password" });
  // The second put replaces the fields and the time of change, and the rest of the record stays as
  // it was. It names the fields but not their values.
  assert.deepEqual(second, { ...first, field_names: ["password", "smtp_password"], updated_at: clock.now() });
  assert.deepEqual(store.list(), [second]);
  assert.equal(open(KEY).get("mail")?.password, "second-password");
  // Every file in the directory is searched, with any that SQLite keeps beside the database. The
  // three passwords share the ending "-password", while the field name "smtp_password" has an
  // underscore and so doesn't match.
  for (const file of readdirSync(directory)) assert.ok(!readFileSync(join(directory, file)).includes("-password"));
  assert.throws(() => store.put("empty", {}), { code: "not_found", message: "没有任何字段可存" });
  // The entries are evaluated in order: the first removal finds the row, and the second doesn't.
  assert.deepEqual([store.remove("mail"), store.remove("mail"), store.get("mail")], [true, false, undefined]);
});

test("without a key nothing is stored or opened", (t) => {
  const { open } = vault(t);
  open(KEY).put("mail", { password: "p" });
  const store = open();
  assert.equal(store.available, false);
  // An id that isn't stored needs no key to be reported as absent. Only an existing row does.
  assert.equal(store.get("other"), undefined);
  assert.throws(() => store.get("mail"), { code: "key_missing" });
  assert.throws(() => store.put("other", { password: "p" }), { code: "key_missing" });
});

test("a row that was moved, cut or sealed with another key doesn't open", (t) => {
  const { open, tamper } = vault(t);
  const store = open(KEY);
  for (const id of ["a", "b", "c"]) store.put(id, { password: "p" });
  // The first row keeps its content but gets another id, and has to fail because of that alone.
  // The second is cut short and is refused for its length.
  tamper(`UPDATE secrets SET connection_id = 'moved' WHERE connection_id = 'a';
          UPDATE secrets SET ciphertext = substr(ciphertext, 1, 16) WHERE connection_id = 'b'`);
  assert.throws(() => store.get("moved"), { code: "decrypt_failed", message: /^凭据解不开：moved（/ });
  assert.throws(() => store.get("b"), { code: "decrypt_failed", message: "密文长度不合法：b" });
  assert.throws(() => open(makeKey()).get("c"), { code: "decrypt_failed" });
});

test("a rotation takes every row to the new key, or none", (t) => {
  const { open, tamper } = vault(t);
  const store = open(KEY);
  const next = makeKey();
  for (const id of ["a", "b", "z"]) store.put(id, { password: id });
  // Row "z" can no longer be opened, so the rotation fails on it, and "a" and "b" must not be left
  // under the new key.
  tamper("UPDATE secrets SET nonce = zeroblob(12) WHERE connection_id = 'z'");
  assert.throws(() => store.rotate(""), { code: "key_invalid" });
  assert.throws(() => store.rotate(next), { code: "decrypt_failed" });
  // Both the running store and a fresh one are asked, since the key in memory and the rows in the
  // file have to agree.
  for (const reader of [store, open(KEY)]) assert.deepEqual(reader.get("a"), { password: "a" });

  store.remove("z");
  assert.equal(store.rotate(next).rotated, 2);
  // The running store has to go over to the new key too, without being opened again.
  for (const reader of [store, open(next)]) assert.deepEqual(reader.get("b"), { password: "b" });
  assert.throws(() => open(KEY).get("b"), { code: "decrypt_failed" });
});
