/*
 * Checks the IMAP source and the account probe against a real Dovecot server, or skips all of it
 * where Dovecot isn't installed. Each test makes its own mailbox in the shared world, so UIDs
 * start at 1 and the expected lists can name them. Mail goes in through the mailbox helper, is
 * read or changed through the source, and is then looked at again from the server's side.
 */
import assert from "node:assert/strict";
import { describe, test } from "node:test";
import { createMailProbe, ImapMailSource, listSyncFolders } from "../../src/email/index.ts";
import { dovecotMissing, sampleMail } from "../../src/testing/index.ts";
import { GBK_ORDER, sharedWorld, sourceOf } from "./fixtures.ts";

const world = sharedWorld();
const uidsOf = (mails: { uid: number }[]) => mails.map(({ uid }) => uid);

describe("the IMAP source", { skip: dovecotMissing }, () => {
  test("reads in batches above a UID, byte for byte, and marks nothing as read", async () => {
    const box = await (await world()).createMailbox();
    // With a batch of 2, three mails take two reads: UIDs 1 and 2 first, then 3 when asked for
    // what lies above 2.
    const source = sourceOf(box, { batch: 2 });
    assert.deepEqual(await source.fetchSince(0), []);
    // latin1 writes each character as the one byte of the same value, so the GBK bytes reach the
    // server unchanged. UTF-8 would turn each into two.
    const gbk = Buffer.from(sampleMail({ subject: GBK_ORDER }), "latin1");
    await box.deliver(gbk, { internalDate: "2026-03-01T10:00:00Z", flags: ["\\Flagged"] });
    await box.deliverMany([sampleMail(), sampleMail()]);

    const batch = await source.fetchSince(0);
    assert.deepEqual(uidsOf(batch), [1, 2]);
    assert.deepEqual(batch[0]?.bytes, gbk);
    assert.equal(batch[0]?.internal_date, "2026-03-01T10:00:00.000Z");
    assert.ok(batch[0]?.flags?.includes("\\Flagged"));
    assert.deepEqual(uidsOf(await source.fetchSince(2)), [3]);
    assert.deepEqual(await source.fetchSince(3), []);
    assert.ok((await box.mails()).every(({ flags }) => !flags.includes("\\Seen")));
  });

  test("a batch of large mails is cut short, and the next goes on from there", async () => {
    const box = await (await world()).createMailbox();
    // 17,000 lines of 998 characters come to about 17 MB. A small and a large mail still share a
    // batch, but the second large one has to wait for the next.
    const large = sampleMail({ text: `${"x".repeat(998)}\n`.repeat(17_000) });
    await box.deliverMany([sampleMail(), large, large, sampleMail()]);
    assert.deepEqual(uidsOf(await sourceOf(box).fetchSince(0)), [1, 2]);
    assert.deepEqual(uidsOf(await sourceOf(box).fetchSince(2)), [3, 4]);
  });

  test("reads the newest mails of a range of dates, to the second", async () => {
    const box = await (await world()).createMailbox();
    // UIDs follow the order of delivery, so 11:00 is UID 3 and 10:30 is UID 4. With a limit of 1
    // the answer is 3, which shows that newest goes by time, not by UID. The lower bound is
    // included and the upper one is not. IMAP's own date search knows whole days only, hence the
    // mail at 09:59:59.
    for (const time of ["09:59:59", "10:00:00", "11:00:00", "10:30:00", "12:00:00"]) {
      await box.deliver(sampleMail(), { internalDate: `2026-03-01T${time}Z` });
    }
    const read = async (limit: number) =>
      uidsOf(await sourceOf(box).fetchSinceDate("2026-03-01T10:00:00Z", limit, { before: "2026-03-01T12:00:00Z" }));
    assert.deepEqual(await read(10), [2, 3, 4]);
    assert.deepEqual(await read(1), [3]);
  });

  test("moves and appends into a folder that is missing, and doesn't claim to have moved a mail that is gone", async () => {
    const box = await (await world()).createMailbox();
    const source = sourceOf(box);
    const uid = await box.deliver(sampleMail());
    assert.equal(await source.archive(uid, "Brenmoor", true), true);
    assert.deepEqual((await box.mails("Brenmoor"))[0]?.flags, ["\\Seen"]);
    // An IMAP server raises no error for a UID that no longer exists, so a plain OK wouldn't prove
    // that a mail was moved or marked.
    assert.equal(await source.archive(uid, "Brenmoor", true), false);
    assert.equal(await source.markRead(uid), false);

    assert.equal(await source.appendMessage("已归档", sampleMail({ messageId: "<copy@x>" }), { seen: true }), true);
    assert.equal((await box.mails("已归档")).length, 1);
    // The search goes on past a folder that doesn't exist, and finds the id without its angle
    // brackets. The call below names no folders, and its default ones don't include this folder.
    assert.equal(await source.findMessageId("copy@x", ["No such folder", "已归档"]), "已归档");
    assert.equal(await source.findMessageId("copy@x"), undefined);
    assert.deepEqual((await listSyncFolders(source))?.folders, [
      "INBOX",
      "Sent",
      "Brenmoor",
      "Archive",
      "Junk",
      "Trash",
    ]);
  });

  test("writes labels as keywords", async () => {
    const box = await (await world()).createMailbox();
    const uid = await box.deliver(sampleMail(), { folder: "Archive", flags: ["old"] });
    const source = sourceOf(box).inFolder("Archive");
    assert.equal(await source.supportsKeywords(), true);
    assert.equal(await source.changeFlags(uid, { add: ["orders"], remove: ["old"] }), true);
    assert.deepEqual((await box.mails("Archive"))[0]?.flags, ["orders"]);
  });

  test("without a login the reads throw, and everything else answers its neutral result", async () => {
    const box = await (await world()).createMailbox();
    // Three ways to have no login: no password at all, a connection without a credential source,
    // and a password the server refuses.
    const cases = [
      [{ config: box.imap }, /^IMAP 收信要口令/],
      [{ config: { ...box.imap, connection_id: "c1" } }, /没装配 CredentialSource/],
      [
        { config: { ...box.imap, connection_id: "c1" }, credentials: { password: () => "wrong" } },
        /^IMAP (拉取|对账搜索)失败/,
      ],
    ] as const;
    for (const [options, message] of cases) {
      const source = new ImapMailSource(options);
      // These reads must throw, since an empty answer would look like a mailbox without new mail,
      // or like a message that was never stored.
      await assert.rejects(source.fetchSince(0), { code: "unauthenticated", message });
      await assert.rejects(source.findMessageId("a@b"), { code: "unauthenticated", message });
      const answers = [
        source.uidValidity(),
        source.archive(1, "X", true),
        source.appendMessage("X", "x"),
        source.listFolders(),
      ];
      assert.deepEqual(await Promise.all(answers), [0, false, false, []]);
      assert.match((await source.health()).detail ?? "", /^imap: ./);
    }
  });

  test("the probe names what is wrong with an account, without showing the password", async () => {
    const { smtp, ...mailWorld } = await world();
    const box = await mailWorld.createMailbox();
    const account = { imap: { ...box.imap, connection_id: "new" }, smtp: { ...box.smtp, connection_id: "new" } };
    const check = (imap: object, imapPassword = box.password, smtpPassword = box.password) =>
      createMailProbe().check({ ...account, imap: { ...account.imap, ...imap } }, imapPassword, smtpPassword);

    assert.deepEqual(await check({}), { ok: true, reason: "ok", detail: "收信登录与发信握手都通过" });
    assert.equal((await check({}, "wrong")).reason, "bad_credentials");
    assert.equal((await check({ port: 1 })).reason, "unreachable");
    assert.equal((await check({ secure: true })).reason, "tls_failed");
    // The server's refusal repeats the password, so passing its text on unmasked would show it in
    // the detail.
    smtp.failNext({ step: "auth", action: "refuse", code: 535, text: "Bad password hunter2" });
    const refused = await check({}, box.password, "hunter2");
    assert.match(refused.detail, /^发信服务器不认.*（smtp: .*535 Bad password \*\*\*.*）$/);
  });
});
