import assert from "node:assert/strict";
import type { TestContext } from "node:test";
import type { SupportMailboxChange } from "@plenvaro/api/routes/support/desk";
import { type MailWorld, type SampleMail, sampleMail } from "@plenvaro/channels/testing";
import type { ModelCall, ScriptEntry } from "@quorvane-ai/kiv-llm-client/testing";
import type { Server } from "../../src/assembly/server.ts";
import { knowledge } from "../../src/knowledge/feature.ts";
import { connectMailbox, dataOf } from "../../src/testing/index.ts";
import { cardsOf, REPLY, startDesk, takeInMail } from "../mail/mail-kit.ts";
import { calling, promptOf } from "../runs/run-kit.ts";

export const LAMP_FACT = "The lamp is 40 cm tall.";
export const LAMP_QUESTION = { subject: "Lamp height", text: "How tall is the lamp?" };
export const LAMP_ANSWER: string = "The lamp is 40 cm tall [K1].\n把握：90";

/** As which the model sees every draft. */
export const TAG = "order.shipping.tracking";

const TAGGED = {
  answers: [
    { id: "tag", choice: TAG, probs: { [TAG]: 0.95, "order.shipping.other": 0.05 } },
    { id: "risk", yes: 0.02 },
  ],
};

/** The brand's model: `answer` is what it says to a customer's question; empty, it fails. Runs draft one reply each. */
export function modelThatSays(answer: () => string): ScriptEntry {
  return (call: ModelCall) => {
    const prompt = promptOf(call);
    if (prompt.includes("Classify this customer message")) return { text: "presales" };
    if (prompt.includes("把握：<0 到 100 的数字>")) {
      const text = answer();
      return text === "" ? { status: 400, json: { error: { message: "no" } } } : { text };
    }
    if (!call.body.tools) return { text: JSON.stringify(TAGGED) };
    const hasDrafted = (call.body.messages as { role: string }[]).some(({ role }) => role === "tool");
    return hasDrafted ? { text: "草稿在卡上。" } : calling("draft_reply", { body: REPLY });
  };
}

/** A mailbox that answers by itself, a position above L1, and one fact. */
export async function startAnswering(
  t: TestContext,
  world: MailWorld,
  { says = () => LAMP_ANSWER, fact = LAMP_FACT } = {},
) {
  const answers = Array.from({ length: 200 }, () => modelThatSays(says));
  const { server, owner, model } = await startDesk(t, { answers });
  raiseDesk(server.inside);
  await learnFact(server.inside, fact);
  const mailbox = await connectMailbox(owner, world);
  const change = (settings: SupportMailboxChange) =>
    dataOf(owner.patch(`/v1/support/mailboxes/${mailbox.connection_id}`, settings));
  await change({ direct_reply: true });
  const sent = () => world.smtp.received.filter(({ user }) => user === mailbox.address);
  const write = async (...mails: SampleMail[]) => {
    for (const mail of mails) await mailbox.deliver(sampleMail({ to: mailbox.address, date: server.now(), ...mail }));
    await takeInMail(server);
  };
  const waiting = () => cardsOf(server, "outbound_draft").filter(({ state }) => state === "pending");
  return { server, owner, model, mailbox, change, sent, write, waiting };
}

/** As after many replies that people approved as they were. */
export function raiseDesk({ roles, startup }: Pick<Server, "roles" | "startup">): void {
  const held = roles.assignments.listByWorkspace(startup.workspace_id).find(({ role_id }) => role_id === "dtc.support");
  assert.ok(held);
  for (let count = 0; count < 200 && !roles.suggestPromotion(held.id, "reply_customer"); count += 1)
    roles.recordDecision(held.id, "reply_customer", "accepted");
  roles.promote(held.id, "reply_customer");
}

export async function learnFact(
  { brands, startup, clock }: Pick<Server, "brands" | "startup" | "clock">,
  statement: string,
): Promise<string> {
  const { workspace_id, person_id } = startup;
  const { store } = await brands.forWorkspace(workspace_id).use(knowledge);
  const { id } = store.propose({
    layer: "fact",
    domain: "knowledge",
    scope: [],
    sensitivity: "internal",
    subject: { type: "faq", key: statement },
    statement,
    provenance: [{ source: "web", ref: "https://lamp.example/faq", at: clock.now() }],
    confidence: { value: 0.9, state: "probable" },
    valid: {},
    owner: person_id,
    created_by: { kind: "person", id: person_id },
  });
  return store.activate(id, person_id).id;
}
