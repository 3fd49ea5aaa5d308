/*
 * Runs the executor against complete houses and checks what leaves, when, and what is booked if
 * something goes wrong. The usual path is to create a draft or stage a change, decide its card,
 * move the house's clock, then start a pass with applyDue or name one item to apply. The outcome
 * is read back from the card's state, the ledger's status and the lists sent and carriedOut, which
 * show whether anything really went out. Tests about overlapping work hold a delivery open with a
 * pair of promises: one tells the test that the delivery has begun, the other lets it answer.
 * Order matters there, because the clock, halt or store has to change while the work is still in
 * flight.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { ApprovalItem, ExecutionResult, JsonValue } from "@plenvaro/contracts";
import { applyRegularly, mandateHash, SqliteTxnStore } from "../src/index.ts";
import { draft, MANDATE, openHouse, priceChange, staged, typesOf, type House } from "./house.ts";

/**
 * Gives a path for a store that outlives a single house. Two stores opened on the same path share
 * their records, which the tests on restarts and on rival houses rely on. The directory is removed
 * by a hook after the test, so stores should be closed by then.
 */
function temporaryStore(t: TestContext): string {
  const directory = mkdtempSync(join(tmpdir(), "plenvaro-txn-"));
  t.after(() => rmSync(directory, { recursive: true, force: true }));
  return join(directory, "txn.sqlite");
}

test("an approved draft leaves once, when it can no longer be taken back", async (t) => {
  // The wait is the default cancel window of 30 s, or the time up to hold_until. The clock starts
  // at 10:00:00, so a hold until 10:05:00 makes 300,000 ms, and the longer of the two waits
  // decides.
  for (const [hold_until, waitMs] of [
    [undefined, 30_000],
    ["2026-03-02T10:05:00.000Z", 300_000],
  ] as const) {
    const dbPath = temporaryStore(t);
    const first = openHouse({ store: new SqliteTxnStore({ dbPath }) });
    // Spreading undefined adds no key, so the first case has a payload without hold_until rather
    // than one that is set to undefined.
    const payload: JsonValue = { body: "It is on its way.", ...(hold_until && { hold_until }) };
    const item = await first.approvals.create(draft({ payload }));
    assert.equal((await first.decide(item, "ada")).state, "approved");
    // One millisecond short of the limit: at 29,999 ms nothing may leave, and the single
    // millisecond added after the reopening makes the card due. Together they pin the limit
    // exactly.
    first.clock.advance(waitMs - 1);
    assert.deepEqual(await first.executor.applyDue(), []);
    assert.equal(first.approvals.get(item.id)?.state, "approved");
    assert.equal(first.sent.length, 0);
    first.runtime.store.close();

    // A new house on the same file stands for a restart. It has to find the approval and its time
    // in the store, since nothing in memory carries over but the clock, which is shared so that
    // time goes on from where it was.
    const second = openHouse({ store: new SqliteTxnStore({ dbPath }), clock: first.clock });
    second.clock.advance(1);
    // Two passes start together and their results are joined. The card may turn up in one of them,
    // not in both, and the later third pass must not send it again.
    const ended = await Promise.all([second.executor.applyDue(), second.executor.applyDue()]);
    assert.deepEqual(
      ended.flat().map(({ id, state }) => [id, state]),
      [[item.id, "applied"]],
    );
    await second.executor.applyDue();
    assert.equal(second.sent.length, 1);
    second.runtime.store.close();
  }
});

test("a clock that is set back doesn't hold up what was approved", async () => {
  const house = openHouse();
  const item = await house.approvals.create(draft());
  await house.decide(item, "ada");
  // The time passed in is an hour before the approval. A pass with such a time is merely old, so
  // the approval still lies ahead of it and has to wait.
  await house.executor.applyDue("2026-03-02T09:00:00.000Z");
  assert.equal(house.sent.length, 0, "a pass that began long before is no such clock");
  // Now the house's own clock goes back eight hours, to 02:00. If the window were simply counted
  // from the approval at 10:00, the card would wait for more than eight hours; instead it has to
  // leave at once.
  house.clock.advance(-8 * 3_600_000);
  await house.executor.applyDue();
  assert.equal(house.approvals.get(item.id)?.state, "applied");
});

test("what somebody else times, and what no executor knows, is left to them", async () => {
  // A cancel window of 0 makes both cards due as soon as they are decided, so an empty pass can't
  // be explained by waiting.
  const house = openHouse({ timedElsewhere: ({ title }) => title === "A post", policy: { cancel_window_sec: 0 } });
  const post = await house.approvals.create(draft({ title: "A post" }));
  const plan = await house.approvals.create(draft({ kind: "daily_plan" }));
  for (const item of [post, plan]) await house.decide(item, "ada");
  assert.deepEqual(await house.executor.applyDue(), []);
  assert.equal(house.sent.length, 0);
  // The pass skips a kind without an executor quietly, but asking for it by id is an error. The
  // post, in contrast, can be applied by id: timedElsewhere takes it out of the regular pass and
  // doesn't forbid applying it.
  await assert.rejects(house.executor.applyApproval(plan.id), { message: "daily_plan 无执行器（v1）" });
  assert.equal((await house.executor.applyApproval(post.id)).state, "applied");
  await assert.rejects(house.executor.applyApproval(post.id), { code: "not_approved" });
});

test("a message that a person sends by hand is not sent for them", async () => {
  const house = openHouse();
  const item = await house.approvals.create(draft({ payload: { body: "Hello", manual_send: true } }));
  await house.decide(item, "ada");
  const applied = await house.executor.applyApproval(item.id, { skip_cancel_window: true });
  // The card still ends as applied, and the type of its outcome_ref is what tells it apart from a
  // draft that the house delivered itself.
  assert.deepEqual([applied.state, applied.apply?.outcome_ref?.type], ["applied", "manual_send"]);
  assert.equal(house.sent.length, 0);
});

test("a change is not applied once its target, its mandate or its card differ from what was approved", async () => {
  // currentOf hands out this one object, so a case can change what the executor finds just by
  // writing to it. At the start it agrees with what is staged.
  const facts = { mandate_hash: mandateHash(MANDATE), record_version: "7" };
  const cases: [string, (house: ReturnType<typeof openHouse>, id: string) => void][] = [
    ["mandate", () => (facts.mandate_hash = mandateHash({ caps: { max_change_pct: 1 } }))],
    ["target", () => (facts.record_version = "8")],
    [
      "card",
      ({ runtime: { store } }, id) => {
        // Writes straight to the store, past the approval service, so the state stays approved
        // while the content no longer fits what was decided. The last case does the same to the
        // change and leaves the card alone, so both sides have to be compared.
        const item = store.getApproval(id);
        if (item) store.putApproval({ ...item, payload: { ...(item.payload as object), after: { price: 1 } } });
      },
    ],
    [
      "change",
      ({ runtime: { store } }) => {
        for (const change of store.listChanges()) store.putChange({ ...change, after: { price: 1 } });
      },
    ],
  ];
  for (const [name, alter] of cases) {
    // Undoes what the case before wrote into the shared object. Without this the altered mandate
    // would still be there in the later cases, and they would fail for the wrong reason.
    Object.assign(facts, { mandate_hash: mandateHash(MANDATE), record_version: "7" });
    const house = openHouse({ currentOf: () => facts });
    const { change, approval } = await staged(house);
    await house.decide(approval, "ada");
    // Comes after the decision and before the change is due, so the difference can be noticed only
    // by a check at the time of applying.
    alter(house, approval.id);
    house.clock.advance(30_000);
    await house.executor.applyDue();
    assert.equal(house.carriedOut.length, 0, name);
    assert.equal(house.approvals.get(approval.id)?.state, "apply_failed", name);
    assert.equal(house.ledger.get(change.id)?.status, "failed", name);
  }
});

test("a draft that differs from what was approved doesn't leave", async () => {
  const cases: [string, (runtime: House["runtime"], item: ApprovalItem) => void][] = [
    ["text", ({ store }, item) => store.putApproval({ ...item, payload: { body: "Something else" } })],
    ["target", ({ store }, item) => store.putApproval({ ...item, subject: { object: { type: "thread", id: "x" } } })],
    ["attachments", ({ store }, { id }) => store.putContext(id, { attachments: ["payroll.xlsx"] })],
    ["executor", ({ policy }) => (policy.executor_version = "2")],
  ];
  for (const [name, alter] of cases) {
    const house = openHouse();
    const item = await house.approvals.create(draft());
    // The decision is awaited before alter is called, so alter gets the decided card. Spreading
    // that card keeps its approval; a copy of the undecided item would put the card back to
    // pending and test something else.
    alter(house.runtime, await house.decide(item, "ada"));
    const ended = await house.executor.applyApproval(item.id, { skip_cancel_window: true });
    assert.deepEqual([ended.state, house.sent.length], ["apply_failed", 0], name);
  }
});

test("an edit changes when and how a draft leaves only where it says so", async () => {
  const hold_until = "2026-03-02T12:00:00.000Z";
  // The edited payload replaces the body and names a term only if the edit does. A term that is
  // left out stays in force: the first three rows still behave by it. Setting hold_until to null
  // lifts the hold, and the last row shows that an edit can also bring a hold in.
  const cases: [terms: object, edit: object, state: string, sent: number][] = [
    [{ manual_send: true }, {}, "applied", 0],
    [{ hold_until }, {}, "approved_edited", 0],
    [{ child_change_ids: ["chg_gone"] }, {}, "apply_failed", 0],
    [{ hold_until }, { hold_until: null }, "applied", 1],
    [{}, { hold_until }, "approved_edited", 0],
  ];
  for (const [terms, edit, state, sent] of cases) {
    const house = openHouse();
    const item = await house.approvals.create(draft({ payload: { body: "Helo", ...terms } }));
    await house.decide(item, "ada", { action: "approve_edited", edited_payload: { body: "Hello", ...edit } });
    // Skipping the cancel window doesn't skip hold_until. That is why the rows with a hold until
    // 12:00 stay approved_edited although the window is waived.
    const ended = await house.executor.applyApproval(item.id, { skip_cancel_window: true });
    assert.deepEqual([ended.state, house.sent.length], [state, sent], JSON.stringify([terms, edit]));
  }
});

test("an approval that is given anew while the first is being checked waits its own time", async () => {
  const hold_until = "2026-03-02T12:00:00.000Z";
  for (const kind of ["staged_change", "outbound_draft"]) {
    // Does nothing until the cards are decided, so any look at the target during staging or
    // deciding leaves the approvals alone. currentOf reads the variable at each call and so picks
    // up the later function.
    let meanwhile = async (): Promise<void> => undefined;
    const house = openHouse({
      async currentOf() {
        await meanwhile();
        return { mandate_hash: mandateHash(MANDATE) };
      },
    });
    const { change, approval } = await staged(house);
    // For the reply the check is reached through its child change, which covers the case where the
    // approval is swapped while something the card depends on is being looked at.
    const reply = await house.approvals.create(draft({ payload: { body: "Done!", child_change_ids: [change.id] } }));
    for (const card of [approval, reply]) await house.decide(card, "ada");
    const item = kind === "staged_change" ? approval : reply;
    // Runs in the middle of applyApproval: the approval is taken back and given again with a hold
    // until 12:00. The running call began under the first approval and must not use its
    // permission, or its waived window, for the second.
    meanwhile = async () => {
      await house.approvals.unapprove(item.id, "ada", { reason: "not now" });
      const edited_payload = { ...(item.payload as object), hold_until };
      await house.decide(item, "ada", { action: "approve_edited", edited_payload });
    };
    const ended = await house.executor.applyApproval(item.id, { skip_cancel_window: true });
    assert.equal(ended.state, "approved_edited", kind);
  }
});

test("who has lost the target while it was being looked at doesn't begin", async () => {
  let meanwhile = (): unknown => undefined;
  // The comma expression first lets the meanwhile step happen and then returns facts that still
  // fit. The change itself is therefore fine, and the lost target is the one reason left to stop.
  const house = openHouse({ currentOf: () => (meanwhile(), { mandate_hash: mandateHash(MANDATE) }) });
  const { change, approval } = await staged(house);
  await house.decide(approval, "ada");
  meanwhile = () => {
    // Runs out the 120,000 ms lease that the executor holds on this target, which lets another
    // holder take it. Holding the lock at the beginning is not enough; it has to be held still
    // when the change is about to begin.
    house.clock.advance(120_000);
    const request = { key: "variant:v1|set_price", holder: "another", now: house.clock.now(), leaseMs: 120_000 };
    house.runtime.store.acquireApplyLock(request);
  };
  await assert.rejects(house.executor.apply(change.id, { skip_cancel_window: true }), { code: "conflict" });
  // The change stays approved and isn't marked as failed, because it was never begun and can be
  // applied later.
  assert.deepEqual([house.ledger.get(change.id)?.status, house.carriedOut.length], ["approved", 0]);
});

test("a change is applied as it was edited, and only with the marker of an approval", async () => {
  const house = openHouse();
  const { change, approval } = await staged(house);
  // Names the real card, but nobody has decided that card. A status of approved with a plausible
  // marker on the change must not do in place of a decision. The date lies a day back, so an open
  // cancel window isn't what stops it.
  const forged = { item_id: approval.id, by: "ada", at: "2026-03-01T10:00:00.000Z" };
  house.runtime.store.putChange({ ...change, status: "approved", approval: forged });
  await assert.rejects(house.executor.apply(change.id), { code: "not_approved" });
  // Puts the untouched change back, so the proper approval below starts from the staged state.
  house.runtime.store.putChange(change);

  const edited_payload = { ...(approval.payload as object), after: { price: 105 } };
  await house.decide(approval, "ada", { action: "approve_edited", edited_payload });
  // Inside the window apply is no error: it returns the change as it stands, still approved, and a
  // later call can carry it out.
  assert.equal((await house.executor.apply(change.id)).status, "approved");
  assert.equal((await house.executor.apply(change.id, { skip_cancel_window: true })).status, "applied");
  assert.deepEqual(house.carriedOut[0]?.after, { price: 105 });
  // The change is booked before its card, so whoever hears that the card is applied can already
  // find the change applied.
  assert.deepEqual(typesOf(house.events).slice(-2), ["change.applied", "approval.applied"]);
  await assert.rejects(house.executor.reconcile(change.id, { status: "applied" }), {
    message: "只有 unknown 需要对账（当前 applied）",
  });
});

test("two houses over one file never work on one target at the same time", async (t) => {
  const dbPath = temporaryStore(t);
  // The gate keeps the first house's call unanswered, and reached tells the test that the call has
  // begun. Without that signal the second house could come too early and take the free target
  // itself.
  const { promise: gate, resolve: open } = Promise.withResolvers<ExecutionResult>();
  const { promise: reached, resolve: reach } = Promise.withResolvers<void>();
  const a = openHouse({
    store: new SqliteTxnStore({ dbPath }),
    applyChange: () => {
      reach();
      return gate;
    },
  });
  const b = openHouse({ store: new SqliteTxnStore({ dbPath }), clock: a.clock });
  const { change, approval } = await staged(a);
  await a.decide(approval, "ada");
  const key = "variant:v1|set_price";
  const applying = a.executor.apply(change.id, { skip_cancel_window: true });
  await reached;
  await assert.rejects(
    b.executor.withApplyLock(key, async () => 0),
    { code: "conflict", message: `同一目标正在施行中，请稍后再试：${key}` },
  );
  // While the lease runs, the other house's pass must not take the applying change for an
  // abandoned one.
  await b.executor.applyDue();
  assert.equal(b.ledger.get(change.id)?.status, "applying");

  // The lease of 120,000 ms is over although the first house is still at work. The second house
  // can take the target now and gets token 2, one more than the first holder's.
  a.clock.advance(120_000);
  await b.executor.withApplyLock(key, async (token) => {
    assert.equal(token, 2);
    open({ status: "failed", error: { message: "too late" } });
    // The old holder comes back while token 2 is in force. It may neither book its failed result
    // nor release the lock on its way out, since that lock is no longer its own.
    await applying;
    assert.equal(b.runtime.store.applyLockOf(key)?.token, 2);
    assert.equal(b.ledger.get(change.id)?.status, "applying", "a result from before must not be booked");
  });
  // With the target free again, a pass finds a change that was begun and has no booked result.
  // Whether it took effect can't be told, so it becomes unknown, not failed, and isn't repeated.
  await b.executor.applyDue();
  assert.equal(b.ledger.get(change.id)?.status, "unknown");
  for (const house of [a, b]) house.runtime.store.close();
});

test("a house doesn't give up what it is still sending", async () => {
  const { promise: gate, resolve: open } = Promise.withResolvers<ExecutionResult>();
  const { promise: reached, resolve: reach } = Promise.withResolvers<void>();
  const house = openHouse({
    deliver: () => {
      reach();
      return gate;
    },
  });
  const item = await house.approvals.create(draft());
  await house.decide(item, "ada");
  house.clock.advance(30_000);
  const sending = house.executor.applyDue();
  await reached;
  // Five times the lease. In the test before, a change whose holder had lost it became unknown;
  // here the same house is still waiting for the answer, so its own later pass has to leave the
  // card alone.
  house.clock.advance(600_000);
  assert.deepEqual(await house.executor.applyDue(), []);
  assert.equal(house.approvals.get(item.id)?.state, "applying");
  open({ status: "ok" });
  // A single attempt shows that the second pass neither sent the card again nor booked an attempt
  // of its own.
  assert.deepEqual(
    (await sending).map(({ state, apply }) => [state, apply?.attempts.length]),
    [["applied", 1]],
  );
});

test("what never answers doesn't keep its target, and a late answer still counts", async () => {
  const { promise: gate, resolve: open } = Promise.withResolvers<ExecutionResult>();
  const { promise: booked, resolve: book } = Promise.withResolvers<void>();
  // Answers are used up in order: the first delivery hangs on the gate, the second succeeds at
  // once, and a third would be rejected. Both drafts go to the same target, so the second can
  // leave only after the first has let go of it.
  const answers = [gate, Promise.resolve<ExecutionResult>({ status: "ok" })];
  const house = openHouse({
    policy: { answer_timeout_ms: 20 },
    deliver: () => answers.shift() ?? Promise.reject(new Error("once too often")),
    // slow is declared further down. Reading it here works because the type is tested first, and
    // no card is applied before both drafts exist.
    eventSink: ({ type, subject }) => type === "approval.applied" && subject?.id === slow.id && book(),
  });
  const slow = await house.approvals.create(draft());
  const next = await house.approvals.create(draft());
  for (const item of [slow, next]) await house.decide(item, "ada");
  house.clock.advance(30_000);
  const ended = await house.executor.applyDue();
  assert.deepEqual(
    ended.map(({ state, apply }) => [state, apply?.attempts.at(-1)?.result]),
    [
      ["apply_failed", "unknown"],
      ["applied", "ok"],
    ],
  );
  // A person has already declared that the message never left. The late answer proves otherwise
  // and wins, so the card goes from apply_failed to applied.
  await house.approvals.abandonApply(slow.id, "ada", "it never left");
  open({ status: "ok" });
  // The pass has long returned, so nothing else can be awaited for the late booking; the event is
  // the sign that it is done.
  await booked;
  assert.equal(house.approvals.get(slow.id)?.state, "applied");
});

test("a card that is given up and tried again while it is being sent leaves once", async () => {
  const { promise: gate, resolve: open } = Promise.withResolvers<ExecutionResult>();
  const { promise: reached, resolve: reach } = Promise.withResolvers<void>();
  let deliveries = 0;
  const house = openHouse({
    deliver: () => {
      deliveries += 1;
      reach();
      return gate;
    },
  });
  const item = await house.approvals.create(draft());
  await house.decide(item, "ada");
  const sending = house.executor.applyApproval(item.id, { skip_cancel_window: true });
  await reached;
  // from_applying allows a card to be failed while its delivery is still open. The delivery itself
  // isn't stopped by this and can still succeed.
  await house.executor.failApproval(item.id, "it hangs", { from_applying: true });
  house.clock.advance(30_000);
  // Not awaited yet, because the gate is still shut. The retry has to take its turn behind the
  // open delivery and, once that has succeeded, end as applied without a second delivery.
  const retrying = house.approvals.retryApply(item.id, "ada");
  open({ status: "ok" });
  await sending;
  assert.equal((await retrying).state, "applied");
  assert.equal(deliveries, 1);
});

test("the halt holds a card back on every road, until it is lifted", async () => {
  const skip = { skip_cancel_window: true };
  let isHalted = true;
  const house = openHouse({ isHeld: () => isHalted, policy: { cancel_window_sec: 0 } });
  const { change, approval } = await staged(house);
  const reply = await house.approvals.create(draft());
  for (const item of [approval, reply]) await house.decide(item, "ada");
  // Nobody decides this change, yet it is carried out once the halt is lifted, which gives the
  // second entry in carriedOut. It covers the road on which no person approves.
  await staged(house, { level: "L2", field: "compare_at" });
  await house.executor.applyDue();
  await house.executor.apply(change.id, skip);
  for (const { id } of [approval, reply])
    assert.equal((await house.executor.applyApproval(id, skip)).state, "approved");
  assert.deepEqual([house.sent, house.carriedOut], [[], []]);

  await house.executor.failApproval(reply.id, "refused");
  // Snapshot of the card and the number of events. A retry refused by the halt has to leave both
  // as they were, so the card stays failed and can be tried again later.
  const [failed, eventCount] = [house.approvals.get(reply.id), house.events.length];
  await assert.rejects(house.approvals.retryApply(reply.id, "ada"), { code: "halted" });
  assert.deepEqual([house.approvals.get(reply.id), house.events.length], [failed, eventCount]);
  isHalted = false;
  await house.approvals.retryApply(reply.id, "ada");
  await house.executor.applyDue();
  assert.deepEqual([house.sent.length, house.carriedOut.length], [1, 2]);
});

test("a halt that begins while a reply's change is being checked holds both", async () => {
  let isHalted = false;
  let isArmed = false;
  const house = openHouse({
    // The reply's own kind is never held here. It has to stay back because its change does;
    // otherwise it would tell of something that hasn't happened.
    isHeld: ({ kind }) => isHalted && kind === "staged_change",
    // The halt begins with the first look at the target after isArmed is set, which is after the
    // halt was checked for the first time. Looks during staging write false and change nothing.
    currentOf: () => ((isHalted = isArmed), { mandate_hash: mandateHash(MANDATE) }),
  });
  const { change, approval } = await staged(house);
  const reply = await house.approvals.create(draft({ payload: { body: "Done!", child_change_ids: [change.id] } }));
  for (const item of [approval, reply]) await house.decide(item, "ada");
  isArmed = true;
  assert.equal((await house.executor.applyApproval(reply.id, { skip_cancel_window: true })).state, "approved");
  assert.deepEqual([house.ledger.get(change.id)?.status, house.carriedOut, house.sent], ["approved", [], []]);
});

test("eight cards are applied at a time, oldest first, and the others stay approved until their turn", async () => {
  for (const [meanwhile, sentCount] of [
    ["nothing", 12],
    ["a halt", 8],
    ["a stop", 8],
  ] as const) {
    const { promise: gate, resolve: open } = Promise.withResolvers<ExecutionResult>();
    const { promise: full, resolve: fill } = Promise.withResolvers<void>();
    const begun: string[] = [];
    let isHalted = false;
    const house = openHouse({
      isHeld: () => isHalted,
      deliver({ id }) {
        // push returns the new length, so this fires when the eighth delivery begins and all slots
        // are taken.
        if (begun.push(id) === 8) fill();
        return gate;
      },
    });
    const ids: string[] = [];
    for (let n = 0; n < 12; n += 1) {
      // Each draft gets a thread of its own. On a shared target the cards would run one after
      // another, and the limit of eight would never be reached.
      const item = await house.approvals.create(draft({ subject: { object: { type: "thread", id: `th_${n}` } } }));
      ids.push((await house.decide(item, "ada")).id);
    }
    const idsIn = (state: string): string[] => ids.filter((id) => house.approvals.get(id)?.state === state);
    house.clock.advance(30_000);
    const stop = applyRegularly(house.executor, assert.ifError);
    await full;
    assert.deepEqual(await house.executor.applyDue(), [], "a second pass adds none");
    // The four cards without a slot are still approved and not applying, so they can be held,
    // stopped or taken back until their turn comes.
    assert.deepEqual([idsIn("applying"), idsIn("approved")], [ids.slice(0, 8), ids.slice(8)]);
    // Set before the gate opens: the waiting cards have to look at the halt again when they get a
    // slot, not rely on what held when the pass began.
    isHalted = meanwhile === "a halt";
    const stopped =
      meanwhile === "a stop"
        ? stop()
        : house.executor.withApplyLock("thread:th_11|outbound_draft", async () => 0).then(stop);
    open({ status: "ok" });
    await stopped;
    assert.deepEqual([begun, idsIn("approved")], [ids.slice(0, sentCount), ids.slice(sentCount)], meanwhile);
  }
});

test("more replies than slots, each waiting for a change that is due too, all leave", async () => {
  const house = openHouse();
  // Ten exceeds the eight slots. If a waiting reply kept its slot, eight replies could fill them
  // all while their changes found none, and the pass would never end.
  for (let n = 0; n < 10; n += 1) {
    const target = { type: "variant", id: `v${n}` };
    const { change, approval } = await staged(house, { target });
    const payload = { body: "Done!", child_change_ids: [change.id] };
    const reply = await house.approvals.create(draft({ payload, subject: { object: target } }));
    for (const item of [approval, reply]) await house.decide(item, "ada");
  }
  house.clock.advance(30_000);
  await house.executor.applyDue();
  assert.deepEqual([house.carriedOut.length, house.sent.length], [10, 10]);
});

test("a result that can't be stored is reported, and stored by the next pass that can", async (t) => {
  const cases: [kind: string, ExecutionResult, state: string][] = [
    ["outbound_draft", { status: "ok", execution_id: "ex_7" }, "applied"],
    ["staged_change", { status: "failed", execution_id: "ex_7" }, "apply_failed"],
  ];
  for (const [kind, result, state] of cases) {
    let attempts = 0;
    const answer = async (): Promise<ExecutionResult> => {
      attempts += 1;
      // Starts to fail only after the answer has come, so the delivery has happened and just its
      // booking is lost. The two failures are used up by the two passes below, one each, and the
      // third pass reaches the real store.
      t.mock.method(house.runtime.store, "putApproval", () => assert.fail("database is locked"), { times: 2 });
      return result;
    };
    const house = openHouse({ deliver: answer, applyChange: answer });
    const item = kind === "outbound_draft" ? await house.approvals.create(draft()) : (await staged(house)).approval;
    await house.decide(item, "ada");
    for (let pass = 0; pass < 2; pass += 1) {
      // Far beyond the lease. The result must be kept even so, and not be replaced by unknown or
      // fetched by a second delivery.
      house.clock.advance(600_000);
      await assert.rejects(house.executor.applyDue(), { code: "result_not_stored", message: /database is locked/ });
    }
    await house.executor.applyDue();
    const ended = house.approvals.get(item.id);
    // The stored card carries the original answer with its execution_id, and the counter of 1
    // proves that the later passes stored the result without asking again.
    assert.deepEqual(
      [ended?.state, ended?.apply?.execution_id, ended?.apply?.attempts.map((attempt) => attempt.result), attempts],
      [state, "ex_7", [result.status], 1],
    );
    const key = kind === "outbound_draft" ? "thread:th_1|outbound_draft" : "variant:v1|set_price";
    // The target must be free in the end, also after passes that threw.
    assert.equal(house.runtime.store.applyLockOf(key), undefined);
  }
});

test("calls on one target run in turn, and one that fails doesn't stop the next", async () => {
  const { executor } = openHouse();
  const order: string[] = [];
  const run = (name: string) =>
    executor.withApplyLock("key", async (token) => {
      order.push(`${name}${token} begins`);
      // Gives the other call a chance to slip in. If the two weren't kept in turn, "b" would begin
      // before "a" ends.
      await Promise.resolve();
      order.push(`${name} ends`);
      if (name === "a") throw new Error("a failed");
    });
  const [a, b] = await Promise.allSettled([run("a"), run("b")]);
  assert.deepEqual([a?.status, b?.status], ["rejected", "fulfilled"]);
  // The tokens rise from 1 to 2 on the same key, even though the first call failed.
  assert.deepEqual(order, ["a1 begins", "a ends", "b2 begins", "b ends"]);
});

test("an outcome that nobody knows waits for a person, and a failure can be tried again", async () => {
  // One entry per call to the outside. A rejection leaves open whether the change took effect, so
  // it counts as unknown; a returned failed is a definite no and may be tried again.
  const results: (() => Promise<ExecutionResult>)[] = [
    () => Promise.reject(new Error("connection lost")),
    async () => ({ status: "failed", error: { message: "refused" } }),
    async () => ({ status: "ok", execution_id: "ex_2" }),
  ];
  const house = openHouse({ applyChange: () => results.shift()?.() ?? Promise.reject(new Error("once too often")) });
  const money = { amount: 20, currency: "EUR" };
  const { change, approval } = await staged(house, { money });
  const counter = house.ledger.get(change.id)?.reservation?.counter ?? "";
  const held = (): number => house.runtime.store.heldAmount(counter);
  await house.decide(approval, "ada");
  await house.executor.apply(change.id, { skip_cancel_window: true });
  assert.equal(house.ledger.get(change.id)?.status, "unknown");
  await assert.rejects(house.approvals.retryApply(approval.id, "ada"), { code: "conflict", message: /先对账/ });
  // While the outcome is unknown the 20 EUR stay reserved, since they may have been spent.
  assert.equal(held(), 20);

  // A person's finding turns unknown into failed. That frees the amount, 20 to 0, and opens the
  // way for a retry, which has to reserve it again: after the success 20 are held.
  await house.executor.reconcile(change.id, { status: "not_applied" });
  assert.deepEqual([house.ledger.get(change.id)?.status, held()], ["failed", 0]);
  house.clock.advance(30_000);
  assert.equal((await house.approvals.retryApply(approval.id, "ada")).state, "apply_failed");
  const applied = await house.approvals.retryApply(approval.id, "ada");
  assert.deepEqual([applied.state, held()], ["applied", 20]);
  // Four entries from three calls: reconciling adds one of its own and leaves the unknown attempt
  // in the history.
  assert.deepEqual(
    applied.apply?.attempts.map(({ result, error }) => [result, error]),
    [
      ["unknown", "connection lost"],
      ["failed", "对账确认未施行"],
      ["failed", "refused"],
      ["ok", undefined],
    ],
  );
  await assert.rejects(house.approvals.retryApply(approval.id, "ada"), { message: "状态 applied 不可重试施行" });
});

test("a change that can't be checked is tried five times, and then fails with its card", async () => {
  let isReachable = true;
  const house = openHouse({
    currentOf: () => (isReachable ? { mandate_hash: mandateHash(MANDATE) } : Promise.reject(new Error("no shop"))),
  });
  const { change, approval } = await staged(house);
  await house.decide(approval, "ada");
  isReachable = false;
  house.clock.advance(30_000);
  // Four passes fail to look at the target. Each reports the error and returns no card, and the
  // change stays approved, since nothing was sent. The fifth pass gives up and fails the change
  // first, then its card.
  for (let pass = 1; pass < 5; pass += 1) assert.deepEqual(await house.executor.applyDue(), []);
  assert.deepEqual([house.approvals.get(approval.id)?.state, house.reported.length], ["approved", 4]);
  const [failed] = await house.executor.applyDue();
  assert.deepEqual([failed?.apply?.attempts[0]?.error, house.ledger.get(change.id)?.status], ["no shop", "failed"]);
  assert.deepEqual(typesOf(house.events).slice(-2), ["change.failed", "approval.apply_failed"]);
  isReachable = true;
  assert.equal((await house.approvals.retryApply(approval.id, "ada")).state, "applied");
});

test("an approved change can be cancelled inside its window only", async () => {
  for (const [waitMs, isOpen] of [
    [29_000, true],
    [30_000, false],
  ] as const) {
    const house = openHouse();
    const { change, approval } = await staged(house, { money: { amount: 5, currency: "EUR" } });
    await house.decide(approval, "ada");
    house.clock.advance(waitMs);
    if (isOpen) {
      const cancelled = await house.executor.cancel(change.id);
      assert.deepEqual([cancelled.status, cancelled.reservation?.released], ["withdrawn", true]);
      assert.equal(house.approvals.get(approval.id)?.state, "apply_failed");
      assert.equal(house.events.at(-1)?.type, "change.withdrawn");
      // The change is withdrawn and its money released, so a retry of the card would have nothing
      // left to apply.
      await assert.rejects(house.approvals.retryApply(approval.id, "ada"), { code: "conflict" });
    } else await assert.rejects(house.executor.cancel(change.id), { message: "取消窗口已关闭" });
  }
});

test("a reply that tells of changes waits for them, and fails with them", async () => {
  const house = openHouse();
  const { change, approval } = await staged(house);
  const reply = await house.approvals.create(draft({ payload: { body: "Done!", child_change_ids: [change.id] } }));
  await house.decide(reply, "ada");
  house.clock.advance(30_000);
  await house.executor.applyDue();
  // The reply's own window is over, but its change has no decision yet. It waits as approved and
  // doesn't fail; after the change's own 30 s both leave in the same pass.
  assert.equal(house.approvals.get(reply.id)?.state, "approved");
  await house.decide(approval, "ada");
  house.clock.advance(30_000);
  await house.executor.applyDue();
  assert.deepEqual([house.carriedOut.length, house.sent.length], [1, 1]);

  // Tells a child that can no longer be applied from one that is merely late. A rejected or
  // replaced change fails the reply; one whose time is set by somebody else keeps it waiting.
  const cases: [string, (house: House, card: ApprovalItem) => Promise<unknown>, string][] = [
    ["rejected", (other, card) => other.decide(card, "ada", { action: "reject" }), "apply_failed"],
    ["proposed anew", (other) => staged(other, { after: { price: 120 } }), "apply_failed"],
    ["timed by somebody else", (other, card) => other.decide(card, "ada"), "approved"],
  ];
  for (const [name, befall, state] of cases) {
    const other = openHouse({ timedElsewhere: ({ kind }) => kind === "staged_change" });
    const child = await staged(other);
    const payload = { body: "Done!", child_change_ids: [child.change.id] };
    const promise = await other.approvals.create(draft({ payload }));
    await other.decide(promise, "ada");
    await befall(other, child.approval);
    other.clock.advance(30_000);
    await other.executor.applyDue();
    assert.deepEqual([other.approvals.get(promise.id)?.state, other.sent, other.carriedOut], [state, [], []], name);
  }
});

test("the changes of one target add up, and can't pass their limit unseen", async () => {
  const mandate = { caps: { max_cumulative_pct: 25 } };
  const house = openHouse({ currentOf: () => ({ mandate_hash: mandateHash(mandate) }) });
  // The steps count by size, not by sign: 100 to 110 is 10%, 50 to 45 is another 10%, and a start
  // at 0 has no percentage and adds nothing. That makes 20; with signs the first two would cancel
  // out.
  const prices = [
    [100, 110],
    [50, 45],
    [0, 10],
  ] as const;
  for (const [from, to] of prices) {
    const { change, approval } = await staged(house, {
      mandate,
      field: `tier ${from}`,
      before: { price: from },
      after: { price: to },
    });
    await house.decide(approval, "ada");
    await house.executor.apply(change.id, { skip_cancel_window: true });
  }
  const now = house.clock.now();
  assert.equal(house.ledger.cumulativePct(priceChange(), now), 20);
  const [first] = house.ledger.list({ workspace_id: "w1" });
  // Leaves out the change itself, so one that is already in the ledger isn't counted twice: 20
  // less its own 10 is 10.
  assert.equal(first && house.executor.cumulativePctExcluding(first, now), 10);

  // Another 10% on top of 20 makes 30, above the cap of 25. The card shows this as caps_hit, so
  // the person who approves it does so knowingly, and the change is applied as an approved
  // exception.
  const over = await staged(house, { mandate, level: "L3" });
  assert.deepEqual(over.approval.automation.mandate_check, { within: false, caps_hit: ["max_cumulative_pct"] });
  assert.equal(over.approval.state, "pending");
  await house.decide(over.approval, "ada");
  const accepted = await house.executor.apply(over.change.id, { skip_cancel_window: true });
  assert.deepEqual([accepted.status, accepted.guardrail.approved_exception], ["applied", true]);

  // Exactly seven days later the changes still count, 20 plus 10. One millisecond more and they
  // drop out, so the next change starts from 0.
  house.clock.advance(7 * 86_400_000);
  assert.equal(house.ledger.cumulativePct(priceChange(), house.clock.now()), 30);
  house.clock.advance(1);
  const modest = await staged(house, { mandate });
  // As staged this change was within the cap. The edit raises it to 130 from 100, which is 30% by
  // itself, and no card ever showed that the cap was passed, so the approval doesn't cover it and
  // applying fails.
  const edited_payload = { ...(modest.approval.payload as object), after: { price: 130 } };
  await house.decide(modest.approval, "ada", { action: "approve_edited", edited_payload });
  const grown = await house.executor.applyApproval(modest.approval.id, { skip_cancel_window: true });
  assert.match(grown.apply?.attempts[0]?.error ?? "", /累计变动 30%，超过上限 25%/);
});

test("what is due is applied without anybody asking, until that is ended", async (t) => {
  // Has to come before applyRegularly, which would otherwise set a real interval that tick can't
  // move.
  t.mock.timers.enable({ apis: ["setInterval"] });
  const { promise: applied, resolve } = Promise.withResolvers<void>();
  const house = openHouse({ eventSink: ({ type }) => type === "approval.applied" && resolve() });
  const item = await house.approvals.create(draft());
  const end = applyRegularly(house.executor, assert.ifError);
  await house.decide(item, "ada");
  // Two separate times are at work: the house's clock makes the card due, and the mocked interval
  // starts the pass. Moving just one of them would send nothing.
  house.clock.advance(30_000);
  t.mock.timers.tick(5_000);
  await applied;
  // Ends the regular passes and waits until that is done, so none is left running after the test.
  await end();
  assert.equal(house.sent.length, 1);
});
