/*
 * Checks how unanswered questions are kept as gaps, and how long a customer has been waiting.
 * Questions from Reddit and from chat go through their own functions into the same intake, which
 * is then read back once to compare keys, waiters and languages. The second test needs no server:
 * it hands small mail records to waitingOf at a fixed time.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { MessageRecord } from "@plenvaro/channels/messages";
import { knowledge } from "../../src/knowledge/feature.ts";
import { gapQuestions } from "../../src/knowledge/gaps/feature.ts";
import { support } from "../../src/support/feature.ts";
import { chatKnowledgeGap } from "../../src/support/gaps/chat-gap.ts";
import { redditKnowledgeGap } from "../../src/support/gaps/knowledge-gaps.ts";
import { waitingOf } from "../../src/support/index.ts";
import { startTestServer } from "../../src/testing/index.ts";
import { brandOf } from "../runs/run-kit.ts";

test("what an agent can't answer becomes one question, with whoever waits for it", async (t) => {
  const server = await startTestServer(t);
  const brand = brandOf(server);
  const { intake } = await brand.use(knowledge);
  const reddit = redditKnowledgeGap({ knowledge: intake, now: () => server.now() });
  const actor = { assignment_id: "asg_1", role_id: "reddit" };
  const question = "Is it vegan?";
  // The product is trimmed and lowercased for the key, so " Glow Serum " and "glow serum" share
  // one gap and the second call gives back the first one's result.
  const first = reddit(actor, { question, product: " Glow Serum " });
  const waiter = { thread_id: "apr_1", card_id: "apr_1" };
  assert.equal(reddit(actor, { question, product: "glow serum", waiter, said: "Danke!" }), first);
  // A question of nothing but white space opens no gap.
  assert.equal(reddit(actor, { question: " \n" }), undefined);
  // Without a product the key falls back to "general". The blank thread id means that nobody can
  // be told, so this gap is kept without a waiter.
  reddit(actor, { question, waiter: { thread_id: " " } });

  const [{ judgment }, { expectation }] = [await brand.use(support), await brand.use(gapQuestions)];
  const ask = chatKnowledgeGap({ judgment, composer: expectation });
  const chat = { intent: "product_question", thread_id: "chat_1", session_id: "s_1" };
  // The Spanish opening decides the waiter's language, "es", although the rest is English. The
  // card number must not reach the stored gap.
  const said = await ask({ ...chat, question: "¿Hola, la lámpara es impermeable? My card is 4111 1111 1111 1111" });
  assert.equal(said.source, "fallback");

  const gaps = intake.gaps({ status: "open" });
  assert.partialDeepStrictEqual(gaps, [
    {
      subject: { type: "reddit_thread", key: "reddit_gap:glow serum" },
      waiting: [{ thread_id: "apr_1", channel: "reddit", card_id: "apr_1", role_id: "reddit", language: "de" }],
    },
    { subject: { type: "reddit_thread", key: "reddit_gap:general" } },
    {
      subject: { type: "support_gap", key: "support_gap:product_question" },
      waiting: [{ thread_id: "chat_1", channel: "chat", language: "es", expectation: "checking" }],
    },
  ]);
  // Needs its own check, because the partial comparison above would let an extra waiting list
  // pass.
  assert.equal(gaps[1]?.waiting, undefined);
  assert.doesNotMatch(JSON.stringify(gaps), /4111/);
});

const AT = "2026-03-02T";
/**
 * The time serves as id and as both dates, so a test can tell mails apart by the hour alone.
 */
const mailOf = (time: string, more: Partial<MessageRecord> = {}) =>
  ({
    id: time,
    thread_id: "t",
    date: `${AT}${time}:00.000Z`,
    received_at: `${AT}${time}:00.000Z`,
    folder_kind: "inbox",
    account: "care@brand.example",
    from: { email: "ann@customer.example" },
    to: [],
    cc: [],
    subject: "Lamp",
    snippet: "x".repeat(300),
    ...more,
  }) as MessageRecord;
const sent = { folder_kind: "sent" } as const;
const buyer = { from: { email: "abc123@marketplace.amazon.com" } };

test("a customer waits since the first mail after our last reply", () => {
  // A due time wins over the waiting time, so a plain 30.3 also shows that the mail had no due
  // time.
  const waits = (...mails: MessageRecord[]) => {
    const { waiting_hours, due_in_hours } = waitingOf(mails, "2026-03-03T15:15:36.000Z") ?? {};
    return due_in_hours ?? waiting_hours;
  };
  assert.equal(waits(), undefined);
  // The mails are out of order on purpose. The first one after the 08:00 reply is from 09:00, and
  // from there to 15:15:36 the next day is 30.26 hours, rounded to 30.3. Counting from the 10:00
  // mail would give 29.3.
  assert.equal(waits(mailOf("08:00", sent), mailOf("10:00"), mailOf("09:00")), 30.3);
  assert.equal(waits(mailOf("09:00"), mailOf("10:00", sent)), undefined);
  // What was only drafted hasn't answered anybody.
  assert.equal(waits(mailOf("09:00"), mailOf("10:00", { folder_kind: "drafts" })), 30.3);
  // Mail from the account's own address is no customer's, even in other letter case and in the
  // inbox.
  assert.equal(waits(mailOf("09:00", { from: { email: "Care@Brand.example" } })), undefined);
  // A marketplace buyer has a due time: 24 hours less the 30.26 that have passed gives -6.3, so a
  // negative number means overdue.
  assert.equal(waits(mailOf("09:00", buyer)), -6.3);
  assert.equal(waitingOf([mailOf("09:00")], AT + "10:00Z")?.snippet.length, 200);
});
