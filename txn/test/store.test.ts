/*
 * Checks promises of the stores and the runtime that the other tests rely on. A database file
 * written without a key is opened with one and searched for a word from its cards. Then the lock
 * that guards applying is taken and released at chosen times, and ids are made with a fixed clock
 * and fixed randomness.
 */
import assert from "node:assert/strict";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { MemoryTxnStore, SqliteTxnStore, TxnRuntime } from "../src/index.ts";
import { draft, openHouse, staged } from "./house.ts";

test("no word of a card is left in a file that gets a key, and every card waits for its own", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "plenvaro-sealed-"));
  t.after(() => rmSync(directory, { recursive: true, force: true }));
  const dbPath = join(directory, "txn.sqlite");
  const plain = openHouse({ store: new SqliteTxnStore({ dbPath }) });
  // An unusual word that nothing else would write to the file, put into the payload, an old
  // version, the context, a title, a reason and a note.
  const word = "Zwetschgendatschi";
  const context = { attachments: [word] };
  const { id } = await plain.approvals.create(draft({ payload: { body: word }, context }));
  await plain.approvals.amend(id, { payload: { body: `${word} and cream` } });
  await plain.decide(await plain.approvals.create(draft({ title: word })), "ada", { reason: word });
  await staged(plain, { notes: [word] });
  // This sink refuses everything, so the events of the next card stay in the outbox and are part
  // of what has to be sealed.
  const unpublished = openHouse({
    store: plain.runtime.store,
    eventSink: () => Promise.reject(new Error("no journal")),
  });
  await unpublished.approvals.create(draft({ title: word }));
  plain.runtime.store.close();
  // Proves that the word can be found before a key is used; otherwise the search below would pass
  // for nothing.
  assert.ok(readFileSync(dbPath).includes(word));

  const [keyA, keyB] = [new Uint8Array(32).fill(1), new Uint8Array(32).fill(2)];
  const countWith = (atRestKey: Uint8Array): number[] => {
    const store = new SqliteTxnStore({ dbPath, atRestKey });
    // Searches the whole directory while the store is open, because SQLite may keep further files
    // beside the database.
    for (const file of readdirSync(directory)) {
      assert.ok(!readFileSync(join(directory, file)).includes(word), `${file} holds a word of a card`);
    }
    const counts = [store.listApprovals().length, store.listChanges().length, store.revisionsOf(id).length];
    counts.push(store.getContext(id)?.attachments?.length ?? 0, store.outbox.list().length);
    store.close();
    return counts;
  };
  // The counts are cards, changes, old versions, attachments and waiting events. The second key
  // sees nothing, and the first finds everything again afterwards, so opening with another key
  // destroys nothing.
  assert.deepEqual(
    [countWith(keyA), countWith(keyB), countWith(keyA)],
    [
      [4, 1, 1, 1, 3],
      [0, 0, 0, 0, 0],
      [4, 1, 1, 1, 3],
    ],
  );
});

test("a lock belongs to one holder until its lease ends", () => {
  const store = new MemoryTxnStore();
  // A lease lasts ten seconds: at second 5 the lock is refused, even to the same holder, and at
  // second 10 it is free again.
  const acquire = (second: string, minute = "00") =>
    store.acquireApplyLock({ key: "k", holder: "h", now: `2026-03-02T12:${minute}:${second}.000Z`, leaseMs: 10_000 });
  assert.equal(acquire("00")?.token, 1);
  assert.equal(acquire("05"), undefined);
  assert.equal(acquire("10")?.token, 2);
  // Token 1 is outdated, so releasing with it must not take the lock from the holder of token 2.
  store.releaseApplyLock("k", 1);
  assert.equal(store.applyLockOf("k")?.token, 2);
  store.releaseApplyLock("k", 2);
  assert.equal(store.applyLockOf("k"), undefined);
  assert.equal(acquire("30", "59")?.token, 3);
  // Nine seconds before the lock was taken is still within a lease's length, so it holds; at ten
  // seconds before, it gives way.
  assert.equal(acquire("21", "59"), undefined);
  assert.equal(acquire("20", "59")?.token, 4, "a clock that was set back doesn't lock the target for an hour");
  store.close();
});

test("ids sort by time and differ within a moment", () => {
  const options = { random: () => 0, eventSink: () => undefined, currentOf: () => ({ mandate_hash: "" }) };
  const ports = {
    deliver: async () => ({ status: "ok" }) as const,
    applyChange: async () => ({ status: "ok" }) as const,
  };
  const { newId } = new TxnRuntime({ ...options, ...ports, clock: { now: () => "2026-03-02T10:00:00.000Z" } });
  // The last character counts in base 32, from 1 up to v and then 0. The 32nd id therefore ends in
  // 0 and the 33rd in 1 again, where the random part has to tell ids apart.
  const ids = Array.from({ length: 33 }, () => newId("apr"));
  assert.equal(new Set(ids.slice(0, 32)).size, 32);
  assert.match(ids[0] ?? "", /^apr_[0-9a-v]{10}0{10}1$/);
  assert.deepEqual([ids[31]?.at(-1), ids[32]?.at(-1)], ["0", "1"]);
  // A time that can't be read becomes zeros, so an id is still made.
  const lost = new TxnRuntime({ ...options, ...ports, clock: { now: () => "soon" } });
  assert.match(lost.newId("tr"), /^tr_0{20}1$/);
});
