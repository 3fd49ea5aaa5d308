/*
 * A real child server is killed in the middle of an SMTP exchange, then started again to show that
 * no mail goes out twice. Each case stalls the exchange at one step, kills the server there, and
 * compares the mails received with how the card ends. If the outcome can't be proved, a person is
 * asked.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { ApprovalItem } from "@plenvaro/contracts";
import { addModelSource, connectMailbox, dataOf, startChildServer, until } from "../../src/testing/index.ts";
import { calling, openMatter, settled } from "../runs/run-kit.ts";
import { approve, cardOf, NEEDS_DOVECOT, passBeats, REPLY, sharedMailWorld } from "./mail-kit.ts";

const world = sharedMailWorld();

// Each row gives the step that stalls, whether the mailbox files sent mail, the mails received,
// and the ending. After "accepted" the mail has left, but only a filed copy lets the restarted
// server confirm it.
for (const [step, filesSent, mails, ending] of [
  ["connect", true, 0, "asked"],
  ["rcpt_to", true, 0, "asked"],
  ["accepted", false, 1, "asked"],
  ["accepted", true, 1, "applied"],
] as const) {
  test(`a server killed at "${step}" sends nothing again, and the card ends ${ending}`, NEEDS_DOVECOT, async (t) => {
    const server = await startChildServer(t);
    const { owner } = server;
    const draft = calling("draft_reply", { to: ["ann@customer.example"], subject: "Your order", body: REPLY });
    await addModelSource(t, owner, { answers: [draft, { text: "草稿在卡上。" }] });
    const mailbox = await connectMailbox(owner, world());
    mailbox.filesSent = filesSent;
    const timeline = await settled(owner, (await openMatter(owner, "给 Ann 起草一封信")).id);
    const id = timeline.find(({ kind }) => kind === "card")?.approval_item_id ?? "";

    // The fault must be set before the approval, so that the first attempt runs into it.
    const fault = world().smtp.failNext({ step, action: "stall" });
    await approve(owner, id);
    // The kill ends this call too.
    server.moveClock(2 * MINUTE_MS + 1).catch(() => undefined);
    // Waiting for the stall makes the kill land at exactly this step rather than before it.
    await fault.reached;
    await server.kill();
    await server.restart();
    await passBeats(server, 6);

    // The world is shared by the four cases, so mails are counted for this case's mailbox only.
    assert.equal(world().smtp.received.filter(({ user }) => user === mailbox.address).length, mails);
    if (ending === "applied") await until(async () => (await cardOf(owner, id)).state === "applied");
    const questions = await dataOf(owner.get<{ items: ApprovalItem[] }>("/v1/approvals?kind=outbox_unresolved"));
    assert.equal(questions.items.length, ending === "asked" ? 1 : 0);
  });
}
