/*
 * Drives the mail look-back of knowledge learning from end to end and checks what it returns: the
 * mails, the ids that the program itself sent, and the brand's own addresses. The main test builds
 * its state in order: stored mail and one approved reply first, then older mails delivered
 * straight into mailbox folders, then one login broken on purpose. The look-back is taken only
 * after that, because its result is cached and later deliveries stay out of it for a while.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { test } from "node:test";
import { CHANNELS_FILE, MESSAGES_FILE, RAW_FILE } from "@plenvaro/channels/migrations";
import { sampleMail, type SampleMail, type TestMailbox } from "@plenvaro/channels/testing";
import { DAY_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { knowledgeImports } from "../../src/knowledge/imports/feature.ts";
import { connectMailbox, startTestServer, type InProcessServer } from "../../src/testing/index.ts";
import { ANN_ID, approveAndSend, mailOf, NEEDS_DOVECOT, sharedMailWorld, startWithDraft } from "../mail/mail-kit.ts";
import { brandOf } from "../runs/run-kit.ts";

const world = sharedMailWorld();

async function lookBack(server: InProcessServer, months: number) {
  return (await brandOf(server).use(knowledgeImports)).learner.lookBackMail(months);
}

test("a brand without mail has nothing to look back on, and gets no mail stores", async (t) => {
  const server = await startTestServer(t);
  assert.equal(await lookBack(server, 6), undefined);
  // The stores are files, so their absence on disk shows that asking the question didn't create
  // them as a side effect.
  const made = [CHANNELS_FILE, MESSAGES_FILE, RAW_FILE].filter((file) => existsSync(brandOf(server).pathOf(file)));
  assert.deepEqual(made, []);
});

test("a look-back joins stored mail and each reachable history, and is cached", NEEDS_DOVECOT, async (t) => {
  const { server, owner, mailbox, card, sent } = await startWithDraft(t, world());
  await approveAndSend(server, card.id);
  const sentId = sent()[0]?.parsed.messageId ?? assert.fail("Nothing was sent");
  const broken = await connectMailbox(owner, world());
  const last = await connectMailbox(owner, world());
  const { messages } = await mailOf(server);
  const [stored] = messages.withMessageId(ANN_ID);
  assert.ok(stored?.triage);
  // The kind is changed in the store after triage, so the assertion on `kind` below can only pass
  // if the look-back reads the stored row.
  messages.update(stored.id, { triage: { ...stored.triage, kind: "customer_question" } });

  const daysAgo = (days: number) => new Date(Date.parse(brandOf(server).clock.now()) - days * DAY_MS);
  // `...mail` comes after the default `date`, so a case can give its header another date than the
  // mailbox's own `internalDate`.
  const file = (to: TestMailbox, folder: string, days: number, mail: SampleMail) =>
    to.deliver(sampleMail({ date: daysAgo(days), ...mail }), { folder, internalDate: daysAgo(days) });
  await file(mailbox, "Archive", 100, { messageId: "<question@x>", subject: "Washing", text: "Can I wash it?" });
  await file(mailbox, "Sent", 99, { messageId: "<answer@x>", inReplyTo: "<question@x>", from: mailbox.address });
  await file(mailbox, "Junk", 90, { messageId: "<junk@x>" });
  await file(mailbox, "Archive", 200, { messageId: "<old@x>" });
  // It arrived 80 days ago but was written 400 days ago, and six months leave it out: the header
  // date counts, not the arrival.
  await file(mailbox, "Archive", 80, { messageId: "<imported@x>", date: daysAgo(400) });
  await file(broken, "Archive", 70, { messageId: "<unreachable@x>" });
  await file(last, "Archive", 60, { messageId: "<last@x>" });
  // The mail is delivered before the password goes stale. One failing login must cost only that
  // mailbox's history and one report, while `last` is still read.
  brandOf(server).secrets.put(broken.connection_id, { password: "stale" });

  const first = (await lookBack(server, 6)) ?? assert.fail("No look-back");
  const ids = first.mails.map(({ message_id }) => message_id).filter((id) => id !== sentId);
  assert.deepEqual(ids, [ANN_ID, "<question@x>", "<answer@x>", "<last@x>"]);
  const [ann, question, answer] = ids.map((id) => first.mails.find(({ message_id }) => message_id === id));
  assert.partialDeepStrictEqual(ann, { id: stored.id, thread_id: stored.thread_id, kind: "customer_question" });
  assert.deepEqual(
    [question?.from, question?.text.trim()],
    [{ email: "ann@customer.example", name: "Ann" }, "Can I wash it?"],
  );
  assert.equal(answer?.thread_id, question?.thread_id);
  assert.deepEqual(first.machine, new Set([sentId]));
  assert.deepEqual(first.ours, new Set([mailbox.address, broken.address, last.address]));
  // Mail found in a mailbox's history is used for the answer but isn't written to the message
  // store.
  assert.deepEqual(messages.withMessageId("<question@x>"), []);
  const failures = server.reports.filter(({ what }) => what.startsWith("[knowledge-learn]"));
  assert.deepEqual(
    failures.map(({ what }) => what.split("：")[0]),
    [`[knowledge-learn] 回看 ${broken.address} 没成`],
  );

  const finds = async (months: number, id: string) =>
    (await lookBack(server, months))?.mails.some(({ message_id }) => message_id === id);
  await file(mailbox, "Archive", 50, { messageId: "<late@x>" });
  // At nine minutes the very same object comes back, without `<late@x>`; at ten a new one has it.
  // Asking for 12 months in between is answered separately and reaches the 200-day-old mail.
  await server.advance(9 * MINUTE_MS);
  assert.equal(await lookBack(server, 6), first);
  assert.equal(await finds(12, "<old@x>"), true);
  await server.advance(MINUTE_MS);
  assert.equal(await finds(6, "<late@x>"), true);
});
