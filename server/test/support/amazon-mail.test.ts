import assert from "node:assert/strict";
import { test } from "node:test";
import { sampleMail } from "@plenvaro/channels/testing";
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
import { brandOf, calling, promptOf } from "../runs/run-kit.ts";

const BUYER = "q1w2e3r4t5y6@marketplace.amazon.co.uk";
const world = sharedMailWorld();

test(
  "a reply to a buyer that breaks Amazon's rules goes back, and the rewritten one waits",
  NEEDS_DOVECOT,
  async (t) => {
    const body = "Hi Ann, you find all of it at https://lamps.example/help. Best regards";
    const answers = [calling("draft_reply", { body }), ...DRAFTING];
    const { server, model } = await startDesk(t, { answers });
    const mailbox = await connectMailbox(server.owner, world());
    await mailbox.deliver(sampleMail({ to: mailbox.address, from: `Ann <${BUYER}>`, text: "How tall is the lamp?" }));
    await takeInMail(server);

    const [card, ...more] = cardsOf(server, "outbound_draft");
    assert.ok(card);
    assert.deepEqual([card.state, card.revision, more], ["pending", 1, []]);
    assert.match(JSON.stringify(card.payload), new RegExp(REPLY));
    assert.match(
      promptOf(await model.received(2)),
      /这一版回信不符合 Amazon 站内信规矩（external_link），已打回重写。[^]*lamps\.example/,
    );
    assert.equal((await approveAndSend(server, card.id)).state, "applied");
    const sent = world().smtp.received.filter(({ user }) => user === mailbox.address);
    assert.deepEqual(
      sent.map(({ to, parsed }) => [to, parsed.html]),
      [[[BUYER], false]],
    );
  },
);

test("what only poses as Amazon gets no draft", NEEDS_DOVECOT, async (t) => {
  const { server } = await startDesk(t);
  const mailbox = await connectMailbox(server.owner, world());
  const text = "Dear Amazon seller, click here to verify your account, or it will be suspended.";
  await mailbox.deliver(sampleMail({ to: mailbox.address, from: "Amazon <help@seller-check.example>", text }));
  await takeInMail(server);
  const [conversation] = await conversationsOf(server);
  const { timeline } = (await brandOf(server).use(work)).work.timelinePage(conversation?.id ?? "", { limit: 10 });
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
