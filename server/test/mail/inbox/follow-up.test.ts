/*
 * Tests the chasing of sent mail that nobody has answered: when a reminder card appears, what a
 * person can do with it, and what ends the chase. Time moves only through pass, and each test
 * starts from one mail that has already left. The last test checks separately how a promised reply
 * date is read from text.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import type { ModelServerOptions } from "@quorvane-ai/kiv-llm-client/testing";
import { promisedReplyAt } from "../../../src/mail/inbox/follow-up/promised-date.ts";
import { dataOf, until } from "../../../src/testing/index.ts";
import { approve, approveAndSend, cardsOf, NEEDS_DOVECOT, sharedMailWorld } from "../mail-kit.ts";
import { refusalOf, startInbox } from "./inbox-kit.ts";

const world = sharedMailWorld();

/**
 * Sends the mail and passes two beats, so that it is really out before the test begins. Its
 * Message-ID then serves as the thread's id, both for the follow-up routes and for replies. The
 * cards function lists cards in every state, not just open ones.
 */
async function startWaiting(t: TestContext, script?: ModelServerOptions) {
  const inbox = await startInbox(t, world(), { script });
  await inbox.send();
  await inbox.pass(MINUTE_MS);
  await inbox.pass(MINUTE_MS);
  const thread_id = inbox.sent()[0]?.parsed.messageId ?? "";
  const act = (action: string) => inbox.owner.post("/v1/messages/follow-ups", { thread_id, action });
  return { ...inbox, thread_id, act, cards: () => cardsOf(inbox.server, "outbound_draft") };
}

test("mail that gets only an out-of-office reply is chased, until a real answer comes", NEEDS_DOVECOT, async (t) => {
  const { server, owner, thread_id, receive, pass, sent, cards, events } = await startWaiting(t);
  // The Auto-Submitted header marks this as a machine's reply. It belongs to the thread, but it
  // must not count as an answer.
  await receive({ subject: "Out of office", inReplyTo: thread_id, headers: { "Auto-Submitted": "auto-replied" } });
  await pass(2 * DAY_MS);
  assert.deepEqual(cards(), []);
  await pass(DAY_MS);
  await pass(MINUTE_MS);
  // Nothing after two days, one card after the third. The further beat must not add a second.
  const [card, ...more] = cards();
  assert.deepEqual([card?.title, more], ["Ann 还没回「Samples」（3 个工作日）", []]);

  assert.equal((await approveAndSend(server, card?.id ?? "")).state, "applied");
  await pass(MINUTE_MS);
  assert.partialDeepStrictEqual(sent()[1], {
    to: ["ann@customer.example"],
    parsed: { inReplyTo: thread_id, subject: "Re: Samples" },
  });
  assert.partialDeepStrictEqual(await dataOf(owner.get("/v1/messages/follow-ups")), {
    rows: [{ subject: "Samples", follow_up: { nudges: 1, state: "waiting" } }],
  });

  // Long enough for the next reminder to be drafted. The reply then withdraws that card, which is
  // why the event says card_withdrawn.
  await pass(9 * DAY_MS);
  await receive({ subject: "They came", inReplyTo: thread_id });
  assert.partialDeepStrictEqual(events("message.follow_up_closed"), [
    { payload: { reason: "replied", card_withdrawn: true } },
  ]);
  assert.deepEqual(
    cards()
      .map(({ state }) => state)
      .sort(),
    ["applied", "expired"],
  );
  assert.deepEqual(await dataOf(owner.get("/v1/messages/follow-ups")), { rows: [] });
  assert.deepEqual(server.reports, []);
});

test("a person hurries, has rewritten, stops and resumes a chase", NEEDS_DOVECOT, async (t) => {
  const { owner, act, cards, pass } = await startWaiting(t, { answers: [{ text: "Any news, Ann?" }] });
  await dataOf(act("nudge"));
  // Hurrying twice still leaves one card, as the check after the rewrite shows. Its revision 2
  // comes from the rewrite.
  await dataOf(act("nudge"));
  await dataOf(owner.post(`/v1/messages/follow-ups/cards/${cards()[0]?.id}/rewrite`, { feedback: "短一点" }));
  assert.partialDeepStrictEqual(cards(), [{ revision: 2, payload: { body: { text: "Any news, Ann?" } } }]);
  assert.partialDeepStrictEqual(await dataOf(act("stop")), { follow_up: { state: "stopped", stopped_reason: "user" } });
  // Stopping has expired the open card, and five more days bring no new one.
  await pass(5 * DAY_MS);
  assert.deepEqual(
    cards().map(({ state }) => state),
    ["expired"],
  );
  assert.partialDeepStrictEqual(await dataOf(act("resume")), { follow_up: { state: "waiting" } });
  await dataOf(act("wait"));
  await pass(DAY_MS);
  // The one card is the expired one: after "wait", a day isn't enough for another.
  assert.equal(cards().length, 1);
  // Every plain object inherits a property called "constructor". An unknown thread of that name
  // must still give 404.
  assert.match(
    await refusalOf(owner.post("/v1/messages/follow-ups", { thread_id: "constructor", action: "stop" })),
    /^404/,
  );
});

test("an approved reminder doesn't leave when the answer comes inside its undo window", NEEDS_DOVECOT, async (t) => {
  const { owner, thread_id, act, cards, receive, pass, sent } = await startWaiting(t);
  await dataOf(act("nudge"));
  await approve(owner, cards()[0]?.id ?? "");
  await receive({ subject: "They came", inReplyTo: thread_id });
  await pass(3 * MINUTE_MS);
  // Waits until the card has left both passing states. Only then does a count of 1 prove that the
  // reminder was held back, and not merely that it was still on its way.
  await until(() => cards()[0]?.state !== "approved" && cards()[0]?.state !== "applying");
  assert.equal(sent().length, 1);
});

test("a promised day is read from the sentence that promises it", () => {
  // The starting point is Monday 2 March 2026, 10:00 in Shanghai. "By Friday" is thus the 6th, and
  // Tuesday of next week the 10th. A request, a question, a day that doesn't exist and a date that
  // promises no reply all give undefined.
  for (const [text, day] of [
    ["Thanks! I'll get back to you by Friday.", "2026-03-06"],
    ["We met on Monday. We will confirm on March 10th.", "2026-03-10"],
    ["下周二给你答复。", "2026-03-10"],
    ["我 3月5日 前回复您", "2026-03-05"],
    ["请明天给我答复", undefined],
    ["Will you get back to me tomorrow?", undefined],
    ["I will reply on February 30.", undefined],
    ["It ships on Friday.", undefined],
  ] as const) {
    assert.equal(promisedReplyAt(text, "2026-03-02T02:00:00Z", "Asia/Shanghai")?.slice(0, 10), day, text);
  }
});
