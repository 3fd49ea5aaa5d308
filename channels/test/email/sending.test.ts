/*
 * Sends replies through the adapter to a test SMTP server and checks both what arrived and what
 * the outbox row says about it. Each test gets its own mailbox and outbox, while the SMTP server
 * is shared. A fault is armed with failNext just before the send that should meet it. The central
 * rule is that a mail is sent again only when it surely did not leave the first time.
 */
import assert from "node:assert/strict";
import { describe, test } from "node:test";
import { MemoryOutboxStore, MemoryRawStore, Outbox } from "../../src/delivery/index.ts";
import {
  buildReplyHeaders,
  EmailChannelAdapter,
  type EmailAdapterOptions,
  type SmtpConfig,
} from "../../src/email/index.ts";
import { dovecotMissing, type SmtpFault } from "../../src/testing/index.ts";
import { mailerOf, sharedWorld, sourceOf, testClock } from "./fixtures.ts";

const world = sharedWorld();
/**
 * The lone dot in the text is deliberate: SMTP ends a message with such a line, so unescaped it
 * would cut off "Thanks". The fixed idempotency key makes a second send within one test meet the
 * first one's row.
 */
const REPLY = {
  idempotency_key: "card_1",
  to: ["Ann <ann@customer.example>"],
  headers: buildReplyHeaders({ subject: "订单", reply_to_message_id: "<ann@customer.example>" }),
  text: "已发货。\n.\nThanks",
};

async function setUp(options: Partial<EmailAdapterOptions> = {}, config: Partial<SmtpConfig> = {}) {
  const mailWorld = await world();
  const box = await mailWorld.createMailbox();
  const mailer = mailerOf(box, config);
  const adapter = new EmailChannelAdapter({
    address: box.address,
    clock: testClock(),
    rawStore: new MemoryRawStore(),
    outbox: new Outbox({ workspace_id: "ws", store: new MemoryOutboxStore() }),
    source: sourceOf(box),
    mailer,
    ...options,
  });
  // The server's list holds the mails of each test in this file, so they are told apart by the
  // login that sent them.
  const arrived = () => mailWorld.smtp.received.filter(({ user }) => user === box.address);
  return { smtp: mailWorld.smtp, box, mailer, adapter, arrived };
}

describe("sending over SMTP", { skip: dovecotMissing }, () => {
  test("a reply leaves once, in its conversation, and its copy goes into the folder that exists", async () => {
    const { adapter, box, arrived } = await setUp({
      sender_name: '小店 "A"\r\nBcc: x@evil.example',
      sent_archive_folder: "Brenmoor",
    });
    // The folder exists in another spelling than the configured one. The copy must go there,
    // without a second folder being made.
    await box.createFolder("brenmoor");
    const attachments = [{ filename: "发票.pdf", content_type: "application/pdf", content: Uint8Array.of(0, 255) }];
    const mail = { ...REPLY, bcc: ["boss@brand.example"], attachments };
    const { row } = await adapter.send(mail);
    assert.deepEqual([row.status, row.confirmation_source], ["confirmed", "send_result"]);
    assert.equal((await adapter.send(mail)).kind, "already");

    const [sent, ...more] = arrived();
    assert.ok(sent && more.length === 0);
    const { messageId, inReplyTo, references, subject, text, from } = sent.parsed;
    assert.deepEqual(
      [messageId, inReplyTo, references, subject, text?.trimEnd()],
      [row.message_id, "<ann@customer.example>", "<ann@customer.example>", "Re: 订单", REPLY.text],
    );
    assert.deepEqual(from?.value, [{ address: box.address, name: '小店 "A" Bcc: x@evil.example' }]);
    // Recipients go into the envelope as bare addresses, bcc included. The bcc address must then
    // not show up anywhere in the message itself.
    assert.deepEqual(sent.to, ["ann@customer.example", "boss@brand.example"]);
    assert.doesNotMatch(sent.raw.toString(), /boss@/);
    assert.deepEqual(
      sent.parsed.attachments.map((file) => [file.filename, [...file.content]]),
      [["发票.pdf", [0, 255]]],
    );
    assert.equal(await adapter.findSent(row.message_id), "brenmoor");
    assert.ok(!(await box.folders()).includes("Brenmoor"));
  });

  // Up to the data step a lost connection is harmless, since nothing was handed over, and the mail
  // may be tried again. Once data has begun the outcome is unknown. Among refusals the code
  // decides: 4xx is retryable and 5xx is final.
  const FAULTS: [SmtpFault, status: string, token: string][] = [
    [{ step: "connect", action: "hang_up" }, "failed_retryable", "connect_failed"],
    [{ step: "auth", action: "refuse", code: 454 }, "failed_retryable", "smtp_454"],
    [{ step: "auth", action: "refuse", code: 535 }, "failed_terminal", "smtp_auth_failed"],
    [{ step: "mail_from", action: "hang_up" }, "failed_retryable", "connect_failed"],
    [{ step: "rcpt_to", action: "hang_up" }, "failed_retryable", "connect_failed"],
    [{ step: "rcpt_to", action: "refuse", code: 550 }, "failed_terminal", "smtp_550"],
    [{ step: "data", action: "refuse", code: 451 }, "failed_retryable", "smtp_451"],
    [{ step: "data", action: "refuse", code: 554 }, "failed_terminal", "smtp_554"],
    [{ step: "data", action: "hang_up" }, "sent_unknown", "connection_lost"],
  ];
  for (const [fault, status, token] of FAULTS) {
    test(`${Object.values(fault).join(" ")} ends as ${status}`, async () => {
      const { adapter, smtp, box, arrived } = await setUp({ sent_archive_folder: "Sent" });
      smtp.failNext(fault);
      const { row } = await adapter.send(REPLY);
      assert.deepEqual([row.status, row.last_error], [status, token]);
      assert.deepEqual(await box.mails("Sent"), []);

      // failNext spoils one send, so this one meets a healthy server. Only a retryable row is sent
      // again, under the Message-ID it already had. For the other two statuses nothing may arrive.
      await adapter.send(REPLY);
      const ids = arrived().map(({ parsed }) => parsed.messageId);
      assert.deepEqual(ids, status === "failed_retryable" ? [row.message_id] : []);
    });
  }

  test("a mail that was taken without an answer is not sent again, and is found where the provider filed it", async () => {
    const { adapter, smtp, box, mailer, arrived } = await setUp();
    // The server itself files a copy here, as no sent_archive_folder is configured. That copy is
    // what findSent comes upon at the end.
    box.filesSent = true;
    const stall = smtp.failNext({ step: "accepted", action: "stall" });
    const sending = adapter.send(REPLY);
    // Waits until the server has the mail and holds back its answer. Any earlier, the second send
    // would not reliably find the first one under way.
    await stall.reached;
    assert.equal((await adapter.send(REPLY)).kind, "in_flight");
    // Breaks off the wait for the answer. The mail was taken but never acknowledged, so the row
    // ends as sent_unknown and a further send must not go out.
    mailer.close();
    const { row } = await sending;
    assert.equal(row.status, "sent_unknown");
    await adapter.send(REPLY);
    assert.equal(arrived().length, 1);
    assert.equal(await adapter.findSent(row.message_id), "Sent");
  });

  test("a server that stays silent before the data is tried again", async () => {
    // The short timeout turns a silent server into a failure within half a second.
    const { adapter, smtp } = await setUp({}, { timeout_ms: 500 });
    smtp.failNext({ step: "connect", action: "stall" });
    assert.equal((await adapter.send(REPLY)).row.status, "failed_retryable");
  });

  test("a refused recipient among accepted ones is a warning", async () => {
    // The archive is switched off although a folder is named, and the row ends as
    // accepted_by_provider, not as confirmed like in the first test.
    const { adapter, smtp, arrived } = await setUp({ sent_archive_folder: "Sent", sent_archive_enabled: false });
    smtp.failNext({ step: "rcpt_to", recipient: "gone@customer.example", action: "refuse", code: 550 });
    const { row } = await adapter.send({ ...REPLY, cc: ["gone@customer.example"] });
    assert.equal(row.status, "accepted_by_provider");
    assert.match(row.warning ?? "", /1 个收件人/);
    assert.deepEqual(
      arrived().map(({ to }) => to),
      [["ann@customer.example"]],
    );
  });

  test("health names each side that is missing or broken", async () => {
    // The two sides weigh differently: without a source the adapter is still ok and only says so,
    // while without a mailer it is not.
    assert.deepEqual(await (await setUp()).adapter.health(), { ok: true });
    assert.deepEqual(await (await setUp({ source: undefined })).adapter.health(), { ok: true, detail: "imap: 未配置" });
    assert.deepEqual(await (await setUp({ mailer: undefined })).adapter.health(), {
      ok: false,
      detail: "smtp: 未配置",
    });
    const { adapter, box } = await setUp();
    // Changes the password on the server alone, so the mailer's login is refused with 535.
    box.smtpPassword = "changed";
    assert.match((await adapter.health()).detail ?? "", /^smtp: .*535/);
  });
});
