/*
 * Runs scripted model answers through a real test server and checks which approval cards come out
 * of them. A matter is opened with a brief, the run takes the scripted answers in order, and once
 * it has settled the tests read the cards, the timeline and the prompts the model received.
 * Requests to the model are counted from 1 over the whole server, so received(3) may belong to a
 * second matter. The cases cover mail drafts, the outward text check, staged changes and a
 * position that is revoked in the middle of a run.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { RoleAction } from "@plenvaro/roles";
import { Hold } from "@quorvane-ai/kiv-llm-client/testing";
import { defineFeature } from "../../src/assembly/feature.ts";
import { stageChange } from "../../src/runs/tools/stage-change.ts";
import { work } from "../../src/work/feature.ts";
import { draftFor } from "../cards/card-kit.ts";
import { brandOf, calling, holderOf, openMatter, promptOf, settled, startWithModel, toolNamesOf } from "./run-kit.ts";

const DONE = { text: "草稿在卡上。" };
/**
 * One sentence said twice is enough for the outward check to flag a text.
 */
const SAID_TWICE = "Your walnut lamp was packed in our workshop this morning. ".repeat(2);
const drafting = (body: string) => calling("draft_reply", { to: ["kim@example.com"], subject: "Your lamp", body });
/**
 * The cap of 50 matters below: a refund of 60 is over it, so the mandate check must say within:
 * false, and route_to sends the card to the owner.
 */
const REFUND: RoleAction = {
  id: "refund_order",
  change_kind: "refund",
  risk_class: "high",
  mandate: { caps: { max_daily_spend: 50 } },
  route_to: "owner",
};

test("a brief leads to a draft on a pending card, whose words and recipients stay out of the log", async (t) => {
  // Goes in as the search query, so the last assertion also covers the input of a tool call, not
  // just the draft.
  const key = "sk-abcdefghijklmnopqrstuvwxyz123456";
  const answers = [calling("search_items", { query: key }), drafting("Hi Kim, the lamp is walnut."), DONE];
  const { server, owner } = await startWithModel(t, answers);
  const { id, run_id } = await openMatter(owner, "给 Kim 起草一封回信");
  const timeline = await settled(owner, id);

  // Takes the rest as well, so a second card would fail the test instead of passing unseen.
  const [card, ...more] = brandOf(server).cards.list({});
  assert.deepEqual(more, []);
  assert.partialDeepStrictEqual(card, {
    kind: "outbound_draft",
    state: "pending",
    payload: { channel: "email", recipients: ["kim@example.com"], body: { text: "Hi Kim, the lamp is walnut." } },
    subject: { matter_id: id },
    evidence: { run_id },
    deliveries: [{ to: owner.person_id }],
  });
  assert.deepEqual(
    timeline.flatMap(({ kind, approval_item_id }) => (kind === "card" ? approval_item_id : [])),
    [card?.id],
  );
  // Looks for a word of the body, the start of the recipient's address and the search query
  // anywhere in the serialized events.
  assert.doesNotMatch(JSON.stringify(brandOf(server).events.read({})), new RegExp(`walnut|kim@|${key}`));
});

// Both drafts repeat a sentence. The first is handed back to the model and its card expires; the
// second is flagged too, but stays pending for a person to decide.
test("a draft that fails the outward check goes back once, and the second time to a person", async (t) => {
  const answers = [drafting(`Hi Kim. ${SAID_TWICE}`), drafting(`Hello Kim. ${SAID_TWICE}`), DONE];
  const { server, owner, model } = await startWithModel(t, answers);
  const timeline = await settled(owner, (await openMatter(owner, "起草一封回信")).id);

  // The second request is the one that follows the first draft, so it must carry the message that
  // the check failed.
  assert.match(promptOf(await model.received(2)), /对外文字检查没过/);
  const cards = brandOf(server).cards.list({});
  assert.deepEqual(cards.map(({ state, outward_check }) => `${state} ${outward_check?.status}`).sort(), [
    "expired flagged",
    "pending flagged",
  ]);
  // Two cards exist, yet the timeline shows one: the draft that went back isn't put before the
  // person.
  assert.equal(timeline.filter(({ kind }) => kind === "card").length, 1);
});

test("a card that a tool only names is left alone", async (t) => {
  // Filled in once the server runs and the card exists. The tool reads the variable when it is
  // called, so it must be set before the matter is opened.
  let named = "";
  const lister = defineFeature({
    name: "lister",
    tools: { list_waiting: async () => ({ status: "ok", data: { items: [{ approval_item_id: named }] } }) },
    offers: { list_waiting: { isFor: () => true } },
  });
  const { server, owner } = await startWithModel(t, [calling("list_waiting"), { text: "有一张。" }], [lister]);
  const { cards } = brandOf(server);
  named = (await cards.propose(draftFor([owner], { body: { text: SAID_TWICE } }))).id;
  // The card is flagged like those in the test above, so a run that took it for its own draft
  // would have reason to expire it. It must still be pending at the end.
  assert.equal(cards.require(named).outward_check?.status, "flagged");
  const timeline = await settled(owner, (await openMatter(owner, "有什么在等我")).id);
  assert.deepEqual([cards.require(named).state, timeline.some(({ kind }) => kind === "card")], ["pending", false]);
});

test("a promise stands on the person's words, not on those of a mail, which is fenced", async (t) => {
  const promise = drafting("Hi Kim, we will give you a 35% discount.");
  const { server, owner, model } = await startWithModel(t, [promise, DONE, promise, DONE]);
  const brand = brandOf(server);
  // Finds the card by its matter, since both matters of this test leave a card in the same list.
  const checkOf = (matter_id: string) => brand.cards.list({}).find(({ subject }) => subject.matter_id === matter_id);
  const words = "We will give you a 35% discount.";
  // The owner writes the 35% in the brief, which gives the promise in the draft a ground, and the
  // check comes out clean.
  const own = await openMatter(owner, `起草：${words}`);
  await settled(owner, own.id);
  assert.equal(checkOf(own.id)?.outward_check?.status, "clean");

  const matters = (await brand.use(work)).work;
  const { id } = matters.createMatter({ kind: "conversation", title: "A mail", participants: [owner.person_id] });
  // The same words and the same event kind, but the actor is the mail channel. Who said it
  // decides, so the identical draft is now flagged.
  matters.appendEvent(id, { kind: "human_message", text: words, actor: { kind: "system", id: "channel:email" } });
  await matters.run(id, { person_id: owner.person_id, assignment_id: owner.assignment_id, brief: words });
  await settled(owner, id);
  assert.equal(checkOf(id)?.outward_check?.status, "flagged");
  // The first matter used two requests, so the third is the first one of the mail's run. Its brief
  // must arrive inside the external_data fence, though the run was started with the owner's ids.
  assert.ok(promptOf(await model.received(3)).includes(`<external_data>\n${words}\n</external_data>`));
});

test("a change is staged under the role's action, and the reply waits for it", async (t) => {
  const answers = [calling("get_order"), calling("stage_refund", { amount: 60 }), drafting("Hi Kim, sorry."), DONE];
  const unguarded = defineFeature({ name: "unguarded", runs: { changeGuard: () => Promise.resolve(undefined) } });
  const { server, owner, model } = await startWithModel(t, [...answers, { text: "你好。" }], [unguarded]);
  // The clerk's role carries the refund action, which is why the run can call stage_refund at all.
  const clerk = await holderOf(server, { actions: [REFUND] });
  const { id, run_id } = await openMatter(clerk, "处理一下这单");
  await settled(clerk, id);

  const { cards } = brandOf(server);
  const [change] = cards.listChanges({});
  // The clerk asked, but the card goes to the owner because of route_to. The amount of 60 against
  // the cap of 50 gives within: false.
  assert.partialDeepStrictEqual(change, { kind: "refund", risk_class: "high", run_id, money: { amount: 60 } });
  assert.partialDeepStrictEqual(cards.require(change?.approval_item_id ?? ""), {
    subject: { matter_id: id },
    automation: { level_at_creation: "L1", mandate_check: { within: false } },
    evidence: { provenance: { seen: [{ type: "order", id: "1001" }] } },
    deliveries: [{ to: owner.person_id }],
  });
  // The mail's card names the staged change as its child, which ties the reply to the refund.
  assert.partialDeepStrictEqual(cards.list({ kind: "outbound_draft" })[0]?.payload, { child_change_ids: [change?.id] });

  // Four answers went to the clerk's run, so the fifth request is the owner's. That position lacks
  // the refund action, and the tool must not be offered to it.
  await settled(owner, (await openMatter(owner, "你好")).id);
  assert.ok(!toolNamesOf(await model.received(5)).includes("stage_refund"));
});

test("a role without the action stages nothing, and a revoked position calls nothing", async (t) => {
  const hold = new Hold();
  const pricing = defineFeature({
    name: "pricing",
    // Returns the brand itself as the module, because stageChange in the tool below needs a brand
    // as its first argument.
    install: async (brand) => brand,
    tools: {
      set_price: (brand, { request }) =>
        stageChange(brand, {
          request,
          kind: "price",
          target: { type: "variant", id: "1" },
          before: 1,
          after: 2,
          notes: [],
        }),
    },
    offers: { set_price: { isFor: () => true } },
  });
  // The second answer is held back, which leaves a gap between the request to the model and the
  // tool call it asks for.
  const answers = [calling("set_price"), hold.before(drafting("Hi Kim.")), { text: "做不了。" }];
  const { server, model } = await startWithModel(t, answers, [pricing]);
  const clerk = await holderOf(server, { actions: [REFUND] });
  await openMatter(clerk, "调个价");
  // Revoking has to wait until the model has been asked; earlier, the run might not get as far as
  // the draft.
  await hold.reached;
  server.inside.roles.assignments.revoke(clerk.assignment_id);
  hold.release();

  // The third prompt holds both refusals in order: first that the role can't propose a "price"
  // change, since it has the refund action alone, then that the position is gone. The [^]* also
  // spans line breaks.
  assert.match(promptOf(await model.received(3)), /不能提「price」[^]*岗位已经撤掉了/);
  assert.deepEqual(brandOf(server).cards.list({}), []);
});
