/*
 * Checks the pure rules applied to mail after it is read: folder names, kinds and positions,
 * headers, digests, follow-up dates and reminder texts. Nothing here touches a server or the
 * current time; the one store is in memory. The digest test is the only one in which functions
 * feed each other: the reference that a digest prints must be usable to read on.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  addressesOf,
  folderKindOf,
  folderPathFor,
  followUpDue,
  INBOUND_BODY_CHARS,
  inboundDigest,
  kindOfLegacy,
  locateInbound,
  MemoryMessageStore,
  nudgeTemplate,
  readMessageText,
  shiftWall,
  suggestFor,
  triageHeaders,
  type FollowUpDueInput,
} from "@plenvaro/channels/messages";
import { mail } from "./samples.ts";

test("folders are known by their names, and a desk's by any spelling", () => {
  // Spaces around a name and a bracketed parent are ignored, but not just any path ending in a
  // known name counts: "Old/Inbox" is custom. "constructor" would find an inherited property if
  // names were looked up carelessly in a plain object.
  const paths = [
    " Sent Items ",
    "[Mail]/Sent Mail",
    "INBOX.Sent",
    "Archive/2025",
    "BRENMOOR",
    "Old/Inbox",
    "constructor",
  ];
  assert.deepEqual(paths.map(folderKindOf), ["sent", "sent", "custom", "custom", "support", "custom", "custom"]);
  // An existing folder is preferred in its own spelling. "Junk" is the name used when none exists
  // yet.
  assert.deepEqual(
    [folderPathFor("spam", []), folderPathFor("sent", ["INBOX", "已发送"]), folderPathFor("kol", ["tarnwick"])],
    ["Junk", "已发送", "tarnwick"],
  );
});

test("a kind is inferred, and leads to the first open position", () => {
  assert.deepEqual(kindOfLegacy(undefined, ["orders", "billing"], "inbox"), {
    kind: "billing_system",
    confidence: 0.8,
  });
  const positions = [
    { id: "customer-care", open: false },
    { id: "assistant", open: true },
    { id: "b2b", open: true },
  ];
  // customer-care is closed, so after-sales mail goes to assistant. In the next case the suggested
  // route takes b2b although assistant comes earlier in the list.
  assert.deepEqual(suggestFor({ kind: "after_sales", needs_reply: true }, positions), {
    action: "hand",
    position: "assistant",
  });
  assert.deepEqual(suggestFor({ kind: "media", needs_reply: true, suggested_route: "b2b" }, positions), {
    action: "hand",
    position: "b2b",
  });
  assert.deepEqual(
    [true, false].map((needs_reply) => suggestFor({ kind: "billing_system", needs_reply }, positions).action),
    ["self", "notice"],
  );
});

test("headers and addresses keep their first value", () => {
  // The first List-Id is folded over two lines and must be joined with one space. The second is
  // ignored, and cookie is not among the headers kept.
  const headerLines = [
    { key: "list-id", line: "List-Id: one\r\n two" },
    { key: "list-id", line: "List-Id: 3" },
    { key: "cookie", line: "Cookie: x" },
  ];
  assert.deepEqual(triageHeaders({ headerLines }), { "list-id": "one two" });
  // Addresses are compared in lower case, so the second one is a duplicate. The group entry has no
  // address and is dropped.
  assert.deepEqual(
    addressesOf([
      { value: [{ address: "A@x.co", name: " Ann " }, { name: "group" }] },
      { value: [{ address: "a@x.co" }] },
    ]),
    [{ email: "a@x.co", name: "Ann" }],
  );
});

test("a run reads on exactly where its digest ends", () => {
  const store = new MemoryMessageStore();
  // Each emoji is one character to a reader but two units in a JavaScript string. The limit has to
  // count characters, or this text would already be cut.
  const fitting = "😀".repeat(INBOUND_BODY_CHARS);
  store.put(mail("b", { thread_id: "t", message_id: "<b>", text: `${fitting}!` }));
  // Stored after b but dated earlier, and b must name it as its previous mail.
  store.put(mail("a", { thread_id: "t", date: "2026-01-01T00:00:00Z" }));
  assert.equal(locateInbound(store, "t", "<b>")?.previous?.id, "a");
  assert.equal(locateInbound(store, "t", "<c>"), undefined);
  const digest = (body: string) => inboundDigest({ from: "Ann", subject: "", message_id: "b", body, readWith: "tool" });
  assert.equal(digest(fitting), `发件人：Ann\n来信：message/b\n正文：\n${fitting}`);
  // One character too many makes the digest print a reference and an offset. Reading from there
  // must give exactly the "!" that was left out.
  const [, ref = "", offset] = /message_id=(\S+)，message_offset=(\d+)/.exec(digest(`${fitting}!`)) ?? [];
  const page = readMessageText(store, ref, Number(offset));
  assert.deepEqual([page?.text, page?.next], ["!", undefined]);
  // The offset 2.7 is cut to 2, and three characters further on the next page starts at 5.
  assert.equal(readMessageText(store, "a", 2.7, 3)?.next, "还有后面：message_offset=5 再调一次（共 21 字）");
});

test("a follow-up is due by the brand's calendar", () => {
  // A Friday, 10:00 in New York, where the clocks go forward two days later.
  const base = { anchor_at: "2026-03-06T15:00:00Z", nudges: 0, tz: "America/New_York", business_days: 3 };
  // Three business days from Friday 10:00 end on Wednesday 10:00, now 14:00 UTC because the clocks
  // have changed. At an offset of 600 minutes the anchor is already Saturday 01:00, so Wednesday
  // 01:00 is still Tuesday 15:00 UTC. After two nudges the wait is twelve business days from the
  // last nudge, and the promise no longer counts. A promise for the anchor's own local day is due
  // at 09:00 on the next business day; one minute earlier it belongs to the day before and is
  // ignored.
  const cases: [Partial<FollowUpDueInput>, string, string][] = [
    [{}, "2026-03-11T14:00", "default"],
    [{ tz: 600 }, "2026-03-10T15:00", "default"],
    [
      { nudges: 2, nudged_at: "2026-03-16T14:00:00Z", promised_reply_at: "2026-03-17T14:00:00Z" },
      "2026-04-01T14:00",
      "default",
    ],
    [{ promised_reply_at: "2026-03-06T05:00:00Z" }, "2026-03-09T13:00", "promised"],
    [{ promised_reply_at: "2026-03-06T04:59:00Z" }, "2026-03-11T14:00", "default"],
    [{ wait_until: "2026-05-01T00:00:00.000Z" }, "2026-05-01T00:00", "waited"],
  ];
  for (const [fields, due, basis] of cases)
    assert.deepEqual(followUpDue({ ...base, ...fields }), { due_at: `${due}:00.000Z`, basis }, JSON.stringify(fields));
  const sunday = new Date("2026-03-08T12:00:00Z");
  // Weeks begin on Monday, so a Sunday closes its week: weekday 1 goes back six days, and with one
  // week added it is the next day.
  assert.deepEqual(
    [{ weekday: 1, weeks: 1 }, { weekday: 1 }, { weekday: 0 }].map((shift) => shiftWall(sunday, shift).getUTCDate()),
    [9, 2, 8],
  );
});

test("a reminder greets a person, and no department", () => {
  const nudge = (lang: string, name: string, reminder = 1) =>
    nudgeTemplate({ lang, subject: "RE: 回复：Samples", waiting_on: { name }, reminder });
  // An unknown language falls back to English, "Lee, Ann" is turned round to find the first name,
  // and only the outermost reply prefix is taken off the subject.
  assert.match(nudge("xx", "Lee, Ann"), /^Hi Ann,\n\n.*"回复：Samples"/);
  assert.match(nudge("de-DE", "Sales Team", 2), /^Hallo,\n\n.*noch einmal/);
  assert.match(nudge("zh-CN", "王芳"), /^王芳您好/);
});
