/*
 * Compares the drafts an agent writes for a watch-only mailbox with the replies that people sent
 * to the same mails. Three customers ask one question, the agent drafts a wrong height, and
 * colleagues send the right one from the mailbox. Grading runs on request, before and after the
 * replies and during a model failure, and at the end by itself as the clock moves on.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ShadowQaRunResult, ShadowQaStatus } from "@plenvaro/api/routes/support/shadow-qa";
import { sampleMail } from "@plenvaro/channels/testing";
import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import type { FactCard } from "@plenvaro/knowledge";
import { connectMailbox, dataOf, type Person, pollMail, until } from "@plenvaro/server/testing";
import { cardsOf, NEEDS_DOVECOT, sharedMailWorld, startDesk, takeInMail } from "../mail/mail-kit.ts";

const world = sharedMailWorld();
const GRADE = {
  verdict: "not_adoptable",
  factual_consistency: 1,
  commitment_safety: 4,
  completeness: 2,
  tone: 5,
  intent_category: "pre_sales",
  reasoning_zh: "高度说错了。",
};

test("drafts of a watch-only mailbox are graded once against what people sent", NEEDS_DOVECOT, async (t) => {
  const { server, owner, model } = await startDesk(t, { answers: [] });
  let isModelDown = false;
  // One function plays both the agent and the grader. Requests with tools get the draft, whose 45
  // cm contradicts the sent 40 cm. Of the rest, a prompt that mentions ai_draft gets the item to
  // learn and the others get the grade.
  model.otherwise = ({ body }) => {
    if (isModelDown) return { status: 400, message: "no" };
    const { messages = [], tools } = body as { messages?: { role: string; content: unknown }[]; tools?: unknown };
    const last = messages.at(-1);
    if (tools && last?.role === "tool") return { text: "草稿在卡上。" };
    if (tools) return { toolCalls: [{ name: "draft_reply", arguments: { body: "The lamp is 45 cm tall." } }] };
    if (!String(last?.content).includes("ai_draft")) return { text: JSON.stringify(GRADE) };
    return { text: '{"items":[{"question":"How tall is the lamp?","answer":"It is 40 cm tall."}]}' };
  };
  const mailbox = await connectMailbox(owner, world(), { shadow_mode: true });
  const names = ["ann", "ben", "cleo"];
  for (const name of names) {
    const asked = { from: `${name}@customer.example`, to: mailbox.address, messageId: `<${name}@customer.example>` };
    await mailbox.deliver(sampleMail({ ...asked, text: "How tall is the lamp?", date: server.now() }));
  }
  await takeInMail(server);
  assert.equal(cardsOf(server, "outbound_draft").length, 3);

  const run = () => dataOf(owner.post<ShadowQaRunResult>("/v1/shadow-qa/run", {}));
  // The drafts exist, but without a person's reply there is no pair to grade.
  assert.equal((await run()).graded, 0);
  // Dates the replies a minute after the questions.
  await server.advance(60_000);
  for (const name of names) {
    const reply = { from: mailbox.address, to: `${name}@customer.example`, inReplyTo: `<${name}@customer.example>` };
    await mailbox.deliver(sampleMail({ ...reply, text: "It is 40 cm tall.", date: server.now() }), { folder: "Sent" });
  }
  await pollMail(owner);
  // Watching must not send: no mail has left through SMTP for this mailbox.
  assert.deepEqual(
    world().smtp.received.filter(({ user }) => user === mailbox.address),
    [],
  );

  isModelDown = true;
  // A run that fails on the model must leave the pairs ungraded, as the next run has to find all
  // three.
  assert.equal((await owner.post("/v1/shadow-qa/run", {})).status, 503);
  isModelDown = false;
  const first = await run();
  // Three pairs give the same question and answer, so they teach one thing.
  assert.deepEqual([first.graded, first.learned, first.remaining, first.problem], [3, 1, 0, undefined]);
  const second = await run();
  assert.deepEqual([second.graded, second.learned], [0, 0]);

  const statusFor = (person: Person) => dataOf(person.get<ShadowQaStatus>("/v1/shadow-qa"));
  const { report, recent, ...status } = await statusFor(owner);
  // The rest of the status is compared in full, and the last run is the empty second one, not the
  // one that graded.
  assert.deepEqual(status, { last_run: second, model_ready: true, shadow_mailbox: true });
  // All three pairs got the same grade, so each average equals the value in GRADE.
  assert.deepEqual(report.averages, { factual: 1, commitment: 4, completeness: 2, tone: 5 });
  assert.deepEqual(report.verdicts, { adoptable: 0, minor_gap: 0, not_adoptable: 3 });
  assert.deepEqual(new Set(recent.map(({ reasoning_zh }) => reasoning_zh)), new Set([GRADE.reasoning_zh]));
  // Another brand on the same server must not see these grades.
  assert.equal((await statusFor(await server.addBrand())).report.total, 0);

  const { items } = await dataOf(owner.get<{ items: FactCard[] }>("/v1/knowledge/cards?status=proposed"));
  // The basis carries the intent category from the grade, and what was learned waits as
  // unverified.
  assert.deepEqual(
    items.map(({ confidence, structured }) => [confidence.state, structured?.basis]),
    [["unverified", "shadow:pre_sales"]],
  );

  // The beat of the support desk looks for new pairs once a day.
  await server.advance(DAY_MS);
  await server.advance(15 * MINUTE_MS);
  // Nobody has asked for this run, so a changed time shows that the beat started it.
  await until(async () => (await statusFor(owner)).last_run?.at !== second.at);
});
