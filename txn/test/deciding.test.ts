/*
 * Tests the way of a decision through a whole house: who may decide a card and with which token,
 * what an edit may change, and how a decision is taken back. Each test opens its own house, or one
 * for each case, creates cards with `draft` or changes with `staged`, and acts through
 * `house.decide` or `house.approvals`. Refusals are checked by error code or message, and often by
 * comparing the stored card before and after. Time moves only when a test advances the house's
 * clock, so cancel windows and expiry can be hit exactly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalInput, ApprovalItem, DecisionInput, OutwardCheck } from "@plenvaro/contracts";
import { mandateHash, type OutwardChecker } from "../src/index.ts";
import { draft, openHouse, staged, tokenOf, typesOf, type House } from "./house.ts";

test("a card is decided by whom it was sent to, in the version that was sent, once", async () => {
  const twoPeople = [
    { person: "ada", via: "role_holder" },
    { person: "bob", via: "owner" },
  ] as const;
  // Two recipients, so that one can be replaced while the other keeps the card.
  const routing = { ...draft().routing, recipients: [...twoPeople] };
  // Each case prepares the house and returns a token that ada then tries in vain. `forbidden`
  // stands for a token that isn't hers for this card, `conflict` for one that was hers but has
  // been overtaken.
  const cases: [string, string, (house: House, item: ApprovalItem) => Promise<string>][] = [
    ["another person's", "forbidden", async (_, item) => tokenOf(item, "bob")],
    ["an invented one", "forbidden", async () => "x"],
    [
      "that of another card",
      "forbidden",
      async ({ approvals }) => tokenOf(await approvals.create(draft({ routing })), "ada"),
    ],
    [
      "that of an earlier version",
      "conflict",
      async ({ approvals }, item) => {
        // `item` is still the copy from before the amendment, so `tokenOf` reads the old token
        // from it.
        await approvals.amend(item.id, { payload: { body: "It has arrived." } });
        return tokenOf(item, "ada");
      },
    ],
    [
      "that of somebody who left",
      "forbidden",
      async ({ approvals }, item) => {
        await approvals.reroute(item.id, { from: "ada", to: "cem", via: "owner", reason: "left" });
        return tokenOf(item, "ada");
      },
    ],
    [
      "one from before somebody else left",
      "conflict",
      async ({ approvals }, item) => {
        // Ada remains a recipient here, yet her earlier token no longer counts once bob's place
        // has gone to cem.
        await approvals.reroute(item.id, { from: "bob", to: "cem", via: "owner", reason: "left" });
        return tokenOf(item, "ada");
      },
    ],
    [
      "a used one",
      "conflict",
      async (house, item) => {
        // Reopening makes the card pending again but doesn't revive the token that the rejection
        // used up.
        await house.decide(item, "ada", { action: "reject" });
        await house.approvals.reopen(item.id, "ada", { reason: "a slip" });
        return tokenOf(item, "ada");
      },
    ],
  ];
  for (const [name, code, prepare] of cases) {
    const house = openHouse();
    const item = await house.approvals.create(draft({ routing }));
    const decision_token = await prepare(house, item);
    // Taken after `prepare`, which may itself change the card, so the comparison sees only what
    // the refused decision did.
    const before = house.approvals.get(item.id);
    await assert.rejects(house.decide(item, "ada", { decision_token }), { code }, name);
    assert.deepEqual(house.approvals.get(item.id), before, name);
    // The last recipient to whom the card was sent, for example cem after a reroute. That a
    // decision by this person goes through shows that the refusal didn't block the card.
    const holder = before?.deliveries.findLast(({ status }) => status === "sent")?.to ?? "";
    assert.equal((await house.decide(item, holder)).state, "approved", name);
  }
});

test("a card that was altered in the store after its delivery can't be decided", async () => {
  // Without a cancel window the card is sent within `decide` itself, so `house.sent` tells at once
  // whether anything went out.
  const house = openHouse({ policy: { cancel_window_sec: 0 } });
  const item = await house.approvals.create(draft());
  // Written straight to the store, past `house.approvals`, so the payload no longer agrees with
  // what was delivered.
  house.runtime.store.putApproval({ ...item, payload: { body: "Something else" } });
  await assert.rejects(house.decide(item, "ada"), { code: "conflict" });
  assert.deepEqual(house.sent, []);

  house.runtime.store.putApproval(item);
  // Only the version of the executor differs now, and the card is as it was delivered, so the
  // decision has to pass.
  house.runtime.policy.executor_version = "2";
  await house.decide(item, "ada");
  assert.equal(house.sent.length, 1, "an upgrade alters no card");
});

test("a decision names a known action, and one of the card's options if it lists any", async () => {
  const options = [{ id: "a", label: "A" }];
  // `constructor` is a name that plain objects inherit, so looking the action up in an object
  // without checking for own keys would wrongly find it. Options count whether they stand on the
  // card or in its payload: with `a` on the card and `b` in the payload, `b` is accepted. A card
  // that lists none takes any id.
  const cases: [Partial<ApprovalInput>, Partial<DecisionInput>, isValid: boolean][] = [
    [{}, { action: "shrug" as never }, false],
    [{}, { action: "constructor" as never }, false],
    [{ options }, { selected_option_id: "b" }, false],
    [{ payload: { options } }, { selected_option_id: "b" }, false],
    [{ options }, { selected_option_id: "a" }, true],
    [{ options, payload: { options: [{ id: "b", label: "B" }] } }, { selected_option_id: "b" }, true],
    [{}, { selected_option_id: "before" }, true],
  ];
  const house = openHouse();
  for (const [over, input, isValid] of cases) {
    const item = await house.approvals.create(draft({ kind: "policy_change", ...over }));
    const before = house.approvals.get(item.id);
    if (isValid) assert.equal((await house.decide(item, "ada", input)).state, "approved");
    else {
      await assert.rejects(house.decide(item, "ada", input), { code: "invalid_input" }, JSON.stringify([over, input]));
      // A refused input leaves the card exactly as it was, still open to a proper decision.
      assert.deepEqual(house.approvals.get(item.id), before);
    }
  }
});

test("a decision is published, and who proposed can't approve where duties are kept apart", async () => {
  const house = openHouse();
  const routing = { ...draft().routing, separation_of_duties: true };
  // Ada is both proposer and recipient, which is what keeping duties apart forbids for an
  // approval. Rejecting her own proposal is still allowed.
  const own = await house.approvals.create(draft({ routing, proposer: { kind: "person", id: "ada" } }));
  await assert.rejects(house.decide(own, "ada"), { code: "forbidden" });
  assert.equal((await house.decide(own, "ada", { action: "reject", reason: "no" })).state, "rejected");
  const event = house.events.at(-1);
  // The whole payload is compared, so this also shows that the reason given, `no`, isn't published
  // with the decision.
  assert.deepEqual(
    [event?.type, event?.actor, event?.payload],
    [
      "approval.decided",
      { kind: "person", id: "ada" },
      { approval_id: own.id, action: "reject", via: "workstation", revision: 1 },
    ],
  );
  await assert.rejects(house.decide(own, "ada"), { message: "状态 rejected 不可决定" });
  // The id of the published event is also kept with the card in the store.
  assert.ok(house.runtime.store.eventIdsOf(own.id).includes(event?.id ?? ""));

  const agents = await house.approvals.create(draft({ dedupe_key: "dk" }));
  // The same `dedupe_key` turns this into a new version of the first card, now proposed by ada.
  // The rule has to follow the new proposer, though the card's id is the old one.
  await house.approvals.create(draft({ dedupe_key: "dk", routing, proposer: { kind: "person", id: "ada" } }));
  await assert.rejects(house.decide(agents, "ada"), { code: "forbidden" }, "nor as a new version of another's card");
});

test("a text with known faults leaves only mended or accepted", async () => {
  // Longer than what the message shows, and listed four times below, so that both limits are hit:
  // the refusal quotes 60 of the 80 characters and three of the four hits, while `details` carries
  // them all.
  const hit = { kind: "commitment", quote: "q".repeat(80), message: "替你答应了" };
  const flagged: OutwardCheck = { status: "flagged", hits: [hit, hit, hit, hit] };
  const outward: OutwardChecker = {
    check: () => flagged,
    // Judges an edited payload. A recheck that throws must not let the text through: `broken` is
    // refused with the same hits as the unedited card.
    recheck: (_, payload) => {
      if (payload === "broken") throw new Error("can't read it");
      return payload === "mended" ? { status: "clean", hits: [] } : flagged;
    },
  };
  const shown = Array.from({ length: 3 }, () => `「${"q".repeat(60)}」替你答应了`).join("；");
  const refusal = {
    code: "conflict",
    message: `对外文字检查没过：${shown}。先改掉，或者在卡上看过后确认照这样发。`,
    details: { reason: "OUTWARD_CHECK", hits: flagged.hits },
  };
  // The second entry is the status expected after the decision, and undefined means a refusal.
  // Deferring passes with the text still flagged, since nothing leaves by it.
  const cases: [Parameters<House["decide"]>[2], string | undefined][] = [
    [{ action: "approve" }, undefined],
    [{ action: "approve_edited", edited_payload: "still bad" }, undefined],
    [{ action: "approve_edited", edited_payload: "broken" }, undefined],
    [{ action: "approve_edited", edited_payload: "mended" }, "clean"],
    [{ action: "approve", confirm_outward: true }, "confirmed"],
    [{ action: "defer" }, "flagged"],
  ];
  const house = openHouse({ outward });
  for (const [input, status] of cases) {
    const item = await house.approvals.create(draft());
    if (status === undefined) await assert.rejects(house.decide(item, "ada", input), refusal);
    else assert.equal((await house.decide(item, "ada", input)).outward_check?.status, status);
  }
});

test("an edited text that is still flagged is refused and confirmed with its own hits", async () => {
  const flaggedFor = (quote: string): OutwardCheck => ({
    status: "flagged",
    hits: [{ kind: "commitment", quote, message: "替你答应了" }],
  });
  // The two checks return different quotes, so the assertions can tell whether the hits come from
  // the original text or from the edited one.
  const house = openHouse({ outward: { check: () => flaggedFor("a refund"), recheck: () => flaggedFor("a gift") } });
  const item = await house.approvals.create(draft());
  const edit = { action: "approve_edited", edited_payload: { body: "You get a gift." } } as const;
  await assert.rejects(house.decide(item, "ada", edit), { message: /「a gift」/ });
  // Confirming together with an edit accepts the hits of the edited text, and these are what the
  // card then keeps.
  const { outward_check } = await house.decide(item, "ada", { ...edit, confirm_outward: true });
  assert.deepEqual([outward_check?.status, outward_check?.hits], ["confirmed", flaggedFor("a gift").hits]);
});

test("what was mended or accepted in a decision is taken back with it", async () => {
  // No hits at all, yet still refused further down: the status decides, not the number of hits.
  const flagged: OutwardCheck = { status: "flagged", hits: [] };
  const recheck: OutwardChecker["recheck"] = (_, payload) =>
    payload === "mended" ? { status: "clean", hits: [] } : flagged;
  const house = openHouse({ outward: { check: () => flagged, recheck } });
  for (const decision of [{ action: "approve_edited", edited_payload: "mended" }, { confirm_outward: true }] as const) {
    const item = await house.approvals.create(draft());
    await house.decide(item, "ada", decision);
    await house.approvals.unapprove(item.id, "ada", { reason: "wait" });
    // A plain approval is refused again, so neither the mended text nor the earlier confirmation
    // outlived the decision.
    await assert.rejects(house.decide(item, "ada"), { code: "conflict", message: /^对外文字检查没过/ });
  }
});

test("a batch decides cards of one kind and role, each for itself", async () => {
  const house = openHouse();
  const make = (role_id: string) => house.approvals.create(draft({ role_id }));
  const [a, b, other] = [await make("support"), await make("support"), await make("sales")];
  const entry = (item: ApprovalItem) => ({ id: item.id, decision_token: tokenOf(item, "ada") });
  const approve = { action: "approve" } as const;
  // Kinds and roles are compared before any card is decided, so one card of another role stops the
  // whole batch.
  await assert.rejects(house.approvals.decideBatch([entry(a), entry(other)], "ada", approve), {
    message: "批量决定不跨 kind / role",
  });
  // An unknown id stops the batch as well, even though the entry before it is valid: the next
  // assertion finds that card still pending.
  await assert.rejects(house.approvals.decideBatch([entry(a), { ...entry(b), id: "gone" }], "ada", approve), {
    code: "not_found",
  });
  assert.equal(house.approvals.get(a.id)?.state, "pending");
  // A bad token, in contrast, fails just its own entry. Results come in the order of the entries,
  // each with either an `item` or an `error`.
  const results = await house.approvals.decideBatch([entry(a), { ...entry(b), decision_token: "old" }], "ada", approve);
  assert.deepEqual(
    results.map((result) => ("item" in result ? result.item.decision?.via : result.error.code)),
    ["batch", "forbidden"],
  );
});

test("a decision can be taken back by who made it, an approval while its window is open", async () => {
  const house = openHouse();
  const { approvals, clock } = house;
  const item = await approvals.create(draft());
  await house.decide(item, "ada");
  // Leaves 1.5 seconds of the 30-second window, which `undoable` reports as 2.
  clock.advance(28_500);
  const until = "2026-03-02T10:00:30.000Z";
  assert.deepEqual(approvals.undoable(item.id, "ada"), { kind: "unapprove", until, seconds_left: 2 });
  assert.equal(approvals.undoable(item.id, "bob"), undefined);
  // `reopen` isn't the way back from an approval: it returns undefined and changes nothing, so
  // `unapprove` still works below.
  assert.equal(await approvals.reopen(item.id, "ada", { reason: "" }), undefined);
  const back = await approvals.unapprove(item.id, "ada", { reason: "wait" });
  assert.deepEqual([back?.state, back?.decision], ["pending", undefined]);
  await house.decide(item, "ada");
  // Exactly the length of the window, counted from the second approval. Its end is already too
  // late, and `unapprove` then returns undefined instead of throwing.
  clock.advance(30_000);
  assert.equal(approvals.undoable(item.id, "ada"), undefined);
  assert.equal(await approvals.unapprove(item.id, "ada", { reason: "too late" }), undefined);

  await assert.rejects(approvals.annotate(item.id, "bob", { reason: "mine" }), {
    message: "只有做这次决定的人能补理由",
  });
  // A reason of blanks counts as none, and a real one is trimmed before it is kept.
  assert.equal(await approvals.annotate(item.id, "ada", { reason: "  " }), undefined);
  assert.equal((await approvals.annotate(item.id, "ada", { reason: " sure " }))?.decision?.reason, "sure");
});

test("a change follows its card back to where it was, with its budget", async () => {
  const house = openHouse();
  const { change, approval } = await staged(house, { money: { amount: 5, currency: "EUR" } });
  // Read from the store each time, under the counter that the change was given when it was staged.
  const held = () => house.runtime.store.heldAmount(change.reservation?.counter ?? "");
  const status = () => house.ledger.get(change.id)?.status;
  await house.decide(approval, "ada", { action: "reject" });
  assert.deepEqual([status(), held()], ["staged", 0]);
  // Thirty days later the reopened card must have an expiry that lies ahead again, and the 5 that
  // the rejection released must be held once more.
  house.clock.advance(30 * 86_400_000);
  const reopened = await house.approvals.reopen(approval.id, "ada", { reason: "after all" });
  assert.deepEqual([status(), held()], ["staged", 5]);
  assert.ok((reopened?.expires_at ?? "") > house.clock.now());

  const edited_payload = { ...(approval.payload as object), after: { price: 105 } };
  await house.decide(approval, "ada", { action: "approve_edited", edited_payload });
  assert.deepEqual([status(), house.ledger.get(change.id)?.after], ["approved", { price: 105 }]);
  await house.approvals.unapprove(approval.id, "ada", { reason: "no" });
  // Taking the approval back also undoes the edit: 105 becomes the proposed 110 again, and the
  // approval mark is removed with it.
  assert.deepEqual([status(), house.ledger.get(change.id)?.after], ["staged", { price: 110 }]);
  assert.equal(house.runtime.store.isMarkedApproved(change.id), false);
  await house.ledger.withdraw(change.id, "ada");
  await assert.rejects(house.decide(approval, "ada"), { code: "conflict", message: "变更状态 withdrawn 不可批准" });
});

test("amount and reservation follow an edit, and one upward has to fit the day's cap", async () => {
  const mandate = { caps: { max_daily_spend: 100 } };
  const house = openHouse({ currentOf: () => ({ mandate_hash: mandateHash(mandate) }) });
  const euros = (amount: number | string) => ({ amount, currency: "EUR" });
  // Holds 5 on the same counter, which leaves 95 of the cap of 100 for the change that is edited
  // below.
  await staged(house, { mandate, field: "other", money: { amount: 5, currency: "EUR" } });
  const { change, approval } = await staged(house, { mandate, money: { amount: 90, currency: "EUR" } });
  const amounts = () => [
    house.ledger.get(change.id)?.money?.amount,
    house.runtime.store.heldAmount(change.reservation?.counter ?? ""),
  ];
  const payloadWith = (amount: number | string) => ({ ...(approval.payload as object), money: euros(amount) });
  const edit = (amount: number | string) =>
    house.decide(approval, "ada", { action: "approve_edited", edited_payload: payloadWith(amount) });

  // 5 + 96 is 101 and exceeds the cap of 100, whether it comes through a decision or an amendment.
  // 5 + 95 is exactly 100 and fits.
  const overCap = { code: "conflict", details: { caps_hit: ["max_daily_spend"] } };
  await assert.rejects(edit(96), overCap);
  await assert.rejects(house.approvals.amend(approval.id, { payload: payloadWith(96) }), overCap);
  // An amount must be a number: the text `10` is refused, though it could be read as one.
  await assert.rejects(edit("10"), { code: "invalid_input" });
  await edit(95);
  assert.deepEqual(amounts(), [95, 100]);
  await house.approvals.unapprove(approval.id, "ada", { reason: "too much" });
  // Back to the proposed 90, and with the other change's 5 the counter holds 95.
  assert.deepEqual(amounts(), [90, 95]);
  await edit(10);
  await house.executor.apply(change.id, { skip_cancel_window: true });
  // The change is carried out with the edited amount. Its 10 stays on the counter afterwards, next
  // to the other 5, since applying doesn't release a reservation.
  assert.deepEqual([house.carriedOut[0]?.money, amounts()], [euros(10), [10, 15]]);
});

test("an edit can't make a change into another, give it an amount, or name what is no id", async () => {
  const house = openHouse();
  const { approval } = await staged(house, { field: "price" });
  // In the last edit, `toString` is a number, so turning that object into text would throw a
  // TypeError. It has to be refused as invalid input before anything tries.
  const edits = [
    { kind: "note" },
    { field: "compare_at" },
    { money: { amount: 5, currency: "EUR" } },
    { child_change_ids: [{ toString: 1 }] },
  ];
  for (const edit of edits) {
    // Each edit is laid over the original payload, so one field at a time differs. One card serves
    // all cases, because a refusal leaves it pending.
    const payload = { ...(approval.payload as object), ...edit };
    const refused = { code: "invalid_input" };
    await assert.rejects(house.decide(approval, "ada", { action: "approve_edited", edited_payload: payload }), refused);
    await assert.rejects(house.approvals.amend(approval.id, { payload }), refused);
  }
});

test("a failed send can be given up", async () => {
  const message = "not found: /send?token=hunter22";
  const house = openHouse({ deliver: async () => ({ status: "failed", error: { message } }) });
  const item = await house.approvals.create(draft());
  // Nothing was approved or sent yet, so there is nothing to give up, and the answer is undefined.
  assert.equal(await house.approvals.abandonApply(item.id, "ada", "never mind"), undefined);
  await house.decide(item, "ada");
  await house.executor.applyApproval(item.id, { skip_cancel_window: true });
  const given = await house.approvals.abandonApply(item.id, "ada", "never mind");
  // The card keeps both texts as errors of its attempts: the failure in full, then the reason for
  // giving up.
  assert.deepEqual(
    [given?.state, given?.apply?.attempts.map(({ error }) => error)],
    ["withdrawn", [message, "never mind"]],
  );
  // The event carries a fixed reason code, and what ada wrote stays on the card.
  assert.deepEqual(house.events.at(-1)?.payload, { by: "ada", reason: "send_abandoned" });
  assert.deepEqual(typesOf(house.events).slice(-2), ["approval.apply_failed", "approval.withdrawn"]);
  // In the published event the value after `token=` is masked, while the card above still has the
  // whole message.
  const error = "not found: /send?token=[redacted:secret]";
  assert.deepEqual(house.events.at(-2)?.payload, { result: "failed", error }, "the journal is no place for a secret");
});
