/*
 * Checks what happens to a reply card that nobody answers at once: its text is written again after
 * days or after an upgrade, its mail is kept from pruning, and its send can be cancelled. The
 * tests move the server's clock or keep it down for a while, then poll or beat, since the upkeep
 * happens in those rounds. The outcome is read from the brand's events as well as from the card,
 * because the events also show how often something was done.
 */
import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { test } from "node:test";
import { sampleMail } from "@plenvaro/channels/testing";
import { membersOf } from "@plenvaro/contracts/cards";
import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { jobs } from "../../src/jobs/feature.ts";
import { REPLY_SWEEP_FILE } from "../../src/mail/feature.ts";
import { humanTouched } from "../../src/mail/reply-cards/reply-card.ts";
import { dataOf, pollMail, type InProcessServer } from "../../src/testing/index.ts";
import { brandOf } from "../runs/run-kit.ts";
import {
  ANN_ID,
  approveAndSend,
  mailOf,
  cardOf,
  DRAFTING,
  NEEDS_DOVECOT,
  passBeats,
  sharedMailWorld,
  startWithDraft,
} from "./mail-kit.ts";

const world = sharedMailWorld();
const BETTER = "Hi Ann, sorry for the wait. We are looking into your order.";
// While days pass, plans and reviews ask the model too.
const answers = [...DRAFTING, ...Array.from({ length: 50 }, () => ({ text: BETTER }))];

/**
 * Gives one entry for each event of the type, in the order of the log. An empty list therefore
 * means that it never happened, and two entries that it happened twice.
 */
const resultsOf = (server: InProcessServer, type: string) =>
  brandOf(server)
    .events.read({ types: [type] })
    .map(({ payload }) => membersOf(payload).result);

test("a reply that has waited for days is written again once, and the new text is sent", NEEDS_DOVECOT, async (t) => {
  const { server, owner, card, sent } = await startWithDraft(t, world(), { answers });
  await brandOf(server).cards.retime(card.id, "2026-04-01T00:00:00.000Z");
  // Seven days pass in three steps with a poll after each, so a second rewrite would have had its
  // chance. The events must still show just one.
  for (const days of [1, 3, 3]) {
    await server.advance(days * DAY_MS);
    await pollMail(owner);
  }
  assert.deepEqual(resultsOf(server, "message.stale_card_redrafted"), ["rewritten"]);
  // The agent's own rewrite must not count as a person's change, since text that a person has
  // touched is left alone.
  assert.equal(humanTouched(await cardOf(owner, card.id)), false);
  await approveAndSend(server, card.id);
  assert.deepEqual(
    sent().map(({ parsed }) => parsed.text?.trim()),
    [BETTER],
  );
});

for (const [whose, results] of [
  ["the agent's", ["rewritten"]],
  ["a person's", []],
] as const) {
  test(`after an upgrade, ${whose} text is ${results[0] ?? "left alone"}`, NEEDS_DOVECOT, async (t) => {
    const { server, owner, card } = await startWithDraft(t, world(), { answers });
    // Only the second case asks for a revision, which makes the text count as a person's. No
    // rewrite event may follow the upgrade then.
    if (results.length === 0) await dataOf(owner.post(`/v1/approvals/${card.id}/revise`, { feedback: "道个歉" }));
    const path = brandOf(server).pathOf(REPLY_SWEEP_FILE);
    await server.stop();
    // Makes the stored version differ from the running one: "version": "7" would become
    // "version":"before 7". The server is stopped first, so it can't write the file again in
    // between, and it compares the versions after it comes back.
    writeFileSync(path, readFileSync(path, "utf8").replace(/"version": ?"/, '"version":"before '));
    await server.stayDownFor(MINUTE_MS);
    await passBeats(server, 2);
    assert.deepEqual(resultsOf(server, "message.card_rewritten_on_upgrade"), results);
  });
}

test("old mail is pruned, but not while its card or its matter is in use", NEEDS_DOVECOT, async (t) => {
  const { server, owner, mailbox } = await startWithDraft(t, world());
  await mailbox.deliver(sampleMail({ subject: "Away", headers: { "Auto-Submitted": "auto-replied" } }));
  await pollMail(owner);
  // Two years ahead and with nothing kept for its age, every mail here is old enough to go. Ann's
  // stays only because her card still waits, and the automatic reply, which no card or matter
  // uses, is the one removed.
  const inTwoYears = new Date(Date.now() + 730 * DAY_MS).toISOString();
  assert.equal(await server.inside.shared(jobs).rawStores.mail?.(brandOf(server), inTwoYears, 0), 1);
  assert.deepEqual(
    (await mailOf(server)).messages.list().map(({ message_id }) => message_id),
    [ANN_ID],
  );
});

test("a send that a person cancels on its card is not retried", NEEDS_DOVECOT, async (t) => {
  const { server, owner, card, sent } = await startWithDraft(t, world());
  world().smtp.failNext({ step: "rcpt_to", action: "refuse", code: 451 });
  await approveAndSend(server, card.id);
  // The 451 left a retry open, and the two beats that follow would send it. Cancelling has to end
  // both the retry and the card.
  await dataOf(owner.post(`/v1/approvals/${card.id}/send`, { action: "cancel" }));
  await passBeats(server, 2);
  assert.deepEqual([(await cardOf(owner, card.id)).state, sent()], ["withdrawn", []]);
});
