/*
 * Follows one approved reply through a key change, a backup, its sending and a restore, then lets
 * new mail arrive. The backup is taken after the approval but before the beat that sends, so the
 * restored data still believes that the mail is due. The count of sent mails has to stay at one to
 * the end.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { sampleMail } from "@plenvaro/channels/testing";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import { systemClock } from "@plenvaro/core";
import { requestRestore } from "@plenvaro/server";
import { dataOf } from "@plenvaro/server/testing";
import type { ModelCall } from "@quorvane-ai/kiv-llm-client/testing";
import {
  approve,
  cardsOf,
  NEEDS_DOVECOT,
  passBeats,
  REPLY,
  sharedMailWorld,
  startWithDraft,
  takeInMail,
} from "../mail/mail-kit.ts";
import { calling } from "../runs/run-kit.ts";
import { backUp, brandOf } from "./backup-kit.ts";

const world = sharedMailWorld();

/**
 * Calls the tool only until a tool result appears in the conversation, then ends with plain text;
 * otherwise a run would go on drafting.
 */
function draftOnce({ body }: ModelCall) {
  const hasDrafted = (body.messages as { role: string }[]).some(({ role }) => role === "tool");
  return body.tools && !hasDrafted ? calling("draft_reply", { body: REPLY }) : { text: "草稿在卡上。" };
}

test(
  "after a new key and a restore, no mail leaves again or is answered without a person",
  NEEDS_DOVECOT,
  async (t) => {
    const answers = Array.from({ length: 50 }, () => draftOnce);
    const { server, owner, mailbox, card, sent } = await startWithDraft(t, world(), { answers });
    const draftFor = async (name: string) => {
      // Ids seen before the delivery, so that the new draft can be told from the older ones.
      const known = cardsOf(server, "outbound_draft").map(({ id }) => id);
      await mailbox.deliver(
        sampleMail({ to: mailbox.address, subject: name, date: server.now(), from: `${name}@customer.example` }),
      );
      await takeInMail(server);
      const draft = cardsOf(server, "outbound_draft").find(({ id }) => !known.includes(id)) ?? assert.fail(name);
      // As a position would hand it in that may answer on its own.
      const automation = { level_at_creation: "L2" } as const;
      return brandOf(server, owner).cards.propose({ ...draft, dedupe_key: name, automation });
    };
    await dataOf(owner.post("/v1/secrets/rotate", { new_key: "b2".repeat(32) }));
    await approve(owner, card.id);
    const { out } = await backUp(owner);
    // The source sends the reply here, after the backup, which therefore knows nothing of it.
    await passBeats(server, 1);
    assert.equal(sent().length, 1);

    requestRestore({ dataDir: server.dataDir, backup: out, clock: systemClock });
    await server.stayDownFor(HOUR_MS);
    // The server that made the backup may have answered a mail of this date.
    const earlier = await draftFor("ben");
    await passBeats(server, 1);
    const later = await draftFor("cara");
    const levels = [earlier, later].map((draft) => draft.automation?.level_at_creation);
    // Both drafts ask for L2. The one for mail from the uncertain time is lowered to L1, and the
    // one that comes after a beat keeps its level.
    assert.deepEqual(levels, ["L1", "L2"]);
    assert.equal(sent().length, 1);
    assert.match(JSON.stringify(await dataOf(owner.get("/v1/messages"))), /Where is my order/);
  },
);
