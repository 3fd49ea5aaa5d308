/*
 * Checks how events get from the store to the sink: in order for each card, once, and without
 * getting lost when the sink is slow or refuses. Events wait in an outbox, so a step can be
 * written before its event is published. The tests hold the sink back, make it throw for one card,
 * or let two houses share a database file, and then compare what arrived with the order of the
 * steps.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import type { EventEnvelope } from "@plenvaro/contracts";
import { SqliteEventLog } from "@plenvaro/kernel";
import { SqliteTxnStore } from "../src/index.ts";
import { draft, openHouse, staged, typesOf } from "./house.ts";

test("events keep the order of what happened, however long each takes to be published", async () => {
  const published: string[] = [];
  // The sink returns this promise, so no publication ends until open is called.
  const { promise: gate, resolve: open } = Promise.withResolvers<void>();
  const house = openHouse({
    eventSink: ({ type }) => {
      published.push(type);
      return gate;
    },
  });
  const creating = house.approvals.create(draft());
  // Waits until the first event has reached the sink. By then the card is written, and the expiry
  // below falls in the middle of its publication.
  while (published.length === 0) await Promise.resolve();
  const [item] = house.runtime.store.listApprovals();
  const expiring = house.approvals.expireNow(item?.id ?? "", "answered elsewhere");
  open();
  await Promise.all([creating, expiring]);
  assert.deepEqual(published, ["approval.created", "approval.routed", "approval.delivered", "approval.expired"]);
});

test("every step of a card can be followed in the journal", async () => {
  const log = new SqliteEventLog();
  const house = openHouse({ eventSink: (event) => log.append(event) });
  const { approval, change } = await staged(house);
  await house.decide(approval, "ada");
  await house.executor.apply(change.id, { skip_cancel_window: true });
  const published = log.readSync({ workspace_id: "w1" });
  assert.deepEqual(typesOf(published), [
    "approval.created",
    "approval.routed",
    "approval.delivered",
    "approval.decided",
    "change.approved",
    "change.applied",
    "approval.applied",
  ]);
  // The events of the change count among those of its card, so the card's list covers the whole
  // journal.
  assert.equal(house.runtime.store.eventIdsOf(approval.id).length, published.length);
  assert.deepEqual(log.verifyChain("w1"), { ok: true });
  log.close();
});

test("what the sink refuses is published later, before what came after it, and keeps no other card waiting", async () => {
  const published: string[] = [];
  let refused: string | undefined;
  const house = openHouse({
    eventSink({ type, subject }) {
      if (subject?.id === refused) throw new Error("disk full");
      published.push(type);
    },
  });
  const [item, other] = [await house.approvals.create(draft()), await house.approvals.create(draft())];
  // Forgets the events of both creations, so that the assertions below see the later steps alone.
  published.length = 0;
  refused = item.id;
  // The claim succeeds although its event is refused; the event stays in the outbox.
  assert.equal((await house.approvals.claim(item.id, "ada")).state, "in_review");
  // A run of applyDue also publishes what is waiting, and passes the sink's error on.
  await assert.rejects(house.executor.applyDue(), /disk full/);
  await house.approvals.withdraw(other.id, "ada");
  assert.deepEqual(published, ["approval.withdrawn"]);
  refused = undefined;
  await house.approvals.withdraw(item.id, "ada");
  await house.executor.applyDue();
  // The claim of the first card is made up for before its withdrawal, although the other card's
  // event has long gone out.
  assert.deepEqual(published, ["approval.withdrawn", "approval.claimed", "approval.withdrawn"]);

  await assert.rejects(house.approvals.create(draft({ proposer: { kind: "agent", id: "" } })), {
    code: "invalid_input",
  });
  assert.equal(house.runtime.store.listApprovals().length, 2, "what no journal could take isn't done");
});

test("two houses over one file publish each event once, and those of a card in order", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "plenvaro-publishing-"));
  t.after(() => rmSync(directory, { recursive: true, force: true }));
  const published: EventEnvelope[] = [];
  const open = () =>
    openHouse({
      store: new SqliteTxnStore({ dbPath: join(directory, "txn.sqlite") }),
      async eventSink(event) {
        // Gives way to the event loop, so the two houses get a chance to publish at the same time.
        await new Promise(setImmediate);
        published.push(event);
      },
    });
  const houses = [open(), open()] as const;
  const ids = await Promise.all(
    Array.from({ length: 10 }, async (_, index) => {
      // Even numbers are created by the first house and expired by the second, odd ones the other
      // way round, so both houses play both parts.
      const [one, another] = index % 2 === 0 ? houses : ([houses[1], houses[0]] as const);
      const dedupe_key = `dk_${index}`;
      const creating = one.approvals.create(draft({ dedupe_key }));
      const written = () => another.runtime.store.listApprovals({ dedupe_key })[0]?.id;
      while (written() === undefined) await Promise.resolve();
      // The card's events are still in the outbox.
      await another.approvals.expireNow(written() ?? "", "answered elsewhere");
      return (await creating).id;
    }),
  );
  for (const id of ids) {
    const about = published.filter(({ subject }) => subject?.id === id);
    assert.deepEqual(
      about.map((event) => event.id),
      houses[0].runtime.store.eventIdsOf(id),
    );
    // Three events from creating the card and one from expiring it; a fifth would be a duplicate.
    assert.equal(about.length, 4);
  }
  for (const house of houses) house.runtime.store.close();
});
