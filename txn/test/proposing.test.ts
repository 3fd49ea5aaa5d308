/*
 * Checks what becomes of a proposal from the moment it is made: whether it waits for a person, is
 * approved by the mandate, is blocked, or joins a card that exists already. Most tests open a
 * fresh house, create a card directly or through the ledger, and then compare the card's state
 * with the recorded events and deliveries. The tables start from input that the mandate would
 * approve and spoil it in one respect per row. Other tests cover changes that belong to another
 * card or workspace, and writes that fail halfway.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalInput, ChangeInput, CreationContext, OutwardCheck } from "@plenvaro/contracts";
import { draft, openHouse, priceChange, staged, tokenOf, typesOf } from "./house.ts";

/**
 * Together with GATE this lets the mandate approve. The refusing rows flip risk_flagged here, or
 * in GATE lower the confidence to 0.7, below the minimum of 0.8, or clear auto_approved.
 */
const TAG = { tag_key: "mail.reply", confidence: 0.9, risk_flagged: false };
const GATE = { auto_approved: true, confidence: 0.9, min_confidence: 0.8 };
const CONFIDENT: CreationContext = { confident_reply: true, gates: ["grounding"] };

/**
 * Gives the level and mandate check under which a sound draft is approved without a person, so a
 * refusal in a test comes from what that test overrides.
 */
function automation(over: object = {}): ApprovalInput["automation"] {
  return { level_at_creation: "L2", mandate_check: { within: true, caps_hit: [] }, ...over };
}

test("a card is handed to its recipients, and published in order", async () => {
  const house = openHouse();
  const decision = { action: "approve_edited", by: "ada", edited_payload: "old" };
  // A caller claims here that the card is approved and decided already. The cast gets this past
  // the type checker, and create has to ignore it: the card starts pending, with no decision.
  const claims = { automation: { ...automation(), auto_approved: true }, decision, state: "approved" };
  const item = await house.approvals.create(draft(claims as never));
  assert.deepEqual(typesOf(house.events), ["approval.created", "approval.routed", "approval.delivered"]);
  assert.deepEqual([item.state, item.automation.auto_approved, item.decision], ["pending", false, undefined]);
  // The store lists a card's event ids in the order in which they were published, which lets the
  // card be matched with a journal.
  assert.deepEqual(
    house.runtime.store.eventIdsOf(item.id),
    house.events.map(({ id }) => id),
  );
  assert.deepEqual(house.approvals.get(item.id)?.deliveries, item.deliveries);

  // With nobody named, the rule picks the recipient: scope_manager asks the directory, which
  // answers "manager" in this house.
  const unaddressed = { ...draft().routing, recipients: [], rule: "scope_manager" };
  const [recipient] = (await house.approvals.create(draft({ routing: unaddressed }))).routing.recipients;
  assert.deepEqual(recipient, { person: "manager", via: "scope_manager" });
});

test("the mandate approves drafts that were found sound, and no others", async () => {
  const gated: CreationContext = { autonomy_tag: TAG, autonomy_gate: GATE };
  // A row holds a name, the overrides and whether the mandate approves. Two routes are tried, a
  // confident reply with at least one gate passed and a tag with its gate, and a negative gate
  // verdict stops both. A password in the text or the HTML holds the card back, while a long
  // number in thread_id does not.
  const cases: [string, Partial<ApprovalInput>, boolean][] = [
    ["a confident reply", { context: CONFIDENT }, true],
    ["no gate passed", { context: { ...CONFIDENT, gates: [] } }, false],
    [
      "a confident reply that a gate stopped",
      { context: { ...CONFIDENT, gate_verdict: { autonomous: false } } },
      false,
    ],
    ["a tag that may", { context: gated }, true],
    ["a tag that may, but a gate stopped it", { context: { ...gated, gate_verdict: { autonomous: false } } }, false],
    ["a risky tag", { context: { ...gated, autonomy_tag: { ...TAG, risk_flagged: true } } }, false],
    ["too little confidence", { context: { ...gated, autonomy_gate: { ...GATE, confidence: 0.7 } } }, false],
    ["level 1", { context: CONFIDENT, automation: automation({ level_at_creation: "L1" }) }, false],
    ["nothing said about automation", { context: CONFIDENT, automation: undefined }, false],
    ["outside the mandate", { context: CONFIDENT, automation: automation({ mandate_check: undefined }) }, false],
    ["sent by hand", { context: CONFIDENT, payload: { body: "Hello", manual_send: true } }, false],
    ["a password in the text", { context: gated, payload: { body: "password: hunter22" } }, false],
    [
      "a password in the HTML",
      { context: gated, payload: { body: { text: "Hi", html: "password: hunter22" } } },
      false,
    ],
    ["an id like a card number", { context: gated, payload: { body: "Hi", thread_id: "4111111111111111" } }, true],
    ["another kind", { context: CONFIDENT, kind: "daily_plan" }, false],
  ];
  for (const [name, over, isApproved] of cases) {
    const house = openHouse();
    // The overrides come last, so a row can take the automation away altogether by setting it to
    // undefined.
    const item = await house.approvals.create(draft({ automation: automation(), ...over }));
    assert.equal(item.state, isApproved ? "applied" : "pending", name);
    assert.equal(house.sent.length, isApproved ? 1 : 0, name);
    // Holds for both outcomes: a pending card has nothing to undo, and a card the mandate approved
    // has been applied by the time create returns.
    assert.equal(house.approvals.undoable(item.id, "mandate"), undefined);
  }
  const traced = openHouse();
  const evidence = { ...draft().evidence, run_id: "run_1" };
  await traced.approvals.create(draft({ automation: automation(), context: CONFIDENT, evidence }));
  // A card that the mandate approves is never routed or delivered to a person, so its trail has
  // two events instead of the usual three.
  assert.deepEqual(typesOf(traced.events), ["approval.auto_approved", "approval.applied"]);
  assert.equal(traced.events[0]?.correlation.run_id, "run_1");
  // A flagged outward check outweighs a confident reply, and the card waits for a person.
  const flagged = openHouse({ outward: { check: () => ({ status: "flagged", hits: [] }), recheck: () => undefined } });
  assert.equal(
    (await flagged.approvals.create(draft({ automation: automation(), context: CONFIDENT }))).state,
    "pending",
  );
  // The sampler's 0.4 lies below the share of 0.5, so this card is picked for a person to look at
  // although the mandate would have approved it.
  const sampled = openHouse({ policy: { sampling_share: 0.5 }, sampler: () => 0.4 });
  const picked = await sampled.approvals.create(draft({ automation: automation(), context: CONFIDENT }));
  assert.deepEqual([picked.state, picked.automation.sampling.selected], ["pending", true]);
});

test("the mandate approves changes of low risk that stay inside it", async () => {
  const money = { amount: 60, currency: "EUR" };
  // A row holds a name, the overrides, the expected state and the caps that were hit. Where the
  // level changed meanwhile the lower one counts: L2 now at L1 stays pending, and so does L1 now
  // at L3. What can't be measured counts as a cap hit, as with prices given as strings. Two items
  // exceed a max_items of 1, an amount of 60 exceeds 50, and a max_count of 0 is hit by the very
  // first change.
  const cases: [string, Partial<ChangeInput>, string, string[]][] = [
    ["low risk", { level: "L2" }, "auto_approved", []],
    ["level 1", { level: "L1" }, "pending", []],
    ["a level lowered meanwhile", { level: "L2", live: { termsNow: () => ({ level: "L1" }) } }, "pending", []],
    ["a level raised meanwhile", { level: "L1", live: { termsNow: () => ({ level: "L3" }) } }, "pending", []],
    ["a proposer that was stopped", { level: "L2", live: { signal: AbortSignal.abort() } }, "pending", []],
    ["medium risk", { level: "L2", risk_class: "medium" }, "pending", []],
    ["a tag that may", { level: "L2", autonomy: { autonomy_tag: TAG, autonomy_gate: GATE } }, "auto_approved", []],
    [
      "a tag that may not",
      { level: "L2", autonomy: { autonomy_tag: TAG, autonomy_gate: { ...GATE, auto_approved: false } } },
      "pending",
      [],
    ],
    ["no risk class", { level: "L3", risk_class: undefined }, "pending", []],
    ["money", { level: "L3", risk_class: undefined, money }, "pending", []],
    ["too great a step", { level: "L3", mandate: { caps: { max_change_pct: 5 } } }, "pending", ["max_change_pct"]],
    [
      "a step that can't be measured",
      { level: "L3", before: { price: "100" }, after: { price: "900" }, mandate: { caps: { max_change_pct: 5 } } },
      "pending",
      ["max_change_pct"],
    ],
    [
      "too much money",
      { level: "L3", money, mandate: { caps: { max_daily_spend: 50 } } },
      "pending",
      ["max_daily_spend"],
    ],
    [
      "too many things",
      { level: "L3", after: [1, 2], mandate: { caps: {}, per_change_limits: { max_items: 1 } } },
      "pending",
      ["max_items"],
    ],
    ["too often", { level: "L3", mandate: { caps: {}, window: { max_count: 0 } } }, "pending", ["max_count"]],
  ];
  for (const [name, over, state, caps_hit] of cases) {
    const house = openHouse();
    const { approval, change } = await staged(house, over);
    assert.equal(approval.state, state, name);
    assert.deepEqual(approval.automation.mandate_check, { within: caps_hit.length === 0, caps_hit }, name);
    assert.equal(change.approval_item_id, approval.id);
    // Moves the clock by the whole cancel window of openHouse, after which an approved change is
    // due. A pending one has to stay where it is however much time passes.
    house.clock.advance(30_000);
    await house.executor.applyDue();
    assert.equal(house.carriedOut.length, state === "pending" ? 0 : 1, name);
  }
});

test("no card takes over a change that has a card already", async () => {
  const house = openHouse();
  const { change, approval } = await staged(house, { level: "L2" });
  await house.executor.apply(change.id, { skip_cancel_window: true });
  const risky = await staged(house, { risk_class: "high" });
  // Another field makes this a separate change. Without it the proposal would become a new version
  // of the risky card above.
  const refused = await staged(house, { field: "compare_at" });
  await house.decide(refused.approval, "ada", { action: "reject" });
  // The first pair copies a card whose change is applied, the second names one change in the
  // payload and another in the context, and the third revives a change whose card was rejected.
  for (const [payload, change_id] of [
    [approval.payload, change.id],
    [risky.approval.payload, change.id],
    [refused.approval.payload, refused.change.id],
  ] as const) {
    const copy = draft({ kind: "staged_change", payload, automation: automation(), context: { change_id } });
    await assert.rejects(house.approvals.create(copy), { code: "invalid_input" });
  }
  // Amending must not be a way around the check in create: an open card can't be pointed at a
  // change that belongs to another card.
  await assert.rejects(house.approvals.amend(risky.approval.id, { payload: refused.approval.payload }), {
    code: "invalid_input",
  });
  // Rejecting a card leaves its change staged, and none of the refused attempts above has altered
  // a status or added a change.
  assert.deepEqual(
    house.ledger.list({}).map(({ status }) => status),
    ["applied", "staged", "staged"],
  );
});

test("no card reaches a change of another workspace", async () => {
  const house = openHouse();
  const { change, approval } = await staged(house);
  // A reply can name changes too, as its children, so this list needs the same workspace check as
  // the payload of a staged_change card.
  const reply = { body: "Done!", child_change_ids: [change.id] };
  const refusal = { code: "invalid_input" };
  for (const over of [{ payload: reply }, { kind: "staged_change", payload: approval.payload }]) {
    await assert.rejects(house.approvals.create(draft({ workspace_id: "w2", ...over })), refusal);
  }
  const item = await house.approvals.create(draft({ workspace_id: "w2" }));
  await assert.rejects(house.approvals.amend(item.id, { payload: reply }), refusal);
  await assert.rejects(house.decide(item, "ada", { action: "approve_edited", edited_payload: reply }), refusal);

  // Writing to the store directly skips the checks in create and amend. Withdrawing such a card
  // must still leave the change of w1 staged.
  house.runtime.store.putApproval({ ...item, kind: "staged_change", payload: approval.payload });
  await house.approvals.withdraw(item.id, "ada");
  assert.equal(house.ledger.get(change.id)?.status, "staged", "nor one that is in the store already");
});

test("a proposal that fails its checks is kept from everybody", async () => {
  const key = "Use sk_live_abcdefghijklmnop1234";
  // Neither words nor dates that don't exist, such as February 30 or month 13, may pass as a time
  // to hold a message until.
  const unreadableTimes = ["tomorrow", "tomorrow 9", "明天 9", "2026-02-30T09:00:00Z", "2026-13-01"];
  // The key is tried in each place where text can stand: a plain body, the subject, the HTML, and
  // a text beside the body.
  for (const payload of [
    { body: key },
    { body: "Hello", subject: key },
    { body: { text: "Hello", html: `<p>${key}</p>` } },
    { body: "Hello", text: key },
    ...unreadableTimes.map((hold_until) => ({ body: { text: "Tomorrow, then" }, hold_until })),
  ]) {
    const house = openHouse();
    const item = await house.approvals.create(draft({ payload, automation: automation(), context: CONFIDENT }));
    // Creating doesn't throw here: the card is kept as blocked and delivered to nobody. Changing
    // an open card to the same payload is refused with an error instead, both by amend and by an
    // edited approval.
    assert.deepEqual([item.state, item.deliveries], ["blocked", []], JSON.stringify(payload));
    assert.equal(house.sent.length, 0);
    const open = await house.approvals.create(draft());
    await assert.rejects(house.approvals.amend(open.id, { payload }), { code: "invalid_input" });
    await assert.rejects(house.decide(open, "ada", { action: "approve_edited", edited_payload: payload }), {
      code: "invalid_input",
    });
  }
  // Staging reports the refusal in its result, even at L3, and the key is found in a field of the
  // change itself.
  assert.equal((await openHouse().ledger.stage(priceChange({ level: "L3", after: { caption: key } }))).ok, false);
});

test("a proposal equal to a card that is approved and not yet applied gives that card back", async () => {
  const house = openHouse();
  const reply = draft({ dedupe_key: "dk", automation: automation(), context: CONFIDENT });
  // Both calls start before either has finished, so the second has to find the first one's card
  // while that is still on its way out. One message is sent, not two.
  const [first, second] = await Promise.all([house.approvals.create(reply), house.approvals.create(reply)]);
  assert.deepEqual([second.id, house.sent.length], [first.id, 1]);
  assert.notEqual((await house.approvals.create(reply)).id, first.id, "not once it has left");

  // An approved change waits out its cancel window, and during that time an identical proposal
  // gets back the same card and the same change.
  const once = await staged(house, { level: "L2" });
  const twice = await staged(house, { level: "L2" });
  assert.deepEqual([twice.approval.id, twice.change.id], [once.approval.id, once.change.id]);
  // The comparison covers the content: a price of 111 instead of 110 is a different proposal and
  // gets a change of its own.
  assert.notEqual((await staged(house, { level: "L2", after: { price: 111 } })).change.id, once.change.id);
  await house.ledger.withdraw(once.change.id, "ada");
  assert.notEqual((await staged(house, { level: "L2" })).change.id, once.change.id);
});

test("the same proposal again is a new version of its open card", async () => {
  const checks: OutwardCheck[] = [
    { status: "clean", hits: [] },
    { status: "flagged", hits: [] },
    { status: "clean", hits: [] },
  ];
  // Both methods draw from one queue, so the verdicts go to the versions in order: the first
  // draft, the renewed one, and the amended one. A check too many would shift the results asserted
  // below.
  const house = openHouse({ outward: { check: () => checks.shift(), recheck: () => checks.shift() } });
  const first = await house.approvals.create(draft({ dedupe_key: "dk" }));
  // Claiming first shows that a new version drops the assignee, since nobody has looked at the new
  // text yet.
  await house.approvals.claim(first.id, "ada");
  const second = await house.approvals.create(draft({ dedupe_key: "dk", title: "A better answer" }));
  assert.deepEqual(
    [second.id, second.revision, second.state, second.title],
    [first.id, 2, "pending", "A better answer"],
  );
  assert.equal(second.outward_check?.status, "flagged");
  assert.equal(second.routing.assignee, undefined);
  assert.deepEqual(
    second.deliveries.map(({ status }) => status),
    ["expired", "sent"],
  );
  // A link sent for the first version must not decide the second. The first object still shows its
  // delivery as sent, so its old token can be read here.
  assert.notEqual(tokenOf(first, "ada"), tokenOf(second, "ada"));
  // Earlier versions alone are listed; the current one is the card itself.
  assert.deepEqual(
    house.runtime.store.revisionsOf(first.id).map(({ title }) => title),
    ["An answer"],
  );
  assert.equal((await house.approvals.amend(first.id, { payload: { body: "Anew" } }))?.outward_check?.status, "clean");

  // A withdrawn card no longer takes new versions, so the same key opens another card.
  await house.approvals.withdraw(first.id, "ada");
  assert.notEqual((await house.approvals.create(draft({ dedupe_key: "dk" }))).id, first.id);
});

test("a change that is proposed anew lets go of what the old one held", async () => {
  const house = openHouse();
  // The amounts of 80 and 70 fit under 100 singly but not together. The second passes if the first
  // one's hold is released before the cap is checked.
  const mandate = { caps: { max_daily_spend: 100 } };
  const first = await staged(house, { mandate, money: { amount: 80, currency: "EUR" } });
  const second = await staged(house, { mandate, money: { amount: 70, currency: "EUR" } });
  assert.equal(second.approval.id, first.approval.id);
  assert.equal(house.ledger.get(first.change.id)?.status, "superseded");
  assert.deepEqual(second.approval.automation.mandate_check.caps_hit, []);
  assert.equal(house.runtime.store.heldAmount(second.change.reservation?.counter ?? ""), 70);
  // The key names the target and the kind of change but no amount, which is why a proposal with
  // different money reaches the same card.
  assert.equal(house.ledger.dedupeFor(first.change), "dk_w1|staged_change|variant:v1|set_price|");

  await house.approvals.expireNow(second.approval.id, "stale_review");
  assert.equal(house.ledger.get(second.change.id)?.status, "expired");
  // The change expires before its card, and the events keep that order.
  assert.deepEqual(typesOf(house.events).slice(-2), ["change.expired", "approval.expired"]);
});

test("a failed write leaves no card and says nothing", async () => {
  const house = openHouse();
  // Makes a write inside create fail, so the card that belongs to it must not stay behind, nor may
  // any event about it go out.
  house.runtime.store.putToken = () => {
    throw new Error("disk full");
  };
  await assert.rejects(house.approvals.create(draft()), /disk full/);
  assert.deepEqual([house.runtime.store.listApprovals(), house.events], [[], []]);
});
