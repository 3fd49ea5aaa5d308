/*
 * Has a scripted model draft a reply to an English mail and checks that the company's Chinese
 * address never gets onto a card. The mail goes through a real mailbox, so the test needs the mail
 * server named in its options.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { sampleMail } from "@plenvaro/channels/testing";
import { profile } from "../../src/onboarding/profile/feature.ts";
import { connectMailbox } from "../../src/testing/index.ts";
import { cardsOf, NEEDS_DOVECOT, REPLY, sharedMailWorld, startDesk, takeInMail } from "../mail/mail-kit.ts";
import { brandOf, calling, promptOf } from "../runs/run-kit.ts";

const world = sharedMailWorld();

test(
  "an English reply that quotes the Chinese address is written again before it becomes a card",
  NEEDS_DOVECOT,
  async (t) => {
    // The model's answers are used in this order: a draft with the Chinese address, a draft
    // without it, and a closing remark.
    const answers = [
      calling("draft_reply", { body: "We are at 杭州市文一西路 969 号." }),
      calling("draft_reply", { body: REPLY }),
      { text: "草稿在卡上。" },
    ];
    const { server, owner, model } = await startDesk(t, { answers });
    const facts = brandOf(server).server.shared(profile).of(owner.workspace_id);
    facts.setPostalAddress("杭州市文一西路 969 号");
    const mailbox = await connectMailbox(owner, world());
    await mailbox.deliver(sampleMail({ to: mailbox.address, text: "Where are you located?" }));
    await takeInMail(server);
    assert.doesNotMatch(promptOf(await model.received(1)), /文一西路/);
    // The second request tells the model what was wrong, which is how it comes to write again.
    assert.match(JSON.stringify(model.requests[1]?.body), /稿子里写进了公司地址的中文原文/);
    const drafts = cardsOf(server, "outbound_draft").map(({ payload }) => JSON.stringify(payload));
    // The refused draft left no card of its own.
    assert.equal(drafts.length, 1);
    assert.doesNotMatch(drafts.join(), /文一西路/);
  },
);
