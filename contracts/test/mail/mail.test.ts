import assert from "node:assert/strict";
import { test } from "node:test";
import * as mail from "@plenvaro/contracts/mail";
import { assertSurvivesJunk } from "../junk.ts";

const NOW = "2026-03-10T12:00:00.000Z";

function recorded(...reasons: mail.SuppressionReason[]): mail.SuppressionRecord {
  let record: mail.SuppressionRecord | undefined;
  for (const [n, reason] of reasons.entries()) {
    const note = reason === "bounce_soft" && { note: `full ${n}` };
    record = mail.recordSuppression(record, { key: "k", hint: `h${n}`, reason, at: `t${n}`, source: `s${n}`, ...note });
  }
  assert.ok(record);
  return record;
}

test("a record counts every soft bounce and keeps the strongest reason with its source and note", () => {
  const soft = recorded("bounce_soft", "bounce_soft", "bounce_soft");
  assert.deepEqual([soft.note, soft.source, soft.at], ["full 0", "s0", "t2"]);
  assert.match(mail.suppressionReasonText(soft), /连续 3 次/);
  const hard = { key: "k", hint: "h0", reason: "bounce_hard", soft_count: 2, first_at: "t0", at: "t2", source: "s1" };
  assert.deepEqual(recorded("bounce_soft", "bounce_hard", "bounce_soft"), hard);

  const ascending = ["bounce_soft", "manual", "bounce_hard", "unsubscribe", "complaint"] as const;
  for (const [index, reason] of ascending.entries()) {
    const weaker = ascending.slice(0, index);
    assert.equal(recorded(...weaker, reason, ...weaker).reason, reason);
  }
});

test("a suppressed mailbox is found under every spelling, and reported once", () => {
  const recipients = ["b@shop.example", "Anna <Anna.Lee+pr@Gmail.com>", "annalee@gmail.com", "a.b@shop.example"];
  assert.deepEqual(mail.suppressedRecipients(recipients, [" ANNALEE@gmail.com", "ab@shop.example"]), [recipients[1]]);
  assert.equal(mail.suppressionHint("Anna <Anna@shop.example>"), "a***@shop.example");
});

test("aliases and kinds of Google accounts", () => {
  for (const [address, alias, kind] of [
    [" First.Last+news@GoogleMail.com", "firstlast@googlemail.com", "personal"],
    ["First.Last+news@shop.example", "first.last@shop.example", "workspace"],
    ["+a+b@localhost", "+a+b@localhost", "unknown"],
    ["No+Address ", "no+address", "unknown"],
    ["@gmail.com", "@gmail.com", "unknown"],
  ]) {
    assert.deepEqual([mail.normalizeEmailAlias(address), mail.gmailAccountKind(address)], [alias, kind]);
  }
});

test("a delivery status notification gives its class, recipient and diagnostic", () => {
  const report = (final: string) =>
    `Reporting-MTA: dns; mx.example\r\n\r\nOriginal-Recipient: rfc822;first@b.example\r\n final-recipient: ${final}\r\n` +
    "Action: failed\r\nStatus: 5.1.1\r\nDiagnostic-Code: smtp; 550 User unknown \r\n";
  assert.deepEqual(mail.parseDsnFields(report("rfc822;\r\n Anna@B.example")), {
    status_class: "5",
    recipient: "anna@b.example",
    diagnostic: "smtp; 550 User unknown",
  });
  assert.equal(mail.parseDsnFields(report("rfc822; <anna@b.example>")).recipient, "first@b.example");
  assert.deepEqual(mail.parseDsnFields("Order Status: 5.1.1"), {
    status_class: null,
    recipient: null,
    diagnostic: null,
  });
});

const BOUNCES = {
  hard: [
    "452 4.2.2 at first, then 550-5.1.1 The email account that you tried to reach is gone",
    "Remote server returned status 5.1.10.",
    "550 <anna@b.example>: Recipient address rejected: User\r\n    unknown in virtual mailbox table",
    "Your message wasn't delivered to anna@b.example because the address couldn't be found, or is unable to receive mail.",
    "554 delivery error: dd This user doesn't have a b.example account",
    "550 Requested action not taken: mailbox unavailable",
    "550 No Such User Here",
    "退信原因：收件人邮件地址（anna@b.example）不存在，邮件无法送达。",
    "查無此人",
    "该账号已被注销",
  ],
  soft: [
    "host mx.b.example[10.5.12.3] said: 452 4.2.2 Over quota",
    "host 5.12.3.44 did not answer",
    "This is a permanent error. The following address(es) failed: anna@b.example mailbox is full",
    "450 Recipient address rejected: Greylisted for 5 minutes",
    "This is a permanent error. 552 Message size exceeds fixed limit",
    "对方拒收：收件人邮箱空间不足",
    "邮件被拒收，发信频率过高，请稍后再试",
    "Undeliverable: Our spring collection",
    "I am out of the office; the invoice couldn't be found, sorry.",
    "您要的那款颜色不存在，我们换一个。",
  ],
};

test("bounces as mail servers word them", () => {
  for (const [hardness, texts] of Object.entries(BOUNCES)) {
    for (const text of texts) assert.equal(mail.bounceHardness({ bounce_type: "complaint" }, text), hardness, text);
  }
  assert.equal(mail.bounceHardness({ bounce_type: "soft" }, "550 5.1.1"), "soft");
});

test("unsubscribe headers offer only targets that can't break out of them", () => {
  const byMail = { "List-Unsubscribe": "<mailto:stop@a.example?subject=unsubscribe>" };
  assert.deepEqual(mail.buildUnsubscribeHeaders({ mailto: " stop@a.example\n", https_url: "https://a.example/u" }), {
    "List-Unsubscribe": `<https://a.example/u>, ${byMail["List-Unsubscribe"]}`,
    "List-Unsubscribe-Post": "List-Unsubscribe=One-Click",
  });
  for (const bad of [" ", "https://a.example/\r\nBcc:x@b.example", "https://a.example/>,<x", "a\0b", "a\u0085b"]) {
    assert.deepEqual(mail.buildUnsubscribeHeaders({ mailto: "stop@a.example", https_url: bad }), byMail);
    assert.deepEqual(mail.buildUnsubscribeHeaders({ mailto: bad }), {});
  }
});

test("the quota counts the 24 hours up to now", () => {
  const sent_at = ["2026-03-09T12:00:00.000Z", "2026-03-09T12:00:00.001Z", NOW, "2026-03-10T12:00:01Z", "never"];
  const quota = (cap: number, now = NOW) => mail.outreachQuota({ cap, sent_at, now });
  assert.deepEqual(quota(3), { cap: 3, sent_today: 2, remaining: 1, allowed: true });
  assert.deepEqual(quota(0), { cap: 0, sent_today: 2, remaining: 0, allowed: false });
  assert.equal(quota(3, "no time").allowed, false);
});

test("a mailbox warms up from its first send", () => {
  const cap = (more: object) => mail.warmupCap({ policy: { warmup_days: 2, cap_new: 5 }, now: NOW, ...more });
  const warmed = { cap: mail.DEFAULT_WARMUP.cap_warmed, warming: false };
  assert.deepEqual(cap({ first_sent_at: "never" }), { cap: 5, warming: true, warm_from: "2026-03-12T12:00:00.000Z" });
  assert.equal(cap({ first_sent_at: "2026-03-08T12:00:01Z" }).warm_from, "2026-03-10T12:00:01.000Z");
  assert.deepEqual(cap({ first_sent_at: "2026-03-08T12:00:00Z" }), warmed);
  assert.deepEqual(cap({ established: true }), warmed);
});

test("nothing that reads outside values throws on junk", async () => {
  const { bounceHardness, buildUnsubscribeHeaders, gmailAccountKind, normalizeEmailAlias, outreachQuota } = mail;
  const { parseDsnFields, suppressedRecipients, suppressionHint, suppressionKey, warmupCap } = mail;
  await assertSurvivesJunk(
    {
      bounceHardness,
      buildUnsubscribeHeaders,
      gmailAccountKind,
      normalizeEmailAlias,
      outreachQuota,
      parseDsnFields,
      suppressedRecipients,
      suppressionHint,
      suppressionKey,
      warmupCap,
    },
    "bounce_type mailto https_url cap sent_at now policy warmup_days first_sent_at".split(" "),
  );
});
