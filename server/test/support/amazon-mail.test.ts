/*
 * Holds mail to Amazon buyers to Amazon's rules wherever a model writes it: in a first reply, in a
 * card that a person wants revised, and in a follow-up. Mail arrives through a test mailbox, and
 * the model's answers are scripted in the order in which they are used up. A text that breaks a
 * rule is sent back to the model with the reason, or the card stays as it was. The last test
 * covers mail that merely claims to come from Amazon.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { RevisionResult } from "@plenvaro/api/routes/cards/lifecycle";
import { sampleMail } from "@plenvaro/channels/testing";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { connectMailbox, dataOf } from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import {
  approveAndSend,
  cardsOf,
  conversationsOf,
  DRAFTING,
  NEEDS_DOVECOT,
  REPLY,
  runCount,
  sharedMailWorld,
  startDesk,
  takeInMail,
} from "../mail/mail-kit.ts";
import { refusalOf, startInbox, TO_ANN } from "../mail/inbox/inbox-kit.ts";
import { brandOf, calling, promptOf } from "../runs/run-kit.ts";

/**
 * The domain is what marks the recipient as an Amazon buyer. The local part is arbitrary.
 */
const BUYER = "q1w2e3r4t5y6@marketplace.amazon.co.uk";
const world = sharedMailWorld();

test(
  "a reply to a buyer that breaks Amazon's rules goes back, and the rewritten one waits",
  NEEDS_DOVECOT,
  async (t) => {
    const body = "Hi Ann, you find all of it at https://lamps.example/help. Best regards";
    // The first draft holds a link and must be refused. The usual drafting answers follow it.
    const answers = [calling("draft_reply", { body }), ...DRAFTING];
    const { server, model } = await startDesk(t, { answers });
    const mailbox = await connectMailbox(server.owner, world());
    await mailbox.deliver(sampleMail({ to: mailbox.address, from: `Ann <${BUYER}>`, text: "How tall is the lamp?" }));
    await takeInMail(server);

    const [card, ...more] = cardsOf(server, "outbound_draft");
    assert.ok(card);
    // One card at revision 1: the refused draft never became a card or a revision that a person
    // could see.
    assert.deepEqual([card.state, card.revision, more], ["pending", 1, []]);
    assert.match(JSON.stringify(card.payload), new RegExp(REPLY));
    // The model's next request names the broken rule, external_link, and after it the host that
    // broke it.
    assert.match(
      promptOf(await model.received(2)),
      /这一版回信不符合 Amazon 站内信规矩（external_link），已打回重写。[^]*lamps\.example/,
    );
    assert.equal((await approveAndSend(server, card.id)).state, "applied");
    // The mail server is shared, so this mailbox's mail is picked out by its login.
    const sent = world().smtp.received.filter(({ user }) => user === mailbox.address);
    assert.deepEqual(
      sent.map(({ to, parsed }) => [to, parsed.html]),
      [[[BUYER], false]],
    );
  },
);

test("a card to a buyer is rewritten within Amazon's rules, or not at all", NEEDS_DOVECOT, async (t) => {
  const linked = { text: "Hi Ann, you find all of it at https://lamps.example/help." };
  // The two revisions share these answers. Only the last one is free of links, so the first
  // revision has to give up and the second can succeed.
  const answers = [...DRAFTING, linked, linked, linked, { text: "Hi Ann, the lamp is 40 cm tall." }];
  const { server, model } = await startDesk(t, { answers });
  const mailbox = await connectMailbox(server.owner, world());
  await mailbox.deliver(sampleMail({ to: mailbox.address, from: `Ann <${BUYER}>`, text: "How tall is the lamp?" }));
  await takeInMail(server);
  // The card is read again after the call, because its revision and text may have changed. The
  // feedback itself asks for a link to the website, which the rules forbid.
  const revise = async () => {
    const [card] = cardsOf(server, "outbound_draft");
    const told = await dataOf(
      server.owner.post<RevisionResult>(`/v1/approvals/${card?.id}/revise`, { feedback: "加上官网链接" }),
    );
    const { revision, payload } = cardsOf(server, "outbound_draft")[0] ?? {};
    return { ...told, revision, text: JSON.stringify(payload) };
  };

  const refused = await revise();
  // A refused rewriting leaves the card at revision 1.
  assert.deepEqual([refused.outcome, refused.revision], ["not_rewritten", 1]);
  assert.match(refused.message, /Amazon 站内信规矩（external_link）/);
  const rewritten = await revise();
  assert.deepEqual([rewritten.outcome, rewritten.revision], ["rewritten", 2]);
  assert.match(rewritten.text, /40 cm tall/);
  // The request says which link was in the way, so the model can leave it out.
  assert.match(promptOf(await model.received(6)), /正文含外部链接（lamps\.example）/);
});

test("a reminder to a buyer keeps to Amazon's rules too", NEEDS_DOVECOT, async (t) => {
  // There is no link in this text. It breaks the rules by asking for a five-star review.
  const script = { answers: [{ text: "Any news? Leave us a 5-star review!" }] };
  const { owner, server, send, pass, sent } = await startInbox(t, world(), { script });
  await send({ ...TO_ANN, to: [{ email: BUYER, name: "Ann" }] });
  // Time has to pass until the mail has gone out. Its message id then names the thread to follow
  // up.
  await pass(MINUTE_MS);
  await pass(MINUTE_MS);
  await dataOf(
    owner.post("/v1/messages/follow-ups", { thread_id: sent()[0]?.parsed.messageId ?? "", action: "nudge" }),
  );
  const [card] = cardsOf(server, "outbound_draft");
  // The feedback asks for a good review. The rewriting is refused with 409, and the card keeps its
  // first revision.
  const rewrite = owner.post(`/v1/messages/follow-ups/cards/${card?.id}/rewrite`, { feedback: "顺便要个好评" });
  assert.match(await refusalOf(rewrite), /^409/);
  assert.equal(cardsOf(server, "outbound_draft")[0]?.revision, 1);
});

test("what only poses as Amazon gets no draft", NEEDS_DOVECOT, async (t) => {
  const { server } = await startDesk(t);
  const mailbox = await connectMailbox(server.owner, world());
  const text = "Dear Amazon seller, click here to verify your account, or it will be suspended.";
  // The display name says Amazon, but the address belongs to another domain.
  await mailbox.deliver(sampleMail({ to: mailbox.address, from: "Amazon <help@seller-check.example>", text }));
  await takeInMail(server);
  const [conversation] = await conversationsOf(server);
  const { timeline } = (await brandOf(server).use(work)).work.timelinePage(conversation?.id ?? "", { limit: 10 });
  // The mail itself stays in the timeline. The status below it says that this is probably phishing
  // and that the AI writes no reply.
  assert.deepEqual(
    timeline.map(({ kind, text: line }) => [kind, line]),
    [
      ["human_message", text],
      ["status", "疑似冒充 Amazon 的钓鱼邮件。AI 不写回信。"],
    ],
  );
  assert.match(JSON.stringify(await dataOf(server.owner.get("/v1/notifications"))), /疑似冒充 Amazon[^"]*看一眼/);
  assert.equal(runCount(server), 0);
});
