/*
 * These tests cover the upkeep of stored mail: parsing it again after a restart, moving rehearsed
 * mail out of the real store, and keeping old conversations and imported sends from acting by
 * themselves. Each one first puts the server into an awkward state, often by writing to the store
 * directly, and then lets a restart, a prune or a poll deal with it. The checks look at the stored
 * result and at what did not happen, such as a run or a send.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { test } from "node:test";
import { MESSAGE_MEDIA_VERSION, SANDBOX_MAILBOX } from "@plenvaro/channels/messages";
import { MESSAGES_SANDBOX_FILE } from "@plenvaro/channels/migrations";
import { sampleMail } from "@plenvaro/channels/testing";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { endImportedHolds } from "../../../src/mail/inbox/compose/imported-holds.ts";
import { inbox } from "../../../src/mail/inbox/feature.ts";
import {
  addModelSource,
  connectMailbox,
  dataOf,
  givePosition,
  pollMail,
  startTestServer,
  until,
} from "../../../src/testing/index.ts";
import { work } from "../../../src/work/feature.ts";
import { brandOf } from "../../runs/run-kit.ts";
import { ANN_ID, mailOf, NEEDS_DOVECOT, runCount, sharedMailWorld, takeInMail } from "../mail-kit.ts";
import { startInbox } from "./inbox-kit.ts";

const world = sharedMailWorld();

test("the start parses again what an earlier version stored badly", NEEDS_DOVECOT, async (t) => {
  const { server, owner, receive, stored } = await startInbox(t, world());
  const { id } = await receive({ subject: "Photo", text: "See my lamp" });
  // Rewrites the stored mail as an older parse would have left it, with image data in place of the
  // text. The mailbox still holds the mail itself, from which the right text can come back.
  (await mailOf(server)).messages.update(id, { media_v: 1, text: `data:image/png;base64,${"A".repeat(99)}` });
  await server.restart();
  await pollMail(owner);
  // Parsing again goes on in the background after the start, so the test waits for the new version
  // number before it compares the text.
  await until(async () => (await stored("Photo")).media_v === MESSAGE_MEDIA_VERSION);
  assert.equal((await stored("Photo")).text, "See my lamp");
});

test("rehearsed mail moves to a store of its own, once", NEEDS_DOVECOT, async (t) => {
  const { server, receive, threads, events } = await startInbox(t, world());
  const real = await receive({ subject: "Real" });
  // A copy of a real mail with its own id and thread, sent from the sandbox address. It is put
  // straight into the real store, where it does not belong.
  const rehearsed = { ...real, id: "msg_rehearsed", thread_id: "rehearsed", from: { email: SANDBOX_MAILBOX } };
  (await mailOf(server)).messages.put(rehearsed);
  const brand = brandOf(server);
  // Both rounds expect the same single event. The second prune finds nothing left to move and must
  // not report a move of zero mails.
  for (const round of [1, 2]) {
    (await brand.use(inbox)).prune(server.now());
    assert.deepEqual(
      events("inbound.sandbox_detached").map(({ payload }) => payload),
      [{ moved: 1, under_real_account: 1, threads: 1 }],
      `round ${round}`,
    );
  }
  // Only the real thread is left in the main store, and the rehearsed one has a file of its own.
  assert.deepEqual([(await threads()).length, existsSync(brand.pathOf(MESSAGES_SANDBOX_FILE))], [1, true]);
});

test("the mail of a conversation that was taken on before the first sync starts no run", NEEDS_DOVECOT, async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  await addModelSource(t, owner, { otherwise: () => ({ text: '{"route": "support", "confidence": 0.9}' }) });
  const support = await givePosition(server, owner, "customer-care");
  // The conversation pins Ann's thread before any mailbox is connected, so her mail is already
  // known work when the first sync brings it in.
  (await brandOf(server).use(work)).work.createMatter({
    kind: "conversation",
    title: "Ann",
    position_id: support.assignment_id,
    participants: [owner.person_id],
    pinned: [{ type: "thread", id: ANN_ID }],
  });
  const mailbox = await connectMailbox(owner, world());
  // The message id serves as the subject too, which tells the mails apart. Ann's pinned thread
  // leaves the count at 0, and the new mail then brings it to 1, which shows that runs do start
  // otherwise.
  for (const messageId of [ANN_ID, "<new@b.example>"]) {
    await mailbox.deliver(sampleMail({ messageId, subject: messageId, date: server.now() }));
    await takeInMail(server);
    assert.equal(runCount(server), messageId === ANN_ID ? 0 : 1);
  }
});

test("a held send that came with an import doesn't leave by itself", NEEDS_DOVECOT, async (t) => {
  const { server, owner, send, sent, pass } = await startInbox(t, world());
  await send();
  // Treats the send now being held as one that came with an import. It ends as failed and stays on
  // the held list, where a person can decide about it.
  endImportedHolds(brandOf(server));
  await pass(MINUTE_MS);
  assert.partialDeepStrictEqual(await dataOf(owner.get("/v1/messages/held")), { held: [{ state: "failed" }] });
  assert.deepEqual(sent(), []);
});
