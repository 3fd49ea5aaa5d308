/*
 * Runs the mail adapter's poll against an IMAP mailbox and checks which UIDs it hands out, what it
 * does to the mails and what it remembers between rounds. setUp gives each test its own mailbox,
 * clock and state store. What one round leaves in that store steers the next, so the rounds within
 * a test depend on their order. The last test needs no server: it feeds raw mail to toInbound and
 * checks the event that results.
 */
import assert from "node:assert/strict";
import { describe, test } from "node:test";
import { MemoryMailboxStateStore, MemoryRawStore, textOfEvent } from "../../src/delivery/index.ts";
import {
  DEFAULT_SCAN_LEASE_MS,
  EmailChannelAdapter,
  POISON_MESSAGE_MAX_ATTEMPTS,
  type EmailAdapterOptions,
  type RawEmail,
} from "../../src/email/index.ts";
import { dovecotMissing, sampleMail } from "../../src/testing/index.ts";
import { sharedWorld, sourceOf, testClock } from "./fixtures.ts";

const world = sharedWorld();

/**
 * The mails in a new mailbox are numbered from 1, so the tests name them by UID: with three mails
 * they are 1, 2 and 3.
 */
async function setUp(mails: number, options: Partial<EmailAdapterOptions> = {}) {
  const box = await (await world()).createMailbox();
  await box.deliverMany(Array.from({ length: mails }, () => sampleMail()));
  const clock = testClock();
  const state = new MemoryMailboxStateStore();
  const all = {
    address: box.address,
    clock,
    rawStore: new MemoryRawStore(),
    source: sourceOf(box),
    mailbox_state: state,
  };
  // Later spreads win. Whatever is not overridden is the same object in each adapter, so two
  // adapters from one setUp contend for one lease in one state store.
  const adapterWith = (more: Partial<EmailAdapterOptions>) => new EmailChannelAdapter({ ...all, ...options, ...more });
  const adapter = adapterWith({});
  /** The UIDs that a round offers, of which `failing` throw. */
  const offered = async (...failing: number[]) => {
    const uids: number[] = [];
    // The UID is noted before the throw, so a failing mail still counts as offered. The error has
    // 600 characters, more than the 500 that a stored fault keeps.
    await adapter.poll(({ uid }) => {
      uids.push(uid);
      if (failing.includes(uid)) throw new Error("x".repeat(600));
    });
    return uids;
  };
  return { box, clock, state, adapter, adapterWith, offered };
}

describe("the channel poll", { skip: dovecotMissing }, () => {
  test("moves only what was taken in, and offers no mail twice", async () => {
    const actions: string[] = [];
    const { box, adapter, offered } = await setUp(3, {
      archive_folder: "Brenmoor",
      on_mailbox_action: ({ action, status, uid, reason = "" }) =>
        actions.push(`${action} ${status} ${uid} ${reason}`.trim()),
    });
    // Indexed by UID less one. Mail 1 is archived, mail 2 is only observed because of its skip
    // reason, and mail 3 causes no action, since "yes" is not the boolean true.
    const outcomes = [{ support: true }, { support: true, skip: "owned_elsewhere" }, { support: "yes" }];
    assert.equal(await adapter.poll(({ uid }) => outcomes[uid - 1]), 3);
    assert.deepEqual(actions, ["archive completed 1", "observe completed 2 owned_elsewhere"]);
    assert.equal((await box.mails("Brenmoor")).length, 1);
    assert.deepEqual(await offered(), []);
  });

  test("passes over mail from before the connection, and touches nothing in shadow mode", async () => {
    // The connection falls 0.9 s into a second, while IMAP keeps arrival times in whole seconds.
    // The mail stamped 10:00:00 must therefore still count as new, and only the one from 09:59:59
    // is passed over.
    const support_mailbox = { shadow_mode: true, connected_at: "2026-03-01T10:00:00.900Z" };
    const { box, adapter } = await setUp(0, { archive_folder: "Brenmoor", support_mailbox });
    for (const time of ["09:59:59", "10:00:00"])
      await box.deliver(sampleMail(), { internalDate: `2026-03-01T${time}Z` });
    const uids: number[] = [];
    // push returns the new length, so support is true for each mail. Outside shadow mode that
    // answer would get it archived.
    await adapter.poll(({ uid }) => ({ support: uids.push(uid) > 0 }));
    assert.deepEqual(uids, [2]);
    assert.deepEqual(
      (await box.mails()).map(({ flags }) => flags),
      [[], []],
    );
  });

  test("two failing mails are set aside one after the other, until the folder is rebuilt", async () => {
    const setAside: number[] = [];
    const { box, state, offered } = await setUp(3, {
      on_folder_fault: ({ quarantined, fault }) => quarantined && setAside.push(fault.failed_uid),
    });
    // Mail 3 goes through in the first round, yet comes again in each one, because the failing
    // mail 1 holds the read position back. Only the first failing mail uses up its attempts, so
    // mail 2 needs a full set of rounds of its own after mail 1 is set aside.
    for (let round = 0; round < POISON_MESSAGE_MAX_ATTEMPTS; round++) assert.deepEqual(await offered(1, 2), [1, 2, 3]);
    for (let round = 0; round < POISON_MESSAGE_MAX_ATTEMPTS; round++) assert.deepEqual(await offered(1, 2), [2, 3]);
    assert.deepEqual(await offered(), []);
    assert.deepEqual(setAside, [1, 2]);
    assert.equal(state.fault(box.address, "INBOX")?.last_error.length, 500);

    // A new UIDVALIDITY means that old UIDs say nothing about the mails now in the folder. The
    // read position and the faults are both dropped, and even the mails set aside are offered
    // again.
    await box.changeUidValidity();
    assert.deepEqual(await offered(), [1, 2, 3]);
    assert.deepEqual(state.faults(box.address), []);
  });

  test("a mail that goes through after all leaves no fault behind", async () => {
    const { box, state, offered } = await setUp(1);
    await offered(1);
    assert.deepEqual(await offered(), [1]);
    assert.deepEqual(state.faults(box.address), []);
  });

  test("one round at a time, however long it takes", async () => {
    const { clock, adapter, adapterWith } = await setUp(4);
    const rivals = [adapterWith({}), adapterWith({ scan_owner: "another process" })];
    const meanwhile: number[] = [];
    await adapter.poll(async () => {
      // Four mails at half a lease each make the round last two whole leases. The rivals are still
      // turned away at each step, so the lease has to be renewed while the round runs.
      clock.advance(DEFAULT_SCAN_LEASE_MS / 2);
      for (const rival of rivals) meanwhile.push(await rival.poll(() => {}));
    });
    assert.deepEqual(meanwhile, Array(8).fill(0));
    // A refused round returns 0, just as an empty one does. leaseBusy is what tells them apart.
    assert.ok(rivals.every(({ leaseBusy }) => leaseBusy));
  });

  test("a round that fails gives the lease back, and one whose lease was taken over ends", async () => {
    const { box, clock, state, adapter, adapterWith } = await setUp(2);
    // The clock does not move between this failure and the poll at the end of the test. Had the
    // lease been kept, that poll would return 0 without calling takeOver, and the expected
    // conflict would not come.
    await assert.rejects(
      adapterWith({ source: sourceOf(box, { port: 1 }) }).poll(() => {}),
      /IMAP 拉取失败/,
    );
    const takeOver = () => {
      clock.advance(DEFAULT_SCAN_LEASE_MS);
      assert.ok(state.claimScanLease(box.address, "other", Date.parse(clock.now()), 1000));
    };
    await assert.rejects(adapter.poll(takeOver), { code: "conflict" });
  });

  test("the receive loop polls until it is stopped, without waiting out its pause", async () => {
    const { adapter } = await setUp(1, { interval_ms: 3_600_000 });
    // Resolves with the first mail handed over. The loop then faces a pause of an hour, which stop
    // has to cut short for the test to end.
    await new Promise<RawEmail>((resolve) => adapter.start(resolve));
    await adapter.stop();
  });
});

test("a mail becomes an event without its quotes and secrets, in the thread that it answers", async () => {
  const rawStore = new MemoryRawStore();
  const adapter = new EmailChannelAdapter({
    address: "Care@Brand.example",
    clock: testClock(),
    rawStore,
    classify_sub_channel: ({ reply_to_email }) =>
      reply_to_email ? { channel: "amazon", meta: { reply_to_email } } : undefined,
  });
  const secret = `sk-${"a1B2".repeat(10)}`;
  const first = await adapter.toInbound(
    { source: sampleMail({ messageId: "<a@x>", text: `Key ${secret}\n> old` }) },
    "ws",
  );
  assert.deepEqual(
    [first.dedupe_key, first.actor, first.secrets_scrubbed, first.sub_channel],
    ["email:<a@x>", { external_id: "ann@customer.example", display: "Ann" }, true, undefined],
  );
  // The pattern is anchored at both ends, so the quoted line must be gone as well as the key.
  assert.match(textOfEvent(first), /^Key \[redacted:\w+\]$/);
  // The stored raw copy must be scrubbed too. Falling back to the secret makes the check fail, not
  // pass, when nothing was stored.
  assert.ok(!Buffer.from(rawStore.get(first.raw_ref)?.payload ?? secret).includes(secret));

  // The subject differs from the first mail's, so only In-Reply-To can lead to the same thread.
  const source = sampleMail({ subject: "Else", inReplyTo: "<a@x>", headers: { "Reply-To": "relay@shop.example" } });
  const answer = await adapter.toInbound({ source }, "ws");
  assert.deepEqual([answer.thread, answer.channel_meta], [first.thread, { reply_to_email: "relay@shop.example" }]);
  await assert.rejects(adapter.toInbound([], "ws"), { message: "入站原始载荷必须是对象" });
  await assert.rejects(adapter.toInbound({ source: "" }, "ws"), { message: "入站邮件缺原始 MIME（source）" });
  await assert.rejects(
    adapter.poll(() => {}),
    { code: "invalid_input" },
  );
});
