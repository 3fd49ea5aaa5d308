/*
 * Follows cards that wait for a decision: their place in the queue, claiming, expiry, escalation
 * to the next tier, and notes added along the way. Time moves when a test advances the clock or
 * passes an instant, so limits are tried one millisecond before and exactly on time. The
 * escalation helpers are also called directly on a card, to show that the trail, and not the list
 * of recipients, decides who was brought in. Business hours are checked by themselves, with no
 * house.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalInput } from "@plenvaro/contracts";
import {
  appendEscalationStep,
  businessHoursBetween,
  verifiedEscalatedRecipients,
  verifiedEscalationSteps,
} from "../src/index.ts";
import { draft, openHouse } from "./house.ts";

test("the queue begins with what is most urgent", async () => {
  const house = openHouse();
  // Priority goes before the due date: the digest is due first and still comes last, while the
  // immediate card is due last and comes first.
  const cards: [string, Partial<ApprovalInput>][] = [
    ["later", { due_at: "2026-03-04T00:00:00.000Z" }],
    ["digest", { priority: "digest", due_at: "2026-03-02T11:00:00.000Z" }],
    ["sooner", { due_at: "2026-03-03T00:00:00.000Z" }],
    ["immediate", { priority: "immediate", due_at: "2026-03-05T00:00:00.000Z" }],
  ];
  for (const [title, over] of cards) await house.approvals.create(draft({ title, ...over }));
  const titles = (lane?: string, person_id = "ada") =>
    house.approvals.queue({ workspace_id: "w1", person_id, lane }).map(({ title }) => title);
  assert.deepEqual(titles(), ["immediate", "sooner", "later", "digest"]);
  assert.deepEqual(titles("mine", "bob"), []);

  const [first] = house.approvals.queue({ workspace_id: "w1", person_id: "ada" });
  const id = first?.id ?? "";
  await assert.rejects(house.approvals.claim(id, "bob"), { code: "forbidden" });
  await house.approvals.claim(id, "ada");
  // A claimed card leaves the unclaimed lane but stays among those of its recipient, so ada still
  // sees four.
  assert.deepEqual([titles("unclaimed").length, titles("mine").length], [3, 4]);
  // Claiming isn't repeatable, not even for the person who holds the card.
  await assert.rejects(house.approvals.claim(id, "ada"), { message: "状态 in_review 不可认领" });
  await assert.rejects(house.approvals.release(id, "bob"), { message: "不是认领人" });
  assert.equal((await house.approvals.release(id, "ada")).state, "pending");
});

test("a card that nobody decides expires at its time, if it can expire at all", async () => {
  // Null means that a card never expires, while undefined leaves the kind its usual time, which
  // for a daily_plan is 24 hours.
  const house = openHouse({ expiryFor: ({ kind }) => (kind === "wish" ? null : undefined) });
  const { approvals, clock } = house;
  const make = (kind: string, over: Partial<ApprovalInput> = {}) => approvals.create(draft({ kind, ...over }));
  const plan = await make("daily_plan");
  assert.equal(plan.expires_at, "2026-03-03T10:00:00.000Z");
  assert.equal((await make("wish")).expires_at, undefined);
  // A daily_report can't expire, so the time asked for is dropped.
  const report = await make("daily_report", { expires_at: "2026-03-02T10:00:01.000Z" });
  assert.equal(report.expires_at, undefined);
  // Puts the time back behind the package's back. The run of expire below has to leave the report
  // open and clear the time.
  house.runtime.store.putApproval({ ...report, expires_at: "2026-03-02T10:00:01.000Z" });

  const next = "2026-03-02T12:00:00.000Z";
  assert.equal((await approvals.retime(plan.id, next))?.expires_at, next);
  assert.deepEqual(house.events.at(-1)?.payload, { before: plan.expires_at, after: next });
  // Two hours less a millisecond, from 10:00 to just before 12:00. The next millisecond reaches
  // the limit, and the plan expires exactly then.
  clock.advance(7_200_000 - 1);
  assert.deepEqual(await approvals.expire(), []);
  clock.advance(1);
  assert.deepEqual(
    (await approvals.expire()).map(({ id }) => id),
    [plan.id],
  );
  assert.equal(approvals.get(report.id)?.expires_at, undefined);
  // Expiring a closed card quietly gives nothing, while withdrawing it is an error that names its
  // state.
  assert.equal(await approvals.expireNow(plan.id, "again"), undefined);
  await assert.rejects(approvals.withdraw(plan.id, "ada"), {
    message: "状态 expired 不可撤回（已批准的只能反向变更）",
  });
});

test("a card that gets more time while others expire stays open", async () => {
  let extending: Promise<unknown> | undefined;
  const house = openHouse({
    eventSink({ type }) {
      // Runs while expire is still busy with the first card, so the second loses its time limit
      // after the run began. The run must look at each card afresh before closing it.
      if (type === "approval.expired") extending ??= house.approvals.retime(second.id, null);
    },
  });
  const first = await house.approvals.create(draft());
  const second = await house.approvals.create(draft());
  const at = "2026-04-01T00:00:00.000Z";
  const expired = await house.approvals.expire(at);
  // The sink doesn't return this promise, so it is awaited here for a failure to surface.
  await extending;
  // The card bears the time passed to expire, not that of the clock, which still stands at March
  // 2.
  assert.deepEqual(
    expired.map(({ id, updated_at }) => [id, updated_at]),
    [[first.id, at]],
  );
});

test("a card that waits too long goes to the next tier as well", async () => {
  const house = openHouse();
  const { approvals, clock } = house;
  const item = await approvals.create(draft());
  // The draft escalates after 24 hours; a millisecond earlier nothing may happen.
  clock.advance(24 * 3_600_000 - 1);
  assert.deepEqual(await approvals.escalate(), []);
  clock.advance(1);
  assert.equal((await approvals.escalate()).length, 1);
  // A second run at the same moment must not send the card to the owner again.
  assert.deepEqual(await approvals.escalate(), []);
  const escalated = approvals.get(item.id);
  // The owner is added beside ada, whose delivery stays valid.
  assert.deepEqual(
    escalated?.deliveries.map(({ to, status }) => [to, status]),
    [
      ["ada", "sent"],
      ["owner", "sent"],
    ],
  );

  // A new version is for those it was chosen for, until it has waited in its turn.
  const amended = await approvals.amend(item.id, { payload: { body: "Anew" } });
  assert.deepEqual(
    amended?.routing.recipients.map(({ person }) => person),
    ["ada"],
  );
  clock.advance(24 * 3_600_000);
  await approvals.escalate();
  // The item is the very first version, but decide reads the token from the stored card, where the
  // owner has a delivery again.
  assert.equal((await house.decide(item, "owner")).state, "approved");
});

test("each card escalates by itself, to the owner of its own workspace", async () => {
  const failure = new Error("no such brand");
  // Fails for one workspace and answers for the others, as a directory might that doesn't know a
  // brand.
  const owner = async (workspace_id: string) =>
    workspace_id === "gone" ? Promise.reject(failure) : `owner of ${workspace_id}`;
  const house = openHouse({ directory: { scopeManager: () => "manager", owner } });
  await house.approvals.create(draft({ workspace_id: "gone" }));
  await house.approvals.create(draft({ workspace_id: "w2" }));
  house.clock.advance(24 * 3_600_000);
  const escalated = await house.approvals.escalate();
  // The failure is reported, and the card of w2 still reaches its owner although the failing card
  // was created first.
  assert.deepEqual(
    [escalated.map(({ deliveries }) => deliveries.at(-1)?.to), house.reported],
    [["owner of w2"], [failure]],
  );

  // The rule is still role_holder, but with nobody listed the card goes to the owner of its
  // workspace, here w1.
  const unaddressed = await house.approvals.create(draft({ routing: { ...draft().routing, recipients: [] } }));
  assert.deepEqual(unaddressed.routing.recipients, [{ person: "owner of w1", via: "owner" }]);
});

test("a forged escalation makes nobody a decider", async () => {
  const house = openHouse();
  const item = await house.approvals.create(draft());
  const { routing } = item;
  // Entries in the recipients alone prove nothing: eve is listed as escalated but has no step in
  // the trail.
  routing.recipients.push({ person: "owner", via: "escalation" }, { person: "eve", via: "escalation" });
  // A genuine step: the draft's chain names this tier, and nobody has taken it yet.
  appendEscalationStep(item, { tier: "owner", to: "owner", added: true });
  const cases: [string, () => void][] = [
    ["another tier", () => appendEscalationStep(item, { tier: "friend", to: "eve", added: true })],
    ["a tier that is taken", () => appendEscalationStep(item, { tier: "owner", to: "eve", added: true })],
    [
      "from somebody who doesn't hold it",
      () => appendEscalationStep(item, { tier: "owner", to: "eve", handover_from: "ada", added: true }),
    ],
    [
      "a wrong digest",
      () =>
        routing.escalation.trail?.push({
          tier: "owner",
          to: "eve",
          handover_from: "owner",
          added: true,
          revision: 1,
          digest: "0",
        }),
    ],
  ];
  // Each forgery adds one step, which must not count, and the pop removes it so that the next case
  // starts from the genuine step alone.
  for (const [name, forge] of cases) {
    forge();
    assert.equal(verifiedEscalationSteps(item).length, 1, name);
    assert.deepEqual(verifiedEscalatedRecipients(item), ["owner"], name);
    routing.escalation.trail?.pop();
  }
  // Eve can take the tier over when the handover comes from the owner, who holds it; from ada it
  // was refused above.
  appendEscalationStep(item, { tier: "owner", to: "eve", handover_from: "owner", added: true });
  assert.deepEqual(verifiedEscalatedRecipients(item), ["owner", "eve"]);
  // Steps belong to the version they were made for, so the same trail brings in nobody at revision
  // 2.
  assert.deepEqual(verifiedEscalatedRecipients({ ...item, revision: 2 }), []);
});

test("business hours are those of the people who decide", () => {
  // March 6 is a Friday. With no offset, an hour before 18:00 and an hour after 9:00 on Monday
  // make 2. With 480 minutes the start falls on Saturday at 01:00 and the end on Monday at 18:00,
  // which makes 9. An hour and a half counts as 1, and a reversed or unreadable span as 0.
  const cases: [string, string, number, number][] = [
    ["2026-03-06T17:00:00Z", "2026-03-09T10:00:00Z", 0, 2],
    ["2026-03-06T17:00:00Z", "2026-03-09T10:00:00Z", 480, 9],
    ["2026-03-02T08:30:00Z", "2026-03-02T10:30:00Z", 0, 1],
    ["2026-03-02T10:00:00Z", "2026-03-02T09:00:00Z", 0, 0],
    ["never", "2026-03-02T09:00:00Z", 0, 0],
  ];
  for (const [from, to, offset, hours] of cases) assert.equal(businessHoursBetween(from, to, offset), hours);
});

test("notes on a card ask for no new decision", async () => {
  const house = openHouse();
  const { approvals } = house;
  const old = await approvals.create(draft({ payload: { body: "One", revise_chain: { draft_no: 2 } } }));
  const next = await approvals.create(draft());
  // A card that is still open can't be superseded, so nothing is linked until it has been
  // withdrawn.
  assert.equal(approvals.linkSuperseded(old.id, next.id), undefined);
  await approvals.withdraw(old.id, "ada");
  // The new card continues the count of the old one, from draft 2 to draft 3.
  assert.deepEqual(approvals.linkSuperseded(old.id, next.id), { draft_no: 3 });
  approvals.setReviseNotes(next.id, ["n1"]);
  // The card is at revision 1, so a translation made for revision 2 is dropped rather than shown
  // beside another text.
  assert.equal(approvals.cacheTranslation(next.id, 2, "de", "Eine Antwort"), undefined);
  approvals.cacheTranslation(next.id, 1, "de", "Eine Antwort");
  const noted = approvals.get(next.id);
  assert.deepEqual(noted?.payload, {
    ...(next.payload as object),
    revise_chain: { draft_no: 3, prev_id: old.id, notes: ["n1"] },
    _translations: { de: "Eine Antwort" },
  });
  assert.deepEqual([noted?.links.supersedes, approvals.get(old.id)?.links.superseded_by], [old.id, next.id]);
  // The notes and the translation are in the payload but not in the hash, so the decision still
  // fits what was delivered.
  assert.equal((await house.decide(next, "ada")).execution_snapshot.hash, next.execution_snapshot.hash);

  // A payload that is a bare string has no place for notes, and it must come through both calls
  // unchanged.
  const plain = await approvals.create(draft({ payload: "Just words" }));
  approvals.linkSuperseded(old.id, plain.id);
  approvals.setReviseNotes(plain.id, ["n1"]);
  assert.equal(approvals.get(plain.id)?.payload, "Just words");
});
