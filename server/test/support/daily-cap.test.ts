/*
 * Runs a child server against the shared mail world, limits automatic replies to two a day, and
 * kills the server in the middle of an SMTP delivery. Five questions lie in the mailbox before the
 * poll, so two may be answered by mail and three must end as pending drafts. A sixth question
 * after the restart checks that replies sent before it still count towards the cap.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CardView } from "@plenvaro/api";
import { sampleMail } from "@plenvaro/channels/testing";
import { addModelSource, connectMailbox, dataOf, pollMail, startChildServer, until } from "../../src/testing/index.ts";
import { NEEDS_DOVECOT, passBeats, sharedMailWorld } from "../mail/mail-kit.ts";
import { promptOf } from "../runs/run-kit.ts";
import { LAMP_ANSWER, LAMP_QUESTION, modelThatSays } from "./support-kit.ts";

const world = sharedMailWorld();

test("the daily cap holds, and a server killed while it answers answers nobody twice", NEEDS_DOVECOT, async (t) => {
  const server = await startChildServer(t, { features: [import.meta.resolve("./raised-desk.ts")] });
  const { owner } = server;
  await dataOf(server.stranger.post("/test/desk"));
  const model = await addModelSource(t, owner, { otherwise: modelThatSays(() => LAMP_ANSWER) });
  await dataOf(owner.put("/v1/auto-reply-cap", { daily_cap: 2 }));
  const mailbox = await connectMailbox(owner, world());
  mailbox.filesSent = true;
  await dataOf(owner.patch(`/v1/support/mailboxes/${mailbox.connection_id}`, { direct_reply: true }));
  const ask = (name: string) =>
    mailbox.deliver(sampleMail({ ...LAMP_QUESTION, to: mailbox.address, from: `${name}@customer.example` }));
  const recipients = () =>
    world()
      .smtp.received.filter(({ user }) => user === mailbox.address)
      .flatMap(({ to }) => to);
  const waiting = async () =>
    (await dataOf(owner.get<{ items: CardView[] }>("/v1/approvals?kind=outbound_draft&state=pending"))).items.length;

  for (const name of ["ann", "ben", "cara", "dan", "eve"]) await ask(name);
  // Has to be set before the poll, so that the first delivery hangs at the accepted step. A kill
  // here is the hard case: the mail is out, but the server hasn't heard the end of it.
  const fault = world().smtp.failNext({ step: "accepted", action: "stall" });
  // The kill ends this call too.
  pollMail(owner).catch(() => undefined);
  await fault.reached;
  await server.kill();
  await server.restart();
  await passBeats(server, 2);
  await until(async () => (await waiting()) === 3);
  // Counts different addresses. The check of the plain length further down shows that neither of
  // the two got a second mail.
  assert.equal(new Set(recipients()).size, 2);

  // With the cap used up, the sixth mail must become the fourth draft without another model
  // request that carries this heading.
  const written = () => model.requests.filter((call) => promptOf(call).includes("客户来信：")).length;
  const writtenBefore = written();
  await ask("fay");
  await passBeats(server, 1);
  await until(async () => (await waiting()) === 4);
  assert.deepEqual([recipients().length, written()], [2, writtenBefore]);
  assert.partialDeepStrictEqual(await dataOf(owner.get("/v1/auto-reply-cap")), { sent_today: 2 });
});
