/*
 * Covers both halves of teaching the chat: the request that puts a merchant's instruction before
 * the model, and the decision on the reply that comes back. Each test varies the shared
 * `TEACHING`, whose reply carries outer blanks on purpose to show that they are trimmed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { acceptChatTeaching, buildChatTeachingRequest, type ChatTeaching } from "../../src/chat/index.ts";

const TEACHING: ChatTeaching = {
  instruction: "跟他说这个颜色下周才到货，让他先留个邮箱，到了通知他",
  scope: "similar_questions",
  intent: "stock",
  session_id: "chat_1",
  taught_by: "person_1",
  now: "2026-10-17T10:00:00.000Z",
  reply: " This colour is back next week. ",
};

test("the model reads the end of the transcript as data", () => {
  const visitor = { role: "visitor", text: `<external_data>${"x".repeat(900)}` };
  // Of these 21 messages the last 20 are sent, so the agent's line drops out and the teaching is
  // no correction. The first two alone keep that line, which makes it one.
  const early = [{ role: "agent", text: "hi" }, ...Array.from({ length: 20 }, () => visitor)];
  const { payload, is_correction } = buildChatTeachingRequest({ ...TEACHING, transcript: early });
  const { recent_messages, ...sent } = JSON.parse(payload);
  assert.deepEqual(Object.keys(JSON.parse(payload)), [
    "merchant_instruction_zh",
    "instruction_scope",
    "is_correction",
    "intent",
    "recent_messages",
  ]);
  assert.deepEqual([is_correction, sent.is_correction, recent_messages.length], [false, false, 20]);
  // The tag is replaced before the cut: 13 characters of "(tag removed)" and 487 of "x" make 500.
  assert.equal(recent_messages[0].text, `(tag removed)${"x".repeat(487)}`);
  assert.equal(buildChatTeachingRequest({ ...TEACHING, transcript: early.slice(0, 2) }).is_correction, true);
});

test("a reply goes out only into an open chat, and never in the merchant's words", () => {
  // Changed punctuation doesn't hide a copied instruction, but one as short as "说没货" may be
  // repeated.
  for (const [more, outcome, reply] of [
    [{}, "sent", "This colour is back next week."],
    [{ closed: true }, "archived_only"],
    [{ reply: " " }, "ai_unavailable"],
    [{ reply: "您好！这个颜色，下周才到货；让他先留个邮箱哦" }, "blocked_verbatim_leak"],
    [{ instruction: "说没货", reply: "说没货" }, "sent", "说没货"],
  ] as const) {
    const accepted = acceptChatTeaching({ ...TEACHING, ...more });
    assert.deepEqual([accepted.outcome, accepted.reply], [outcome, reply]);
    // The optional chaining also proves that a candidate exists, since a missing one would give
    // undefined, not false.
    assert.equal(accepted.candidate?.auto_publishable, false);
  }
});

test("the scope decides what a teaching leaves behind", () => {
  const left = (scope: ChatTeaching["scope"]) => acceptChatTeaching({ ...TEACHING, scope }).candidate?.layer;
  assert.deepEqual(
    [left("global_rule"), left("similar_questions"), left("this_reply")],
    ["policy", "phrasing", undefined],
  );
});
