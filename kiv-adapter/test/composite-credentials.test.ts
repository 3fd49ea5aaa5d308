/*
 * Exercises `CompositeCredentials` with sources held in memory. The first test flips one flag to
 * show that the records of a disabled subscription can be neither seen nor deleted. The second
 * gives `envRefSource` two tables and follows which of them answers, which names may be changed
 * and what `onChange` hears.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { CompositeCredentials, type CredentialRecord, envRefSource } from "@plenvaro/kiv-adapter";

test("a subscription that may not be used looks like one that isn't there", async () => {
  const rows = new Map<string, CredentialRecord>([["codex", { kind: "grant", payload: { refresh: "r" } }]]);
  let isEnabled = true;
  const credentials = new CompositeCredentials({
    refs: envRefSource({}, {}),
    subscriptions: {
      enabled: () => isEnabled,
      // The second id contains a space, and the listing below must leave it out.
      list: () => [...rows.keys(), "no segment"],
      read: (id) => rows.get(id),
      modify: async (id) => rows.get(id),
      remove: async (id) => void rows.delete(id),
    },
  });
  const key = "llm-omni/codex";
  const absent = { configured: false, writable: false };
  assert.deepEqual(await credentials.listRecords(), [{ key, kind: "grant" }]);
  assert.deepEqual(await credentials.describeRecord(key), { configured: true, kind: "grant", writable: true });
  // A well-formed key without a row is still writable, unlike the `absent` ones.
  assert.deepEqual(await credentials.describeRecord("llm-omni/other"), { configured: false, writable: true });
  // A foreign scope, a space in the id and one segment too many. Deleting these must not throw.
  for (const other of ["shop/codex", "llm-omni/a b", "llm-omni/a/b"]) {
    assert.deepEqual(await credentials.describeRecord(other), absent, other);
    await credentials.deleteRecord(other);
  }
  isEnabled = false;
  assert.deepEqual([await credentials.readRecord(key), await credentials.listRecords()], [undefined, []]);
  assert.deepEqual(await credentials.describeRecord(key), absent);
  await credentials.deleteRecord(key);
  // The delete resolved while the flag was off, yet the row is still there.
  assert.equal(rows.size, 1);
  isEnabled = true;
  await credentials.deleteRecord(key);
  assert.equal(rows.size, 0);
});

test("a launched variable wins and can't be changed, and the server's own keys never resolve", async () => {
  const changed: unknown[] = [];
  const env = { FROM_SHELL: "a", EMPTY: "", PLENVARO_SECRETS_KEY: "k", REVEV_CONNECT_ADMIN_TOKEN: "t" };
  // `FROM_SHELL` is in both tables and the second wins with "a". `EMPTY` is blank in the second,
  // so "c" from the first answers.
  const refs = envRefSource({ FROM_SHELL: "b", EMPTY: "c" }, env);
  const credentials = new CompositeCredentials({ refs, onChange: (change) => changed.push(change) });
  assert.deepEqual(await credentials.resolve("FROM_SHELL"), { value: "a", source: "env" });
  assert.deepEqual(await credentials.resolve("EMPTY"), { value: "c", source: "store" });
  assert.deepEqual(await credentials.describe("FROM_SHELL"), { configured: true, source: "env", writable: false });
  // `toString` is in neither table, but plain objects inherit it, so a careless lookup would find
  // a function.
  for (const name of ["PLENVARO_SECRETS_KEY", "REVEV_CONNECT_ADMIN_TOKEN", "toString"]) {
    assert.equal(await credentials.resolve(name), undefined, name);
  }
  await assert.rejects(credentials.set("FROM_SHELL", "x"), {
    message: "凭据 FROM_SHELL 由启动环境提供，改不了（先在 shell 里清掉它）",
  });
  await assert.rejects(credentials.set("NEW", ""), { code: "not_supported" });
  await credentials.set("NEW", "n");
  await credentials.unset("EMPTY");
  assert.deepEqual([refs.resolve("NEW")?.value, refs.resolve("EMPTY")], ["n", undefined]);
  // The two rejected `set` calls leave no entry here.
  assert.deepEqual(changed, [{ ref: "NEW" }, { ref: "EMPTY" }]);
});
