/*
 * Checks that an approved reply leaves once, from the right mailbox and with the approved text,
 * whatever goes wrong on the way. The SMTP server is told to fail at a chosen step: a refusal is
 * known not to have sent anything and may be retried, while a connection that breaks after
 * acceptance leaves the outcome open. An open outcome is settled by the copy in Sent or by a
 * person's choice, never by sending again unasked. Beats carry out the retries and checks, so the
 * tests count mails only after enough of them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MemoryOutboxStore, Outbox } from "@plenvaro/channels/delivery";
import { membersOf } from "@plenvaro/contracts/cards";
import { defineFeature } from "../../src/assembly/feature.ts";
import { mail } from "../../src/mail/feature.ts";
import { mailKeysOf } from "../../src/mail/outbound/send-progress.ts";
import { connectMailbox, dataOf, startTestServer, until } from "../../src/testing/index.ts";
import { draftFor } from "../cards/card-kit.ts";
import { brandOf } from "../runs/run-kit.ts";
import {
  ANN_ID,
  approve,
  approveAndSend,
  cardOf,
  cardsOf,
  mailOf,
  NEEDS_DOVECOT,
  passBeats,
  progressOf,
  sharedMailWorld,
  startWithDraft,
} from "./mail-kit.ts";

const world = sharedMailWorld();
const UNKNOWN = "发送时连接中途断了 / 超时了，不知道发没发出去";

test("a send that was cut off ends applied when its copy is found in Sent", NEEDS_DOVECOT, async (t) => {
  const { server, owner, mailbox, card, sent } = await startWithDraft(t, world());
  // With this the mailbox files a copy even though the sender never hears that the mail was
  // accepted. That copy is the only proof of the send.
  mailbox.filesSent = true;
  // The server accepts the mail and then hangs up. It counts as sent here, but the outbox can't
  // know that.
  world().smtp.failNext({ step: "accepted", action: "hang_up" });
  assert.deepEqual((await approveAndSend(server, card.id)).execution, { outcome: "not_done", reason: UNKNOWN });
  // A person's retry must not send what may have left.
  await brandOf(server).cards.retryApply(card.id, owner.person_id);
  await passBeats(server, 1);
  assert.equal((await cardOf(owner, card.id)).state, "applied");
  assert.equal(sent().length, 1);
  assert.deepEqual(cardsOf(server, "outbox_unresolved"), []);
});

// For each choice: the state the reply's card ends in, and how many mails have left in total. One
// has left already before the question is asked, so "requeue" makes two, while the other two
// options only settle the record.
for (const [choice, state, mails] of [
  ["requeue", "applied", 2],
  ["confirm", "applied", 1],
  ["fail_terminal", "withdrawn", 1],
] as const) {
  test(`without a copy a person gets one card, and "${choice}" is carried out`, NEEDS_DOVECOT, async (t) => {
    const { server, owner, card, sent } = await startWithDraft(t, world());
    world().smtp.failNext({ step: "accepted", action: "hang_up" });
    await approveAndSend(server, card.id);
    // No copy is filed in this test, so the checks run out without proof. Six beats must end in
    // one question, not one for each check, and must not send again.
    await passBeats(server, 6);
    const [question, ...more] = cardsOf(server, "outbox_unresolved");
    assert.deepEqual([more, sent().length], [[], 1]);

    await approve(owner, question?.id ?? "", { selected_option_id: choice });
    // The choice is carried out after the approval returns, so the test waits for the card's
    // state. The two beats after it would bring out a send that nobody asked for.
    await until(async () => (await cardOf(owner, card.id)).state === state);
    await passBeats(server, 2);
    assert.equal(sent().length, mails);
    // A mail that is sent again keeps its Message-ID, so both copies can be recognised as the same
    // mail.
    assert.equal(new Set(sent().map(({ parsed }) => parsed.messageId)).size, 1);
  });
}

test("a 451 is retried, and one mail arrives", NEEDS_DOVECOT, async (t) => {
  const { server, owner, card, sent } = await startWithDraft(t, world());
  world().smtp.failNext({ step: "rcpt_to", action: "refuse", code: 451 });
  await approveAndSend(server, card.id);
  await passBeats(server, 3);
  assert.equal((await cardOf(owner, card.id)).state, "applied");
  // The refused attempt counts as the first and the retry as the second. Three beats leave room
  // for a third, which must not happen.
  assert.partialDeepStrictEqual(await progressOf(owner, card.id), { state: "done", send: { attempts: 2 } });
  assert.equal(sent().length, 1);
});

test("the text that leaves is the one that the person edited", NEEDS_DOVECOT, async (t) => {
  const { server, card, sent } = await startWithDraft(t, world());
  // Only the body is replaced and the other members of the payload stay. The edited mail therefore
  // still answers Ann's, although its subject no longer shows it.
  const edited_payload = {
    ...membersOf(card.payload),
    body: { subject: "Your lamp", text: "Hi Ann, it is on its way." },
  };
  await approveAndSend(server, card.id, { action: "approve_edited", edited_payload });
  assert.deepEqual(
    sent().map(({ parsed }) => [parsed.subject, parsed.text?.trim(), parsed.inReplyTo]),
    [["Your lamp", "Hi Ann, it is on its way.", ANN_ID]],
  );
});

test("a retry waits out the halt, and one that was cancelled never leaves", NEEDS_DOVECOT, async (t) => {
  const { server, owner, card, sent } = await startWithDraft(t, world());
  world().smtp.failNext({ step: "rcpt_to", action: "refuse", code: 451 });
  await approveAndSend(server, card.id);
  // The halt begins after the first attempt has failed, so only the retry meets it. The row must
  // stay at one attempt: waiting isn't counted as a try.
  t.mock.method(brandOf(server).halt, "isHalted", () => true);
  await passBeats(server, 1);
  assert.partialDeepStrictEqual(await progressOf(owner, card.id), { send: { state: "failed_retryable", attempts: 1 } });
  t.mock.restoreAll();

  // The halt is lifted by now, so the cancellation alone is what keeps the next beat from sending.
  await dataOf(owner.post(`/v1/approvals/${card.id}/send`, { action: "cancel" }));
  await passBeats(server, 1);
  assert.equal((await progressOf(owner, card.id))?.send.state, "cancelled");
  assert.deepEqual([(await cardOf(owner, card.id)).state, sent()], ["withdrawn", []]);
});

test("a card of several mails shows the latest row of each recipient", () => {
  const outbox = new Outbox({ workspace_id: "ws", store: new MemoryOutboxStore() });
  const now = "2026-03-02T00:00:00.000Z";
  const open = (idempotency_key: string) =>
    outbox.prepare({ idempotency_key, thread_ref: "", message_id: "", payload_hash: "", retry_by_person: true, now });
  // Giving Ann's first row up lets the same key be opened again in the next line, as generation 1.
  // The keys also include change c10, whose name starts with c1, to show that it isn't taken for
  // the same change.
  outbox.giveUpRetry(open("b2b-outreach:c1:ann").record, "refused", now);
  ["b2b-outreach:c1:ann", "b2b-outreach:c1:bob", "b2b-outreach:c10:eve", "kol-outreach:c1"].forEach(open);
  // The kind decides which keys belong to a card. Both of Ann's rows share one key and only the
  // newer is shown. A kind that sends mail but has no rows yet gives an empty list, and "refund",
  // which sends none, gives undefined.
  const rowsOf = (kind: string) =>
    mailKeysOf({ id: "card", kind: "staged_change", payload: { kind, change_id: "c1" } }, outbox)?.rows.map(
      ({ idempotency_key, generation = 0 }) => `${idempotency_key} ${generation}`,
    );
  assert.deepEqual(["b2b_outreach", "kol_outreach", "b2b_reply", "refund"].map(rowsOf), [
    ["b2b-outreach:c1:ann 1", "b2b-outreach:c1:bob 0"],
    ["kol-outreach:c1 0"],
    [],
    undefined,
  ]);
});

test("a changed password is told, and with the new one the card's retry sends", NEEDS_DOVECOT, async (t) => {
  const { server, owner, mailbox, card, sent } = await startWithDraft(t, world());
  // Only the SMTP login changes on the mail server, so the password that was saved with the
  // mailbox now fails at the moment of sending.
  mailbox.smtpPassword = "another";
  const { execution } = await approveAndSend(server, card.id);
  assert.deepEqual(execution, { outcome: "not_done", reason: "邮箱登录失效了，要重新授权" });

  const { address, password, imap, smtp } = mailbox;
  // Posting the same address again stores the new SMTP password next to the unchanged one for
  // IMAP. The retry on the old card then works, so the card still finds its mailbox.
  await dataOf(owner.post("/v1/mailboxes", { address, password, smtp_password: "another", imap, smtp }));
  await brandOf(server).cards.retryApply(card.id, owner.person_id);
  assert.equal(sent().length, 1);
});

test("a reply whose mailbox was purged leaves from no other", NEEDS_DOVECOT, async (t) => {
  const { server, owner, mailbox, card } = await startWithDraft(t, world());
  // A second mailbox is connected, so there would be another way out for the reply. It must not be
  // used: the card fails, and nothing leaves under that login.
  const other = await connectMailbox(owner, world());
  await dataOf(owner.delete(`/v1/mailboxes/${mailbox.connection_id}?purge=true`));
  assert.equal((await mailOf(server)).stores.dedupe.size, 0, "the mail's text is gone from the pipeline too");
  assert.equal((await approveAndSend(server, card.id)).state, "apply_failed");
  assert.equal(world().smtp.received.filter(({ user }) => user === other.address).length, 0);
});

test("another brand finds neither the row nor its card", NEEDS_DOVECOT, async (t) => {
  const { server, owner, mailbox, card } = await startWithDraft(t, world());
  // The outcome is left open so that the row could really be resolved. The 404 for the other brand
  // then comes from whose row it is and not from its state.
  world().smtp.failNext({ step: "accepted", action: "hang_up" });
  await approveAndSend(server, card.id);
  const id = (await mailOf(server)).outbox.latest(card.id)?.id;
  const other = await server.addBrand();
  const answers = await Promise.all([
    other.get(`/v1/outbox/${id}`),
    other.get(`/v1/outbox/cards/${card.id}`),
    other.post(`/v1/outbox/${id}/resolve`, { resolution: "requeue" }),
    other.delete(`/v1/mailboxes/${mailbox.connection_id}`),
  ]);
  assert.deepEqual(
    answers.map(({ status }) => status),
    [404, 404, 404, 404],
  );

  // The owner can settle the same row, which proves that the id was right. The second call gets a
  // 409 because the row is no longer open.
  const resolve = () => owner.post(`/v1/outbox/${id}/resolve`, { resolution: "confirm" });
  assert.partialDeepStrictEqual(await dataOf(resolve()), { send: { confirmed_by: "manual" } });
  assert.equal((await resolve()).status, 409);
});

test("after a send from the wrong address the mailbox sends nothing until a person says so", async (t) => {
  // Counted outside the feature, so the number carries on when the server restarts and the
  // connector is set up again.
  let sends = 0;
  const connector = defineFeature({
    name: "test-connector",
    start(server): undefined {
      const health = async () => ({ ok: true });
      const sender_mismatch = { expected: "care@brand.example", actual: "boss@brand.example" };
      // Only the first send reports that the mail left from another address. Spreading the false
      // of later calls adds nothing, so those look like normal sends.
      const send = async () => ({ message_id: "", confirmed: true, ...(++sends === 1 && { sender_mismatch }) });
      const verifySendAs = async (address: string) => ({ address, state: "ok" as const, checked_at: "" });
      // A source that reads no mail and finds no copies, as this test is only about sending. The
      // cast lets it stand in with just the methods given here.
      const source = {
        health,
        fetchSince: async () => [],
        archive: async () => false,
        findMessageId: async () => undefined,
      };
      const mailbox = { connection_id: "c1", address: "boss@brand.example", connected_at: server.clock.now() };
      server.shared(mail).connectorMailboxes = () => [
        { ...mailbox, mailer: { send, health, verifySendAs }, sourceOf: () => source as never },
      ];
    },
  });
  const server = await startTestServer(t, { features: [connector] });
  const { owner } = server;
  const verify = () => dataOf(owner.post("/v1/mailboxes/c1/verify-send-as"));
  assert.deepEqual(await verify(), { status: null });
  await dataOf(owner.patch("/v1/mailboxes/c1", { send_as: "care@brand.example" }));
  assert.partialDeepStrictEqual(await verify(), { status: { address: "care@brand.example", state: "ok" } });
  // Proposes the card directly, without a mail or a run before it, so this test needs no mail
  // server.
  const propose = async (text: string) => {
    const payload = { channel: "email", recipients: ["ann@customer.example"], body: { subject: "Lamp", text } };
    return (await brandOf(server).cards.propose(draftFor([owner], payload))).id;
  };
  // The mail did leave, though from the wrong address, so this card is applied. The block falls on
  // what comes after it.
  assert.equal((await approveAndSend(server, await propose("Hello Ann."))).state, "applied");
  // The restart shows that the block is stored and not just held in memory.
  await server.restart();

  const second = await propose("Hello again.");
  await approveAndSend(server, second);
  assert.equal(sends, 1);
  const { send } = (await progressOf(owner, second)) ?? {};
  assert.equal(send?.state, "blocked");
  assert.match(send.reason ?? "", /实际从 boss@brand.example 发出，不是 care@brand.example/);

  // Releasing is carried out after the approval, so the test waits for its event. It only lifts
  // the block: the blocked mail doesn't leave by itself on the next beat and goes out when a
  // person retries its card.
  await approve(owner, cardsOf(server, "sender_mismatch")[0]?.id ?? "", { selected_option_id: "release" });
  await server.waitForEvent("outbound.manual_resolution");
  await passBeats(server, 1);
  assert.equal(sends, 1);
  await brandOf(server).cards.retryApply(second, owner.person_id);
  assert.equal(sends, 2);
});
