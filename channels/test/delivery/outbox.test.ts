/*
 * Checks the outbox's promise that a text goes out at most once unless a person decides otherwise.
 * Most tests take a row through `prepare` and `beginSend`, then report an outcome or reconcile it.
 * Many keep an older copy of the row on purpose and use it again later, as a slow or restarted
 * sender would, to see that it can't overwrite newer state. Time is passed in as an argument, so
 * no test waits.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  isDueForDrain,
  isDueForReconcile,
  MAX_RECONCILE_ATTEMPTS,
  MemoryOutboxStore,
  Outbox,
  OUTBOX_LEASE_TTL_MS,
  OUTBOX_MAX_ATTEMPTS,
  OutboxClaimLostError,
  outboxPayloadHash,
  type OutboxRow,
  type PrepareInput,
  sendStatusOfOutbox,
} from "../../src/delivery/index.ts";

const NOW = "2026-03-01T10:00:00.000Z";
const T0 = Date.parse(NOW);
/**
 * The mail may have gone out, so this leads to reconciling and not to a retry.
 */
const LOST = { status: "sent_unknown", token: "connection_lost" } as const;
/**
 * Here the mail surely did not go out, so the row may be retried until the cap.
 */
const BUSY = { status: "failed_retryable", token: "connect_failed" } as const;
const statusOf = (row: OutboxRow, hold?: string) => sendStatusOfOutbox(row, { channel: "email", hold });

/**
 * A fresh store for each call. Inputs share the key "k" unless a test overrides it, so preparing
 * again meets the same row.
 */
function setUp() {
  const outbox = new Outbox({ workspace_id: "ws", store: new MemoryOutboxStore() });
  const send = { idempotency_key: "k", thread_ref: "t", message_id: "<m@x>", payload_hash: "h", now: NOW };
  const prepare = (input: Partial<PrepareInput> = {}) =>
    outbox.prepare({ ...send, approval_item_id: "card", ...input });
  // Prepares and begins in one step. For a row that failed and may be retried, this starts its
  // next attempt.
  const claim = (input?: Partial<PrepareInput>) => outbox.beginSend(prepare(input).record, NOW);
  return { outbox, prepare, claim };
}

test("of two senders one gets the row, also when a whole attempt fits into one millisecond", () => {
  const { outbox, prepare } = setUp();
  const { record } = prepare();
  const sending = outbox.beginSend(record, NOW);
  // The stale `record` loses its claim, whereas the current row, tried next, fails on the illegal
  // transition from sending to sending.
  assert.throws(() => outbox.beginSend(record, NOW), OutboxClaimLostError);
  assert.throws(() => outbox.beginSend(sending, NOW), /不合法的状态迁移 sending → sending/);
  assert.equal(prepare().kind, "in_flight");

  const failed = outbox.recordFailure(sending, BUSY, NOW);
  // This second attempt ends with the same status and the same time as `failed`. Neither can tell
  // the two rows apart, yet the older one must still be refused.
  outbox.recordFailure(outbox.beginSend(failed, NOW), BUSY, NOW);
  assert.throws(() => outbox.beginSend(failed, NOW), OutboxClaimLostError);
  assert.equal(outbox.giveUpRetry(failed, "draft_gone", NOW), undefined);
  // The message id of the first `prepare` stays, so a retry can't go out under a new one.
  assert.equal(prepare({ message_id: "<other@x>" }).record.message_id, "<m@x>");
});

test("a sent text is never sent again, and another text is never reported as sent", () => {
  const { outbox, prepare, claim } = setUp();
  const accepted = outbox.markAccepted(claim(), NOW, "<provider@x>");
  // Not even a person's retry reopens a row that the provider accepted.
  assert.equal(prepare({ retry_by_person: true }).kind, "already");
  assert.equal(prepare({ payload_hash: "edited" }).kind, "payload_drift");
  assert.deepEqual(outbox.store.byMessageId("<provider@x>"), accepted);
  assert.equal(statusOf(accepted).confirmed_by, "provider");
  // Finding no evidence doesn't take back the provider's acceptance. Finding the mail in "sent"
  // raises the confirmation to "readback".
  assert.deepEqual(outbox.recordReconcile(accepted, undefined, NOW), { record: accepted, outcome: "still_unknown" });
  assert.equal(statusOf(outbox.recordReconcile(accepted, { source: "sent" }, NOW).record).confirmed_by, "readback");
  // The store is shared, but a row stays hidden from another workspace.
  assert.equal(new Outbox({ workspace_id: "other", store: outbox.store }).get(accepted.id), undefined);
});

test("retries end at the cap, and only a person opens the next generation", () => {
  const { outbox, prepare, claim } = setUp();
  let row = outbox.recordFailure(claim(), BUSY, NOW);
  assert.equal(statusOf(row).reason, "连不上邮件服务器");
  assert.partialDeepStrictEqual(statusOf(row, "暂停"), { state: "blocked", reason: "暂停" });
  // `claim()` picks up the same row each time, and the loop ends when a failure at the cap changes
  // its status.
  while (row.status === "failed_retryable") row = outbox.recordFailure(claim(), BUSY, NOW);
  const reason = `自动重试 ${OUTBOX_MAX_ATTEMPTS} 次都没发出去`;
  // A hold shows on a row that still waits for a retry, but doesn't cover up a final failure.
  assert.partialDeepStrictEqual(statusOf(row, "暂停"), { state: "failed_final", reason });
  assert.equal(prepare().kind, "already");

  // The new generation starts with no attempts and may carry an edited text. The old row is kept,
  // so the card then has two.
  const { record } = prepare({ retry_by_person: true, payload_hash: "edited" });
  assert.partialDeepStrictEqual(record, { generation: 1, status: "prepared", attempts: 0 });
  assert.equal(outbox.store.ofCard("card").length, 2);
  assert.equal(statusOf(outbox.giveUpRetry(record, "draft_gone:withdrawn", NOW) ?? record).state, "cancelled");
});

test("an unknown outcome is checked, handed to a person once, and sent again only by requeue", () => {
  const { outbox, prepare, claim } = setUp();
  const first = claim();
  // The lease is over at exactly its TTL: one millisecond earlier the list is still empty.
  const later = new Date(T0 + OUTBOX_LEASE_TTL_MS).toISOString();
  assert.deepEqual(outbox.store.expiredLeases(Date.parse(later) - 1), []);
  assert.deepEqual(outbox.store.expiredLeases(Date.parse(later)), [first]);
  let row = outbox.expireLease(first, later) ?? assert.fail();
  assert.match(statusOf(row).reason ?? "", /重启了/);
  // The first sender reports success after its lease ran out. The row comes back as it was.
  assert.deepEqual(outbox.markAccepted(first, later), row);

  for (let check = 1; check <= MAX_RECONCILE_ATTEMPTS; check += 1) {
    const { record, outcome } = outbox.recordReconcile(row, undefined, later);
    assert.equal(outcome, check < MAX_RECONCILE_ATTEMPTS ? "still_unknown" : "exhausted");
    // The same copy is used for a second check, which must not count, or two checkers at once
    // would use up the attempts twice as fast.
    assert.equal(outbox.recordReconcile(row, undefined, later).outcome, "superseded");
    row = record;
  }
  // T0 * 2 lies decades ahead, so no waiting time can explain the empty list: the exhausted row is
  // left to a person.
  assert.deepEqual([outbox.store.unresolved(), outbox.store.dueForReconcile(T0 * 2)], [[row], []]);
  assert.equal(prepare({ retry_by_person: true }).kind, "already");

  const requeue = { outbox_id: row.id, resolution: "requeue", by: "ann", now: later } as const;
  // The second answer to the same question is refused, so a double click can't requeue twice.
  assert.deepEqual([outbox.resolveByHuman(requeue).ok, outbox.resolveByHuman(requeue).ok], [true, false]);
  const second = claim();
  // `first` belongs to the attempt before the requeue, so its late failure must leave the running
  // one alone.
  assert.equal(outbox.recordFailure(first, BUSY, later).status, "sending");
  // The new attempt gets its full number of checks again.
  assert.equal(outbox.recordFailure(second, LOST, later).reconcile_attempts, 0);
  assert.equal(outbox.store.dueForReconcile(T0 * 2).length, 1);
});

for (const [resolution, state] of [
  ["confirm", "sent_confirmed"],
  ["fail_terminal", "cancelled"],
  ["requeue", "queued"],
] as const) {
  test(`a row that was read before a person's "${resolution}" doesn't undo it`, () => {
    const { outbox, claim } = setUp();
    const sending = claim();
    const unknown = outbox.recordFailure(sending, LOST, NOW);
    outbox.resolveByHuman({ outbox_id: unknown.id, resolution, by: "ann", now: NOW });
    // Both `unknown` and `sending` were read before the person decided. None of the three late
    // reports may change the state, and `noteWarning` answers with the row as it stands.
    outbox.recordReconcile(unknown, undefined, NOW);
    outbox.recordFailure(sending, BUSY, NOW);
    assert.equal(statusOf(outbox.noteWarning(unknown, "sender", NOW)).state, state);
  });
}

test("the store's due lists agree with the predicates at every time", () => {
  const { outbox, prepare, claim } = setUp();
  // The order matters, because the due lists are compared with this array filtered by the
  // predicates.
  const rows = [
    prepare({ idempotency_key: "orphan" }).record,
    prepare({ idempotency_key: "no card", approval_item_id: undefined }).record,
    outbox.recordFailure(claim({ idempotency_key: "retry" }), BUSY, NOW),
    outbox.recordFailure(claim({ idempotency_key: "unknown" }), LOST, NOW),
    outbox.markAccepted(claim({ idempotency_key: "accepted" }), NOW),
  ];
  // The times sit right at, and one millisecond before, one and two minutes, where an off-by-one
  // between list and predicate would show.
  for (const now of [0, 59_999, 60_000, 119_999, 120_000].map((ms) => T0 + ms)) {
    assert.deepEqual(
      outbox.store.dueForDrain(now),
      rows.filter((row) => isDueForDrain(row, now)),
    );
    assert.deepEqual(
      outbox.store.dueForReconcile(now),
      rows.filter((row) => isDueForReconcile(row, now)),
    );
  }
  // The row without a card is not due for draining, however late it gets.
  assert.deepEqual(outbox.store.dueForDrain(T0 * 2), [rows[0], rows[2]]);
  assert.deepEqual(outbox.store.dueForReconcile(T0 * 2, 1), [rows[3]]);
});

test("the payload hash follows the content, not how the recipients are written", () => {
  const hash = outboxPayloadHash({ to: ["a@x", "b@x"], text: "hi" });
  // Order, case and outer spaces of recipients make no difference, and an empty subject or
  // attachment list equals an absent one.
  assert.equal(outboxPayloadHash({ to: [" B@x", "a@x"], subject: "", text: "hi", attachments: [] }), hash);
  assert.notEqual(outboxPayloadHash({ to: ["a@x", "b@x"], text: "hi", attachments: ["f"] }), hash);
});
