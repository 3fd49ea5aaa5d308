/*
 * Pins down the pure text functions around mail: decoding, body extraction, reply and From
 * headers, thread matching by subject, header repair, and approval links. No server or store is
 * involved; each test feeds in literal strings or bytes and compares the result.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  buildReplyHeaders,
  decisionLinks,
  decodeEntities,
  displayNameOfFrom,
  flatten,
  formatFromHeader,
  normalize8bitHeaders,
  pickBodyText,
  renderApprovalEmail,
} from "../../src/email/index.ts";
import { pickThreadBySubject } from "../../src/email/threads/subject-fallback.ts";
import { GBK_ORDER } from "./fixtures.ts";

test("character references are decoded where they name a character", () => {
  // Decoding runs once: &amp;lt; becomes &lt; and must not go on to become a bare angle bracket.
  assert.equal(decodeEntities("&AMP;&#x4E2D;&#20013;&amp;lt;"), "&中中&lt;");
  // Each of these must stay as it is: a NUL, a name that a lookup in a plain object would find on
  // its prototype, a code point one past the last valid 10FFFF, and a reference without its
  // semicolon.
  const unknown = "&#0;&constructor;&#x110000;&amp";
  assert.equal(decodeEntities(unknown), unknown);
});

test("the body is what the writer wrote, without the quoted tail", () => {
  // The two cases that return their text whole guard against cutting too much: lines that merely
  // begin with On or From, and a quote with the answer below it. The last case falls back to the
  // HTML because the text is blank.
  const cases: [Parameters<typeof pickBodyText>[0], string][] = [
    [{ text: "Yes\r\n\r\nOn Monday, Ann\r\n<ann@x> wrote:\r\nOld" }, "Yes"],
    [{ text: "好的\n在 2026年3月1日，小店 写道：\n旧" }, "好的"],
    [{ text: "Ja\n-----Original Message-----\nAlt" }, "Ja"],
    [{ text: "Ok\nFrom: Shop <care@brand.example>\nSent: Monday" }, "Ok"],
    [{ text: "Hi\nOn time\nFrom: Berlin\nplease" }, "Hi\nOn time\nFrom: Berlin\nplease"],
    [{ text: "> Which size?\nLarge" }, "> Which size?\nLarge"],
    [{ text: " ", html: "<style>p{}</style><p>New &amp; good</p><div>On Monday Ann wrote:</div>Old" }, "New & good"],
  ];
  for (const [bodies, text] of cases) assert.equal(pickBodyText(bodies), text);
});

test("reply headers double neither a prefix nor an id", () => {
  assert.deepEqual(buildReplyHeaders({ subject: "Order" }), { subject: "Re: Order" });
  // The Chinese prefix already marks a reply, and an id that starts with sha256: is no Message-ID,
  // so no threading headers are written for it.
  assert.deepEqual(buildReplyHeaders({ subject: "回复：订单", reply_to_message_id: "sha256:ab" }), {
    subject: "回复：订单",
  });
  // The line break in the subject becomes a space, as it could otherwise begin a header of its
  // own. The bare id gains its brackets before it is compared, so <b@x> isn't listed twice.
  assert.deepEqual(
    buildReplyHeaders({ subject: "RE: a\r\nb", reply_to_message_id: " b@x ", references: ["<a@x>", "<b@x>"] }),
    {
      subject: "RE: a b",
      in_reply_to: "<b@x>",
      references: "<a@x> <b@x>",
    },
  );
});

test("a From header is one line, and gives its name back", () => {
  const header = formatFromHeader('A"B\\\r\n\u2028C', " Care@Brand.example\n");
  assert.equal(header, String.raw`"A\"B\\ C" <care@brand.example>`);
  assert.equal(displayNameOfFrom(header), 'A"B\\ C');
  assert.equal(displayNameOfFrom(formatFromHeader("  ", "care@brand.example")), undefined);
});

test("by subject, the sender's newest recent thread is chosen", () => {
  const thread = (updated_at: string, subject = "Order") => ({ subject, participants: ["ann@x"], updated_at });
  const pick = (subject: string, ...candidates: ReturnType<typeof thread>[]) =>
    pickThreadBySubject({ subject, from: "Ann <ANN@x>", at: "2026-03-10", candidates })?.updated_at;
  assert.equal(
    pick("Re: order", thread("2026-03-01"), thread("2026-03-05"), thread("2026-03-06", "Else")),
    "2026-03-05",
  );
  assert.equal(pick("Re: order", thread("2025-03-01")), undefined);
  // With its prefix gone this subject is empty, and two empty subjects say nothing about belonging
  // together.
  assert.equal(pick("Re:", thread("2026-03-01", "")), undefined);
});

test("raw legacy text is repaired in every header block, and nowhere else", () => {
  const mail = (inHeaders: string, charset = "gbk") =>
    Buffer.from(
      [
        `Subject: ${inHeaders}`,
        `Content-Type: multipart/mixed; charset="${charset}";`,
        "\tboundary=b",
        "",
        `Preamble: ${GBK_ORDER}`,
        "--b",
        `Content-Type: message/rfc822; charset=${charset}; name=${inHeaders}`,
        "",
        `Subject: ${inHeaders}`,
        `Content-Type: text/plain; charset=${charset}`,
        "",
        "--other",
        `Body: ${GBK_ORDER}`,
        "--b--",
      ].join("\r\n"),
      "latin1",
    );
  // The expected mail carries the UTF-8 bytes of the same word in its three header places, the
  // attached message's own header block included. The preamble and the inner body keep their GBK
  // bytes in both.
  assert.deepEqual(normalize8bitHeaders(mail(GBK_ORDER)), mail(Buffer.from("订单").toString("latin1")));
  assert.deepEqual(normalize8bitHeaders(mail(GBK_ORDER, "x-unknown")), mail(GBK_ORDER, "x-unknown"));
});

test("an approval mail carries a link for each decision, which the callback reads back", () => {
  const card = { id: "a&b", decision_token: "t 1", title: "退款\n申请", summary: `key sk-${"a1B2".repeat(10)}` };
  // approve_edited yields no link, so one link comes back for two actions.
  const links = decisionLinks("https://shop.example/decide", card, ["reject", "approve_edited"]);
  assert.deepEqual(
    links.map(({ url }) => flatten(url)),
    [{ item_id: "a&b", decision_token: "t 1", action: "reject" }],
  );
  const { subject, text } = renderApprovalEmail({ ...card, view: "redacted" }, links);
  assert.equal(subject, "[审批] 退款 申请");
  assert.ok(text.includes(`驳回：${links[0]?.url}\n\n（本邮件为脱敏视图`) && !text.includes("a1B2"));

  // When a form repeats a key, the last value counts.
  assert.deepEqual(flatten(' {"action":"approve"}'), flatten("action=reject&action=approve"));
  for (const payload of ["", "{", "[1]", [], 7, null]) assert.equal(flatten(payload), undefined);
});
