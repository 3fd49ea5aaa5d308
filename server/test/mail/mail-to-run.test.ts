import assert from "node:assert/strict";
import { test } from "node:test";
import { sampleMail } from "@plenvaro/channels/testing";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { Hold } from "@quorvane-ai/kiv-llm-client/testing";
import { connectMailbox, dataOf, pollMail, until } from "../../src/testing/index.ts";
import { brandOf, calling, promptOf, settled } from "../runs/run-kit.ts";
import {
  ANN_ID,
  approveAndSend,
  cardOf,
  cardsOf,
  conversationsOf,
  DRAFTING,
  mailOf,
  NEEDS_DOVECOT,
  passBeats,
  progressOf,
  REPLY,
  runCount,
  sharedMailWorld,
  startDesk,
  startWithDraft,
  takeInMail,
} from "./mail-kit.ts";

const world = sharedMailWorld();

test("a customer's mail is answered after approval, in her conversation", NEEDS_DOVECOT, async (t) => {
  const answers = [...DRAFTING, { text: "不用回。" }];
  const { server, owner, model, mailbox, card, sent } = await startWithDraft(t, world(), { answers });
  mailbox.filesSent = true;
  await dataOf(owner.patch(`/v1/mailboxes/${mailbox.connection_id}`, { sent_copy: false, sender_name: "Lamp\nCare" }));
  assert.deepEqual(
    (await conversationsOf(server)).map(({ title }) => title),
    ["与 Ann 的往来"],
  );
  assert.equal(runCount(server), 1);
  assert.match(
    promptOf(await model.received(1)),
    /来信：\n<external_data>\n发件人：Ann[^]*My order has not arrived.*\n<\/external_data>/,
  );
  assert.deepEqual(sent(), []);

  assert.equal((await approveAndSend(server, card.id)).state, "applied");
  const [reply, ...more] = sent();
  assert.deepEqual(more, []);
  assert.partialDeepStrictEqual(reply, {
    to: ["ann@customer.example"],
    parsed: { subject: "Re: Where is my order?", inReplyTo: ANN_ID, references: ANN_ID },
  });
  assert.equal(reply?.parsed.text?.trim(), REPLY);
  assert.equal(reply?.parsed.from?.value[0]?.name, "Lamp Care");
  await passBeats(server, 1);
  assert.partialDeepStrictEqual(await progressOf(owner, card.id), {
    state: "done",
    send: { confirmed_by: "readback" },
  });
  assert.equal((await mailbox.mails("Sent")).length, 1);

  await mailbox.deliver(
    sampleMail({ to: mailbox.address, subject: "Thanks", inReplyTo: reply?.parsed.messageId ?? "" }),
  );
  await takeInMail(server);
  assert.equal((await conversationsOf(server)).length, 1);
  assert.equal(runCount(server), 2);
  assert.doesNotMatch(JSON.stringify(brandOf(server).events.read({})), /ann@customer|care\d+@brand/);
  assert.deepEqual(server.reports, []);
});

test("old mail starts no run, and new mail starts one for good", NEEDS_DOVECOT, async (t) => {
  const { server, owner } = await startDesk(t);
  const mailbox = await world().createMailbox();
  const yesterday = new Date(Date.parse(server.now()) - DAY_MS);
  const old = Array.from({ length: 120 }, (_, n) => sampleMail({ subject: `Old ${n}`, date: yesterday }));
  await mailbox.deliverMany(old, yesterday);
  await connectMailbox(owner, mailbox);
  const stored = async () => (await mailOf(server)).messages.list({ limit: 1000 }).length;
  await takeInMail(server);
  assert.deepEqual([await stored(), runCount(server)], [120, 0]);

  await mailbox.deliver(sampleMail({ to: mailbox.address }));
  await takeInMail(server);
  assert.equal(runCount(server), 1);

  await server.stayDownFor(2 * DAY_MS);
  const [filed] = await mailbox.mails("Brenmoor");
  await mailbox.move(filed?.uid ?? 0, "Brenmoor", "INBOX");
  await mailbox.changeUidValidity();
  await takeInMail(server);
  assert.deepEqual([await stored(), runCount(server)], [121, 1]);
});

test("after a restart the timer reads the mailbox without a request", NEEDS_DOVECOT, async (t) => {
  const { server, owner } = await startDesk(t);
  const mailbox = await connectMailbox(owner, world());
  await server.stop();
  await mailbox.deliver(sampleMail({ to: mailbox.address }));
  await server.restart();
  await until(() => cardsOf(server, "outbound_draft").length === 1);
});

for (const intake of ["message_sync", "channel_poll"]) {
  test(`${intake}: only a person's mail is answered, from the mailbox written to`, NEEDS_DOVECOT, async (t) => {
    const { server, owner } = await startDesk(t, { env: { PLENVARO_INBOX_INTAKE: intake } });
    const first = await connectMailbox(owner, world());
    const second = await connectMailbox(owner, world());
    const to = second.address;
    await second.deliver(sampleMail({ to, from: first.address, subject: "Ours" }));
    await second.deliver(sampleMail({ to, subject: "Out of office", headers: { "Auto-Submitted": "auto-replied" } }));
    await second.deliver(
      sampleMail({ to, subject: "RE: Lamp", messageId: ANN_ID, headers: { "Reply-To": first.address } }),
    );
    await takeInMail(server);
    assert.equal(runCount(server), 1);

    await approveAndSend(server, cardsOf(server, "outbound_draft")[0]?.id ?? "");
    assert.partialDeepStrictEqual(world().smtp.received.at(-1), {
      user: second.address,
      to: ["ann@customer.example"],
      parsed: { subject: "RE: Lamp", inReplyTo: ANN_ID },
    });
  });
}

test("a second mail waits for the run on the first, which reads no other customer's mail", NEEDS_DOVECOT, async (t) => {
  const hold = new Hold();
  const answers = [
    { text: "不用回。" },
    hold.before(calling("list_support_threads", { thread_id: "thread/<bob@customer.example>" })),
    calling("list_support_threads"),
    { text: "看过了。" },
    { text: "也看过了。" },
  ];
  const { server, owner, model } = await startDesk(t, { answers });
  const mailbox = await connectMailbox(owner, world());
  await mailbox.deliver(
    sampleMail({ from: "bob@customer.example", subject: "Bob's secret", messageId: "<bob@customer.example>" }),
  );
  await takeInMail(server);
  await mailbox.deliver(sampleMail({ messageId: ANN_ID }));
  await mailbox.deliver(sampleMail({ inReplyTo: ANN_ID, text: "It is order 1001." }));
  await pollMail(owner);
  await model.received(2);
  assert.equal(runCount(server), 2);

  hold.release();
  const afterReading = promptOf(await model.received(4));
  assert.match(afterReading, /not_found[^]*It is order 1001/);
  assert.doesNotMatch(afterReading, /secret/);
  for (const { id } of await conversationsOf(server)) await settled(owner, id);
  await passBeats(server, 1);
  assert.match(promptOf(await model.received(5)), /来信：\n<external_data>\n[^]*It is order 1001/);
});

test("a reply from the mailbox itself closes the card, and a forged one doesn't", NEEDS_DOVECOT, async (t) => {
  const { owner, mailbox, card } = await startWithDraft(t, world());
  const ours = () => sampleMail({ from: mailbox.address, to: "ann@customer.example", inReplyTo: ANN_ID });
  await mailbox.deliver(ours());
  await pollMail(owner);
  assert.equal((await cardOf(owner, card.id)).state, "pending");
  await mailbox.deliver(ours(), { folder: "Sent" });
  await pollMail(owner);
  assert.equal((await cardOf(owner, card.id)).state, "expired");
});
