/*
 * Runs the cards in a real harness with a scripted model, from the proposal through clicks and
 * dismissals to the reports that the model gets. `withCard` plays the first turn, so each test
 * starts with one card, `call-1`, that is still undecided. The `acted` list shows how often the
 * action really ran, and for which agent. Outcomes are compared whole, with the decision that they
 * carry.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { requestTexts, route, say, startHarness, story } from "@quorvane-ai/kiv-agent-loop/testing";
import { SandboxPolicyService } from "@quorvane-ai/kiv-sandbox-policy";
import { SessionId } from "@quorvane-ai/kiv-session";
import { Schema } from "@quorvane-ai/plaxen";
import { type ActionCardKind, ActionCards } from "../src/index.ts";
import { cardProjection } from "../src/projection.ts";

const proposal = { callId: "call-1", action: "enable", details: { name: "tea" } };
const decided = (phase: string) => ({ callId: "call-1", action: "enable", phase });
const settled = (phase: string) => ({ status: "settled", decision: decided(phase) });
const plain = { global: true };

/** A session whose model has proposed one sound card and two faulty ones. */
async function withCard(t: TestContext, members: Partial<ActionCardKind> = {}) {
  // Each fault overrides part of a sound call: the first changes nothing, the second has a number
  // for a name, and the third names an action that isn't registered.
  const toolCalls = [{}, { details: { name: 1 } }, { action: "other" }].map((fault) => ({
    name: "propose_action",
    arguments: { action: "enable", details: proposal.details, ...fault },
  }));
  // The first turn takes the tool calls and one "OK", which leaves three replies for later turns.
  const harness = await startHarness(t, {
    script: [{ toolCalls }, ...Array.from({ length: 4 }, () => ({ text: "OK" }))],
  });
  const { root } = harness;
  await root.plugin(ActionCards);
  const cards = root.actionCards;
  const acted: unknown[] = [];
  const kind: ActionCardKind = {
    action: "enable",
    skill: "plugins",
    details: Schema.object({ name: Schema.string().required() }),
    invitation: "Invite a click.",
    verbs: { enable: plain },
    openPhases: ["failed"],
    statusGuidance: "Failed can be retried.",
    act(agent) {
      acted.push(root.agents.currentInitiator()?.id);
      cards.record(agent, decided("failed"));
      return { status: "settled", decision: decided("failed") };
    },
    ...members,
  };
  // Kept for the test that withdraws the kind again.
  const retire = cards.register(kind);
  const agent = await harness.createAgent();
  const turn = async (): Promise<void> => {
    agent.followup(say("Go on."));
    await agent.whenIdle();
  };
  await turn();
  return { ...harness, cards, kind, agent, acted, retire, turn };
}

test("only a sound proposal is a card, and the tool leaves with the last kind", async (t) => {
  const { cards, agent, adapter, root, retire } = await withCard(t);
  // The spread makes an ordinary object, because a strict comparison also looks at prototypes.
  assert.deepEqual({ ...cards.view(agent.session).proposals }, { "call-1": proposal });
  // On an object with the usual prototype this lookup would find the inherited function, and a
  // card with such an id would seem decided.
  assert.equal(cards.view(agent.session).decisions["constructor"], undefined);
  // The pattern expects the three results in the order of the calls; `[^]*` also runs across line
  // breaks.
  assert.match(
    requestTexts(adapter, 1).join("\n"),
    /Invite a click[^]*see the skill plugins[^]*unknown action "other"/,
  );
  // "proposed" follows from the call and its result, so nobody may record it as a decision.
  assert.throws(() => cards.record(agent, decided("proposed")), /derived from the log/);
  assert.throws(() => cards.record(agent, { ...decided("failed"), action: "other" }), /unregistered action "other"/);

  const offered = async () => root.tools.definitions(agent, await root.tools.toolSetOf(agent)).length;
  assert.equal(await offered(), 1);
  await retire();
  assert.equal(await offered(), 0);
  // The kind has left by now, but a decision on its card must still be accepted.
  cards.record(agent, { ...decided("failed"), data: { tries: 1 } });
  const state = root.sessionProjections.checkpoint(agent.session)[cardProjection.key]?.val;
  // A checkpoint has to come through the state schema unchanged. The recorded data makes sure that
  // the schema keeps free-form members as well.
  assert.deepEqual(cardProjection.stateSchema.parse(structuredClone(state)), state);
  assert.match(JSON.stringify(state), /tries/);
});

test("clicks share one operation, and only an open card is dismissed", async (t) => {
  const { cards, agent, kind, acted } = await withCard(t);
  const click = () => cards.perform(agent, kind, proposal, "enable", plain);
  // The second click comes while the first is under way and gets its outcome, so `act` runs once
  // for both.
  assert.deepEqual(await Promise.all([click(), click()]), [settled("failed"), settled("failed")]);
  await click();
  // Three clicks, two runs: "failed" is an open phase, so the later click could act again. The
  // agent was the initiator both times.
  assert.deepEqual(acted, [agent.id, agent.id]);

  // Without its kind the card can't be dismissed, and the standing decision comes back.
  assert.deepEqual(await cards.dismiss(agent, undefined, proposal), settled("failed"));
  cards.record(agent, decided("installing"));
  // "installing" isn't among the open phases, so this dismissal changes nothing either.
  assert.deepEqual(await cards.dismiss(agent, kind, proposal), settled("installing"));
  cards.record(agent, decided("failed"));
  const dismissed = { status: "settled", decision: { ...decided("dismissed"), data: "later" } };
  assert.deepEqual(await cards.dismiss(agent, { ...kind, dismissal: (_, why) => why }, proposal, "later"), dismissed);
  // A dismissed card is closed: the click returns the dismissal, and the count of runs stays at 2.
  assert.deepEqual([await click(), acted.length], [dismissed, 2]);
});

test("a verb is refused after a failed reconciliation, for a closed root, and for writing in a read-only session", async (t) => {
  const { root, cards, agent, kind, acted, warnings } = await withCard(t);
  await root.plugin(SandboxPolicyService, { defaultMode: "read-only" });
  const closed = await root.agents.create({ sessionId: SessionId("closed"), agentOptions: route });
  await closed.dispose();
  const broken = { ...kind, reconcile: () => Promise.reject(new Error("no list")) };
  const outcomes = [
    await cards.perform(agent, broken, proposal, "enable", plain),
    await cards.perform(closed.agent, kind, proposal, "enable", plain),
    await cards.dismiss(closed.agent, kind, proposal),
    await cards.perform(agent, kind, proposal, "enable", { ...plain, writes: true }),
  ];
  // An outcome that isn't a refusal would show up as `false` in this list.
  const reasons = outcomes.map((outcome) => outcome.status === "refused" && outcome.reason);
  assert.deepEqual([reasons, acted], [["unavailable", "not-live-root", "not-live-root", "read-only"], []]);
  assert.match(warnings.join("\n"), /Cannot reconcile action card call-1 before enable: .*no list/);
  // The refusals have left the card open, and a verb that doesn't write still works in the
  // read-only session.
  assert.deepEqual(await cards.perform(agent, kind, proposal, "enable", plain), settled("failed"));
});

test("each decision is reported once, also one that comes while a report is on its way", async (t) => {
  const { root, cards, agent, turn } = await withCard(t);
  cards.record(agent, decided("installing"));
  // Replaces "installing" before any report, so the model hears only of "failed".
  cards.record(agent, decided("failed"));
  const stop = root.on(
    "agent/pre-step",
    async (_, next) => {
      // The notice is composed within `next()`, so "enabled" is recorded too late for it but
      // before the step goes on.
      const decision = await next();
      cards.record(agent, decided("enabled"));
      return decision;
    },
    { prepend: true },
  );
  // This turn reports "failed", the next one "enabled", and the third must add nothing.
  await turn();
  await stop();
  await turn();
  await turn();
  assert.deepEqual(
    story(agent.session).filter((line) => line.includes("Action cards")),
    ["failed", "enabled"].map(
      (phase) => `user/message Action cards have changed:\n- Card call-1 (enable): ${phase}\nFailed can be retried.`,
    ),
  );
});
