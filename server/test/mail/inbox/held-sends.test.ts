/*
 * Tests the time between the click on send and the departure of a mail. A sent mail is first held
 * for UNDO_WINDOW_MS, during which it can be undone. Then it gets an outbox row, whose fate the
 * hold follows until the mail is out or has failed. The tests step through this with pass and
 * passBeats, and put restarts, halts, SMTP errors, a deleted mailbox or an erasure in between.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { UNDO_WINDOW_MS } from "../../../src/mail/inbox/compose/held-sends.ts";
import { connectMailbox, dataOf, givePosition, type Client } from "../../../src/testing/index.ts";
import { calling, openMatter, settled } from "../../runs/run-kit.ts";
import { approve, cardsOf, mailOf, NEEDS_DOVECOT, passBeats, sharedMailWorld } from "../mail-kit.ts";
import { refusalOf, startInbox, TO_ANN } from "./inbox-kit.ts";

const world = sharedMailWorld();
const undo = (person: Client, id: string) => person.post(`/v1/messages/held/${id}/undo`, {});
/**
 * Lists the holds that are still of interest to a person: one that was undone or has left is no
 * longer in it, one that failed is.
 */
const heldOf = async (person: Client) =>
  (
    await dataOf(
      person.get<{ held: { id: string; state: string; error?: string; outbox_id?: string }[] }>("/v1/messages/held"),
    )
  ).held;
const file = (name: string, content: string) => ({ name, data: Buffer.from(content).toString("base64") });

test("an undone send comes back, and one that outlives a restart leaves once", NEEDS_DOVECOT, async (t) => {
  const { server, owner, send, sent, pass } = await startInbox(t, world());
  // Undo gives back the input as it was sent, so that the editor can be filled again.
  assert.deepEqual(await dataOf(undo(owner, await send())), { input: TO_ANN });
  await pass(UNDO_WINDOW_MS);
  assert.deepEqual(sent(), []);

  const { draft } = await dataOf(owner.post<{ draft: { id: string } }>("/v1/messages/drafts", TO_ANN));
  // The name carries a path and capital letters. Only the path is cut off: the mail leaves with
  // "prices.CSV".
  const id = await send({ draft_id: draft.id, attachments: [file("../a/prices.CSV", "a,b")] });
  // A draft that is already held can't be sent a second time.
  assert.match(await refusalOf(owner.post("/v1/messages/send", { draft_id: draft.id })), /^409/);
  // The hold has its own copy of the mail. This later change to the draft must not reach what is
  // sent, so the text below is still that of TO_ANN.
  await dataOf(owner.post("/v1/messages/drafts", { id: draft.id, text: "Changed after the click" }));
  // One restart falls inside the window and one after it. Neither may lose the mail or send it
  // twice.
  await server.restart();
  await pass(UNDO_WINDOW_MS);
  await server.restart();
  await pass(MINUTE_MS);
  assert.deepEqual(
    sent().map(({ to, parsed }) => [to, parsed.text?.trim(), parsed.attachments[0]?.filename]),
    [[["ann@customer.example"], TO_ANN.text, "prices.CSV"]],
  );
  assert.match(await refusalOf(undo(owner, id)), /^409.*这封已经发出去了，撤不回来了。/);
  assert.deepEqual(await dataOf(owner.get("/v1/messages/drafts")), { drafts: [] });
  assert.deepEqual(server.reports, []);
});

test(
  "what can't be sent is refused before it is held, and the halt is checked again at release",
  NEEDS_DOVECOT,
  async (t) => {
    const { server, owner, send, sent, pass } = await startInbox(t, world());
    // Each row spoils one field of a valid mail. The line break in the subject would otherwise add
    // a Bcc header, the .png is judged by its content, and the last file is one byte over 5 MB.
    for (const [change, refusal] of [
      [{ to: [] }, /没有收件人/],
      [{ account: "somebody@else.example" }, /没有连上/],
      [{ subject: "Hi\r\nBcc: eve@evil.example" }, /^400/],
      [{ attachments: [file("a.txt", "")] }, /「a.txt」是空的。/],
      [{ attachments: [file("a.png", "no image at all, whatever it is called")] }, /这种文件带不了/],
      [{ attachments: [file("a.txt", "x".repeat(5 * 1024 * 1024 + 1))] }, /超过 5 MB/],
    ] as const) {
      assert.match(await refusalOf(owner.post("/v1/messages/send", { ...TO_ANN, ...change })), refusal);
    }
    assert.deepEqual(await heldOf(owner), []);

    const id = await send();
    // The halt comes after the click, so the hold exists already and only the check at release can
    // stop it. A new send is refused at once.
    server.inside.halt.set("outbound", true);
    assert.match(await refusalOf(owner.post("/v1/messages/send", TO_ANN)), /halted/);
    await pass(UNDO_WINDOW_MS);
    server.inside.halt.set("outbound", false);
    // Lifting the halt doesn't bring the mail back to life. It stays failed, and the owner gets
    // the text back through undo.
    await pass(MINUTE_MS);
    assert.partialDeepStrictEqual(await heldOf(owner), [{ state: "failed" }]);
    assert.deepEqual(await dataOf(undo(owner, id)), { input: TO_ANN });

    // As a kill leaves it that comes between marking the hold and making its outbox row.
    const { messages } = await mailOf(server);
    messages.putHeldSend({ ...(messages.getHeldSend(await send()) ?? assert.fail()), state: "sending" });
    server.inside.halt.set("outbound", true);
    await pass(UNDO_WINDOW_MS);
    server.inside.halt.set("outbound", false);
    await pass(MINUTE_MS);
    // The hold left at "sending" is taken up again and meets the halt too, so it ends as failed
    // and isn't stuck. The earlier one was undone, hence a single row.
    assert.partialDeepStrictEqual(await heldOf(owner), [{ state: "failed" }]);
    assert.deepEqual(sent(), []);
  },
);

test(
  "a written mail follows its outbox row: retried after a 451, and never by itself when unknown",
  NEEDS_DOVECOT,
  async (t) => {
    const { server, owner, send, sent, pass } = await startInbox(t, world());
    // A 4xx code means a temporary refusal, so the next beat tries again and the mail arrives
    // once.
    world().smtp.failNext({ step: "rcpt_to", action: "refuse", code: 451 });
    await send();
    await pass(UNDO_WINDOW_MS);
    await passBeats(server, 1);
    assert.equal(sent().length, 1);

    // The mail server has taken the mail but hangs up before saying so. Our side can't know
    // whether it arrived, and sending it again could deliver it twice.
    world().smtp.failNext({ step: "accepted", action: "hang_up" });
    const id = await send();
    await pass(UNDO_WINDOW_MS);
    await server.restart();
    await passBeats(server, 2);
    const [held] = await heldOf(owner);
    assert.partialDeepStrictEqual(held, { state: "sending", send: { state: "sent_unknown" } });
    assert.match(await refusalOf(undo(owner, id)), /^409/);
    // One mail from before and this one: neither the restart nor the two beats have repeated it.
    assert.equal(sent().length, 2);

    // Only a person's decision sends it again, which makes the third mail received, and the hold
    // then goes away.
    await dataOf(owner.post(`/v1/outbox/${held?.outbox_id}/resolve`, { resolution: "requeue" }));
    await passBeats(server, 2);
    assert.equal(sent().length, 3);
    assert.deepEqual(await heldOf(owner), []);
  },
);

test("a written mail leaves from the mailbox that it had at the click, or fails", NEEDS_DOVECOT, async (t) => {
  const { server, owner, mailbox, send, pass } = await startInbox(t, world());
  const other = await connectMailbox(owner, world());
  // Keeps the first mail waiting for a retry. The second is still inside its window when the
  // mailbox is deleted, so both stages are covered.
  world().smtp.failNext({ step: "rcpt_to", action: "refuse", code: 451 });
  await send({ ...TO_ANN, account: mailbox.address });
  await pass(UNDO_WINDOW_MS);
  await send();
  await dataOf(owner.delete(`/v1/mailboxes/${mailbox.connection_id}`));
  await passBeats(server, 3);
  // The remaining mailbox could have sent them, but the mail would then come from an address the
  // writer didn't choose.
  assert.equal(world().smtp.received.filter(({ user }) => user === other.address).length, 0);
  assert.partialDeepStrictEqual(await heldOf(owner), [{ state: "failed" }, { state: "failed" }]);
});

test("a mail that was ordered in a chat waits out the window on its pending card", NEEDS_DOVECOT, async (t) => {
  // One order uses up two answers, the tool call and the closing words, so the script covers three
  // orders.
  const drafting = (subject: string) => [
    calling("draft_reply", { to: ["ann@customer.example"], subject, body: "Thank you, Ann." }),
    { text: "好。" },
  ];
  const { server, owner, sent, pass } = await startInbox(t, world(), {
    script: { answers: [...drafting("One"), ...drafting("Two"), ...drafting("Three")] },
  });
  const support = await givePosition(server, owner, "customer-care");
  const order = async () => {
    await settled(
      support,
      (await openMatter(support, "给 ann@customer.example 写封邮件道谢，直接发，给我留个撤回窗口")).id,
    );
    const states = cardsOf(server, "outbound_draft").map(({ state }) => state);
    // The card must still be pending while the mail is held, because a person may decide it before
    // the window ends.
    assert.ok(states.includes("pending"), states.join());
    return (await heldOf(owner))[0]?.id ?? assert.fail("Nothing is held");
  };
  // Here undo withdraws the card and has no editor input to give back, unlike for a mail that a
  // person wrote.
  assert.partialDeepStrictEqual(await dataOf(undo(owner, await order())), { card: true });
  await order();
  await pass(UNDO_WINDOW_MS);
  assert.deepEqual(
    cardsOf(server, "outbound_draft")
      .map(({ state }) => state)
      .sort(),
    ["applied", "withdrawn"],
  );
  assert.deepEqual(
    sent().map(({ parsed }) => parsed.subject),
    ["Two"],
  );

  const id = await order();
  // Approving the card ends the wait early, so from then on undo is refused. "Three" leaves, as
  // the second mail after "Two".
  await approve(owner, cardsOf(server, "outbound_draft").find(({ state }) => state === "pending")?.id ?? "");
  assert.match(await refusalOf(undo(owner, id)), /^409/);
  await passBeats(server, 3);
  assert.deepEqual([sent().length, await heldOf(owner)], [2, []]);
});

test("an erasure takes an address out of drafts, holds and rules, but lifts no block", NEEDS_DOVECOT, async (t) => {
  const { server, owner, send, sent, pass } = await startInbox(t, world());
  const { messages: store } = await mailOf(server);
  const [ann, bob] = ["ann@customer.example", "bob@customer.example"];
  // The first mail goes to Ann alone. The second goes to Bob and has Ann in copy, with a capital
  // letter, so the erasure must ignore case and may not drop the whole mail.
  for (const mail of [TO_ANN, { ...TO_ANN, to: [{ email: bob }], cc: [{ email: "Ann@customer.example" }] }]) {
    await dataOf(owner.post("/v1/messages/drafts", mail));
    await send(mail);
  }
  store.putSenderRule({ id: "handed", sender: ann, route: "support" });
  store.putSenderRule({ id: "blocked", sender: bob, kind: "marketing" });
  const deleted = { deleted_by: owner.person_id, deleted_at: server.now() };
  store.putDeletedSenderRule({ rule: { id: "deleted", sender: ann }, ...deleted });
  store.trustSender(ann);

  const erase = (subject: string) => dataOf(owner.post<{ status: string }>("/v1/privacy/erase", { subject }));
  assert.notEqual((await erase(ann)).status, "partial");
  await pass(UNDO_WINDOW_MS);
  assert.deepEqual(sent(), []);
  // Of two drafts, two holds and two rules one each is left, those of Bob, and the deleted rule is
  // gone. Ann's address is in none of them.
  const kept = [store.drafts(), store.heldSends(), store.senderRules(), store.deletedSenderRules()];
  assert.deepEqual(
    kept.map(({ length }) => length),
    [1, 1, 1, 0],
  );
  assert.doesNotMatch(JSON.stringify([kept, store.trustedSenders()]), /ann@/i);

  const [held = assert.fail("No hold")] = store.heldSends();
  // Puts the hold in the middle of sending, where it can't be taken away. The erasure must then
  // report "partial" and leave it in place.
  store.putHeldSend({ ...held, state: "sending" });
  assert.equal((await erase(bob)).status, "partial");
  // Bob's drafts are gone, but the rule that blocks him stays although it holds his address.
  // Removing it would let his mail in again.
  assert.deepEqual([store.drafts(), store.heldSends().length, store.senderRules()[0]?.id], [[], 1, "blocked"]);
});
