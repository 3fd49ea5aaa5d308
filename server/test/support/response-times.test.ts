/*
 * Moves a server's clock over a weekend to see when the holder of the support desk is told that a
 * complaint is overdue. The same steps run twice, and the second time a colleague's reply turns up
 * in the Sent folder before the limit is reached.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { sampleMail } from "@plenvaro/channels/testing";
import { DAY_MS, HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { connectMailbox, dataOf, pollMail } from "../../src/testing/index.ts";
import { NEEDS_DOVECOT, sharedMailWorld, startDesk, takeInMail } from "../mail/mail-kit.ts";
import { modelThatSays } from "./support-kit.ts";

const world = sharedMailWorld();
const COMPLAINT = "This is unacceptable. I am very disappointed and want to make a complaint.";

for (const colleagueAnswers of [false, true]) {
  const outcome = colleagueAnswers ? "not at all when a colleague answered from another client" : "once";
  test(`the holder hears of a complaint that is overdue ${outcome}`, NEEDS_DOVECOT, async (t) => {
    const { server, owner } = await startDesk(t, {
      answers: Array.from({ length: 50 }, () => modelThatSays(() => "")),
    });
    const mailbox = await connectMailbox(owner, world());
    const notices = async () => {
      const { items } = await dataOf(owner.get<{ items: { text: string; read_at?: string }[] }>("/v1/notifications"));
      return items.filter(({ text }) => text.includes("首次回复的时限"));
    };
    // The clock stands at Monday, 10:00.
    await server.advance(4 * DAY_MS + 7.5 * HOUR_MS);
    const messageId = "<complaint@customer.example>";
    await mailbox.deliver(sampleMail({ to: mailbox.address, text: COMPLAINT, messageId, date: server.now() }));
    await takeInMail(server);
    await server.stayDownFor(18 * HOUR_MS);
    await server.advance(DAY_MS + 21.5 * HOUR_MS);
    // It is Monday, 09:00 on that clock. 63.5 hours have passed, part of them with the server
    // down, and still there must be no notice.
    assert.deepEqual([server.now(), await notices()], ["2026-03-09T01:00:00.000Z", []]);

    if (colleagueAnswers) {
      // The reply is known just from the mailbox, so it has to be polled before the clock moves
      // on.
      const reply = { from: mailbox.address, to: "ann@customer.example", inReplyTo: messageId, date: server.now() };
      await mailbox.deliver(sampleMail(reply), { folder: "Sent" });
      await pollMail(owner);
    }
    await server.advance(29 * MINUTE_MS);
    assert.deepEqual(await notices(), []);
    // 45 minutes into Monday the limit has passed; at 29 it hadn't.
    await server.advance(16 * MINUTE_MS);
    assert.equal((await notices()).length, colleagueAnswers ? 0 : 1);
    // With the old notice read, any unread one after the restart would be a repeat.
    await dataOf(owner.post("/v1/notifications/read", {}));
    await server.restart();
    await server.advance(DAY_MS);
    assert.deepEqual(
      (await notices()).filter(({ read_at }) => read_at === undefined),
      [],
    );
  });
}
