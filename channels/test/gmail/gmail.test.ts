import assert from "node:assert/strict";
import { test } from "node:test";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { MemoryRawStore } from "../../src/delivery/index.ts";
import { EmailChannelAdapter } from "../../src/email/adapter/email-channel-adapter.ts";
import { classifySendFailure } from "../../src/email/smtp/send-failure.ts";
import {
  GMAIL_ACTIONS,
  GmailConnectorMailer,
  GmailConnectorMailSource,
  gmailMovePlan,
  gmailUid,
  spamKindOfTriage,
  spamRuleVerdict,
} from "../../src/gmail/index.ts";
import { GmailStandIn } from "../../src/testing/gmail-stand-in.ts";

const NOW = Date.parse("2026-03-01T10:00:00Z");
const ADDRESS = "shop@gmail.com";
const REQUEST = {
  from: ADDRESS,
  to: ["ann@x.com"],
  subject: "Re",
  text: "hi",
  message_id: "<own@x>",
  idempotency_key: "k",
};
/**
 * Mails are compared by the first word of their subject, cut from the raw source.
 */
const namesOf = (mails: { source: string }[]) => mails.map(({ source }) => /Subject: (\w+)/.exec(source)?.[1]);

function setUp() {
  const gmail = new GmailStandIn(ADDRESS, () => NOW);
  const options = { address: ADDRESS, run: gmail.run, now: () => NOW };
  // A smaller age means a newer mail. The default labels make it unread mail in the inbox.
  const deliver = (name: string, age_ms: number, labels = ["INBOX", "UNREAD"]) =>
    gmail.deliver(`From: ann@x.com\r\nSubject: ${name}\r\nMessage-ID: <${name}@x>\r\n\r\nhi`, {
      received_ms: NOW - age_ms,
      labels,
    });
  return {
    gmail,
    options,
    deliver,
    source: new GmailConnectorMailSource(options),
    mailer: new GmailConnectorMailer(options),
  };
}

test("after a long pause the read goes on at the cursor, however much came", async () => {
  const { deliver, options } = setUp();
  const cursor = gmailUid(deliver("read", 30 * DAY_MS));
  // m0 is the oldest and each next mail is one second newer. Reading on from the cursor with a
  // limit of 2 must give m0 and m1. A read that began at the newest end would give m618 and m619
  // and skip the rest.
  for (let n = 0; n < 620; n += 1) deliver(`m${n}`, 29 * DAY_MS - n * 1000);
  const source = new GmailConnectorMailSource({ ...options, known: () => [cursor] });
  assert.deepEqual(namesOf(await source.fetchSince(cursor, 2)), ["m0", "m1"]);
});

test("mail below the cursor reaches the handler once, also after a broken read and a failed hand-over", async () => {
  const { gmail, deliver, source } = setUp();
  const clock = { now: () => new Date(NOW).toISOString() };
  const adapter = new EmailChannelAdapter({ clock, address: ADDRESS, source, rawStore: new MemoryRawStore() });
  const seen: { source: string }[] = [];
  const poll = () => adapter.poll((raw) => seen.push(raw));
  deliver("new", 0);
  await poll();
  // Received two seconds before "new", which has already moved the cursor, so a read that only
  // looks above the cursor would miss it.
  deliver("late", 2000);
  const { id } = deliver("later", 1000);
  // Makes any action on "later" throw, so the round breaks while "late" and "later" are both still
  // waiting.
  gmail.before = (_action, input) => assert.notEqual(input.messageId, id);
  await assert.rejects(poll(), /Gmail 拉取失败/);
  gmail.before = () => {};
  // The first of these rounds delivers both mails, and the second must add nothing.
  await poll();
  await poll();
  assert.deepEqual(namesOf(seen), ["new", "late", "later"]);

  deliver("unlucky", 500);
  // Here the handler fails and not the read, so the poll itself does not reject. The mail has to
  // come again in the next round.
  await adapter.poll(() => assert.fail("disk full"));
  await poll();
  assert.equal(namesOf(seen)[3], "unlucky");
});

test("a dated read gives the newest mails up to the exact bound, and spam is only looked at", async () => {
  const { deliver, source } = setUp();
  for (const [name, age] of Object.entries({ a: 9000, b: 8000, c: 600, d: 400 })) deliver(name, age);
  const spam = deliver("s", 700, ["SPAM"]);
  // The bound lies 500 ms back, so d at 400 ms is out and c at 600 ms is in, although both fall
  // within the same second. Of a, b and c the two newest are given, older first. The spam mail at
  // 700 ms must not count, or it would push out b.
  const before = new Date(NOW - 500).toISOString();
  const mails = await source.fetchSinceDate("2026-02-01T00:00:00Z", 2, { before });
  assert.deepEqual(namesOf(mails), ["b", "c"]);
  assert.equal(await source.archive(mails[0]?.uid ?? 0, "Brenmoor", true), false);
  assert.partialDeepStrictEqual(await source.listSpam(0.5), [{ gmail_id: spam.id, from: "ann@x.com", subject: "s" }]);
  assert.partialDeepStrictEqual(await source.fetchSpamRaw(spam.id), { mailbox: "SPAM", flags: ["\\Seen"] });
});

test("archiving makes the label, and the mail is found in that folder", async () => {
  const { deliver, source, options } = setUp();
  const mail = deliver("a", 0);
  await source.fetchSince(0);
  assert.equal(await source.archive(gmailUid(mail), "My desk", false), true);
  // Even a read from 0 finds nothing, since the mail has left the inbox. It keeps its UID under
  // the new label, which is found in any case.
  assert.deepEqual(await source.fetchSince(0), []);
  const desk = new GmailConnectorMailSource({ ...options, folder: "my Desk" });
  assert.partialDeepStrictEqual(await desk.fetchSince(0), [{ uid: gmailUid(mail) }]);
  assert.ok(mail.labels.includes("UNREAD"));
});

test("a reply joins its thread and is read back; one that can't be read back has left all the same", async () => {
  const { gmail, deliver, mailer, source } = setUp();
  const { thread_id } = deliver("asked", 0);
  // The mail named in in_reply_to is not in the mailbox, so the thread must be found through the
  // older entry in references.
  const answer = await mailer.send({
    ...REQUEST,
    bcc: ["Bob <bob@x.com>"],
    in_reply_to: "<gone@x>",
    references: "<asked@x> <gone@x>",
  });
  // Gmail's own Message-ID replaces the requested one, and reading the mail back is how the mailer
  // learns it.
  assert.deepEqual(answer, { message_id: "<sent1@mail.gmail.com>", confirmed: true });
  assert.equal(gmail.mails[1]?.thread_id, thread_id);
  assert.match(gmail.mails[1].source, /^Bcc: bob@x.com\r\n/);
  assert.equal(await source.findMessageId(answer.message_id), "SENT");
  // Only the read-back fails. The send must still resolve, with the requested ID and without
  // confirmed, because a rejection would suggest that the mail never left.
  gmail.before = (action) => assert.notEqual(action, GMAIL_ACTIONS.fetch);
  assert.deepEqual(await mailer.send(REQUEST), { message_id: "<own@x>" });
});

test("an alias sends only while it is verified, and never as the primary address unnoticed", async () => {
  const { gmail, mailer } = setUp();
  const send = () => mailer.send({ ...REQUEST, from: "Help <help@shop.com>" });
  // Both handlers go into one then call, so the failure raised for an unexpected success is not
  // itself classified as a send failure.
  const refusal = () => send().then(() => assert.fail("sent"), classifySendFailure);
  gmail.before = () => assert.fail("offline");
  // While the aliases can't be looked up, nothing is known against this one, so the send may be
  // retried. A pending alias is a definite no.
  assert.equal((await refusal()).status, "failed_retryable");
  assert.match((await mailer.health()).detail ?? "", /^gmail: offline/);
  gmail.before = () => {};
  gmail.sendAs.set("help@shop.com", "pending");
  assert.equal((await refusal()).status, "failed_terminal");
  assert.equal(gmail.mails.length, 0);

  gmail.sendAs.set("help@shop.com", "accepted");
  assert.equal((await send()).sender_mismatch, undefined);
  // The alias disappears after it was found verified. The next send still goes out, but from the
  // primary address, and reports the mismatch. The one after that is refused.
  gmail.sendAs.clear();
  assert.deepEqual((await send()).sender_mismatch, { expected: "help@shop.com", actual: ADDRESS });
  await assert.rejects(send(), /没添加成/);
});

test("a move between folders is a change of labels", () => {
  // Leaving a folder removes its label, and INBOX goes with it unless it is the target. In the
  // first row both names mean the same label, so VIP must not be removed after vip is added.
  // Archive adds nothing: it is simply mail without INBOX.
  for (const [from, to, kind, add, remove] of [
    ["VIP", "vip", "labels", ["vip"], ["INBOX"]],
    ["VIP", "Brenmoor", "labels", ["Brenmoor"], ["INBOX", "VIP"]],
    ["SPAM", "INBOX", "labels", ["INBOX"], ["SPAM"]],
    ["Brenmoor", "Spam", "labels", ["SPAM"], ["INBOX", "Brenmoor"]],
    ["Trash", "Archive", "untrash_then_labels", [], ["INBOX"]],
    ["VIP", "Trash", "trash", [], []],
  ] as const) {
    assert.deepEqual(gmailMovePlan(from, to), { kind, add, remove });
  }
});

test("spam is rescued by who wrote it and what it is about", () => {
  // A known sender helps only if a person could be writing, so no-reply stays "no". A doubtful
  // subject lowers a known sender to "uncertain", and a fitting one lifts an unknown sender to it.
  for (const [from, subject, known_sender, verdict, kind] of [
    ["Shop <no-reply@x.com>", "Your order", true, "no", undefined],
    ["ann@x.com", "Hello", true, "likely", "customer"],
    ["ann@x.com", "Bitcoin", true, "uncertain", undefined],
    ["ann@x.com", "Hello", false, "no", undefined],
    ["ann@x.com", "SEO partnership", false, "no", undefined],
    ["ann@x.com", "订单和合作", false, "uncertain", "creator"],
  ] as const) {
    const judged = spamRuleVerdict({ from, subject }, { known_sender });
    assert.deepEqual([judged.verdict, judged.kind], [verdict, kind], subject);
  }
  const triage = { confidence: 0.9, labels: [], route: "b2b" as const };
  // Each change is laid over a confident b2b result, which alone gives customer. The partnership
  // kind outranks the route, while a suspicious label or a low confidence rules out a rescue.
  const changes = [{}, { kind: "partnership" as const }, { labels: ["suspicious"] }, { confidence: 0.1 }];
  assert.deepEqual(
    changes.map((change) => spamKindOfTriage({ ...triage, ...change })),
    ["customer", "creator", undefined, undefined],
  );
});
