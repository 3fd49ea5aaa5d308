import assert from "node:assert/strict";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { SqliteEventLog } from "@plenvaro/kernel";
import { MemoryTxnStore, SqliteTxnStore, TxnRuntime } from "../src/index.ts";
import { draft, openHouse, staged, typesOf } from "./house.ts";

test("no word of a card is left in a file that gets a key, and every card waits for its own", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "plenvaro-sealed-"));
  t.after(() => rmSync(directory, { recursive: true, force: true }));
  const dbPath = join(directory, "txn.sqlite");
  const plain = openHouse({ store: new SqliteTxnStore({ dbPath }) });
  const word = "Zwetschgendatschi";
  const context = { attachments: [word] };
  const { id } = await plain.approvals.create(draft({ payload: { body: word }, context }));
  await plain.approvals.amend(id, { payload: { body: `${word} and cream` } });
  await plain.decide(await plain.approvals.create(draft({ title: word })), "ada", { reason: word });
  await staged(plain, { notes: [word] });
  plain.runtime.store.close();
  assert.ok(readFileSync(dbPath).includes(word));

  const [keyA, keyB] = [new Uint8Array(32).fill(1), new Uint8Array(32).fill(2)];
  const countWith = (atRestKey: Uint8Array): number[] => {
    const store = new SqliteTxnStore({ dbPath, atRestKey });
    for (const file of readdirSync(directory)) {
      assert.ok(!readFileSync(join(directory, file)).includes(word), `${file} holds a word of a card`);
    }
    const counts = [store.listApprovals().length, store.listChanges().length, store.revisionsOf(id).length];
    counts.push(store.getContext(id)?.attachments?.length ?? 0);
    store.close();
    return counts;
  };
  assert.deepEqual(
    [countWith(keyA), countWith(keyB), countWith(keyA)],
    [
      [3, 1, 1, 1],
      [0, 0, 0, 0],
      [3, 1, 1, 1],
    ],
  );
});

test("a lock belongs to one holder until its lease ends", () => {
  const store = new MemoryTxnStore();
  const acquire = (second: string, minute = "00") =>
    store.acquireApplyLock({ key: "k", holder: "h", now: `2026-03-02T12:${minute}:${second}.000Z`, leaseMs: 10_000 });
  assert.equal(acquire("00")?.token, 1);
  assert.equal(acquire("05"), undefined);
  assert.equal(acquire("10")?.token, 2);
  store.releaseApplyLock("k", 1);
  assert.equal(store.applyLockOf("k")?.token, 2);
  store.releaseApplyLock("k", 2);
  assert.equal(store.applyLockOf("k"), undefined);
  assert.equal(acquire("30", "59")?.token, 3);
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
  const ids = Array.from({ length: 33 }, () => newId("apr"));
  assert.equal(new Set(ids.slice(0, 32)).size, 32);
  assert.match(ids[0] ?? "", /^apr_[0-9a-v]{10}0{10}1$/);
  assert.deepEqual([ids[31]?.at(-1), ids[32]?.at(-1)], ["0", "1"]);
  const lost = new TxnRuntime({ ...options, ...ports, clock: { now: () => "soon" } });
  assert.match(lost.newId("tr"), /^tr_0{20}1$/);
});

test("events keep the order of what happened, however long each takes to be told", async () => {
  const told: string[] = [];
  const { promise: gate, resolve: open } = Promise.withResolvers<void>();
  const house = openHouse({
    eventSink: ({ type }) => {
      told.push(type);
      return gate;
    },
  });
  const creating = house.approvals.create(draft());
  while (told.length === 0) await Promise.resolve();
  const [item] = house.runtime.store.listApprovals();
  const expiring = house.approvals.expireNow(item?.id ?? "", "answered elsewhere");
  open();
  await Promise.all([creating, expiring]);
  assert.deepEqual(told, ["approval.created", "approval.routed", "approval.delivered", "approval.expired"]);
});

test("every step of a card can be followed in the journal", async () => {
  const log = new SqliteEventLog();
  const house = openHouse({ eventSink: (event) => log.append(event) });
  const { approval, change } = await staged(house);
  await house.decide(approval, "ada");
  await house.executor.apply(change.id, { skip_cancel_window: true });
  const told = log.readSync({ workspace_id: "w1" });
  assert.deepEqual(typesOf(told), [
    "approval.created",
    "approval.routed",
    "approval.delivered",
    "approval.decided",
    "change.approved",
    "change.applied",
    "approval.applied",
  ]);
  assert.equal(house.runtime.store.eventIdsOf(approval.id).length, told.length);
  assert.deepEqual(log.verifyChain("w1"), { ok: true });
  log.close();
});
