/*
 * Tests how a reply tag earns the right to pass without a person, and what takes that right away.
 * Drafts are proposed as cards, a scripted model gives them a tag and a risk, and the gate's
 * verdict is read back from the card's row in the ledger. Clean approvals and the passing of days
 * bring a promotion question, and a yes to it lets drafts with that tag pass. Later tests send
 * drafts through agent runs, or change things while the model is still answering.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { ApprovalInput, AutonomyLevel, JsonObject } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { Hold } from "@quorvane-ai/kiv-llm-client/testing";
import { autonomy } from "../../src/autonomy/feature.ts";
import { settleOwnCard } from "../../src/cards/index.ts";
import { work } from "../../src/work/feature.ts";
import { runs } from "../../src/runs/feature.ts";
import { addModelSource, dataOf, sample, startTestServer, until, type Caller } from "../../src/testing/index.ts";
import { brandOf, decide, questionsOf } from "./autonomy-kit.ts";

const ROLE = "dtc.support";
const ACTION = "reply_customer";
const TRACKING = "order.shipping.tracking";
const ON_ITS_WAY = "Hello Anna, the carrier has your parcel.";
const A_PROMISE = "Hello Anna, we will give you a 30% discount.";

/**
 * The model's answer to the gate: a tag with probabilities, and a risk. What is missing to full
 * certainty goes to a neighbouring tag, so says(TRACKING, 0.84) leaves 0.16 there.
 */
function says(choice = TRACKING, sure = 0.95, risk = 0.02) {
  const probs = { [choice]: sure, "order.shipping.other": 1 - sure };
  return {
    text: JSON.stringify({
      answers: [
        { id: "tag", choice, probs },
        { id: "risk", yes: risk },
      ],
    }),
  };
}

interface DraftOptions extends Partial<ApprovalInput> {
  text?: string;
  level?: AutonomyLevel;
  by?: Caller;
}

async function startSupport(t: TestContext) {
  const server = await startTestServer(t, { features: [sample] });
  const ann = await server.addPerson({ role_id: ROLE });
  // Used when no answer is queued, so a draft is by default a sure tracking reply of low risk.
  const model = await addModelSource(t, server.owner, { otherwise: says() });
  const brand = () => brandOf(server, ann);
  const ledger = async () => (await brand().use(autonomy)).ledger;

  // Members replace whole parts of the card: a payload given here drops the default body, text
  // included. Each draft has its own thread and no dedupe key unless a test sets them, which keeps
  // drafts from counting as versions of one another.
  const draft = ({ text = ON_ITS_WAY, level = "L2", by = ann, ...members }: DraftOptions = {}) =>
    brandOf(server, by).cards.propose({
      kind: "outbound_draft",
      role_id: ROLE,
      title: "回信",
      summary: "回信",
      payload: { channel: "sample", body: { subject: "Your order", text } },
      proposer: { kind: "agent", id: by.assignment_id, assignment_id: by.assignment_id },
      subject: { object: { type: "thread", id: crypto.randomUUID() } },
      evidence: { source_events: [], provenance: { seen: [] } },
      automation: { level_at_creation: level, mandate_check: { within: true, caps_hit: [] } },
      routing: {
        recipients: [{ person: by.person_id, via: "role_holder" }],
        rule: "role_holder",
        escalation: { after_hours: 9_999, business_hours: false, chain: ["owner"], escalated_at: [] },
        separation_of_duties: false,
      },
      priority: "queue",
      ...members,
    });
  const approveDrafts = async (count: number): Promise<void> => {
    for (let index = 0; index < count; index += 1) await decide(server, await draft());
  };
  const earnQuestion = async () => {
    await approveDrafts(5);
    await server.advance(DAY_MS);
    return questionsOf(brand())[0] ?? assert.fail("no promotion card");
  };
  /** "auto_approved", or why a person was asked. */
  const verdictOn = async (options?: DraftOptions) => {
    // Card and ledger row must agree on whether the draft passed. A block reason is returned
    // first, and without one the decision itself.
    const card = await draft(options);
    const row = (await ledger()).getDecisionByCardId(card.id) ?? assert.fail("no row");
    assert.equal(card.automation.auto_approved, row.gate_decision === "auto_approved");
    return row.gate_block_reason ?? row.gate_decision;
  };
  const demote = (tag_key = TRACKING) => ann.post("/v1/autonomy/demotions", { tag_key, reason: "语气不对" });
  return { server, ann, model, brand, ledger, draft, approveDrafts, earnQuestion, verdictOn, demote };
}

test("five clean approvals bring one question, a yes lets the tag pass alone, and a demotion ends that", async (t) => {
  const { server, ann, model, brand, approveDrafts, verdictOn, demote } = await startSupport(t);
  // Four approvals and a day bring nothing. The fifth does, and the second day after it shows that
  // an open question isn't asked again.
  await approveDrafts(4);
  await server.advance(DAY_MS);
  assert.deepEqual(questionsOf(brand()), []);
  await approveDrafts(1);
  await server.advance(DAY_MS);
  await server.advance(DAY_MS);
  const [question, ...others] = questionsOf(brand());
  assert.ok(question);
  assert.deepEqual([question.routing.recipients[0]?.person, others], [ann.person_id, []]);
  assert.equal(await verdictOn(), "manual");

  await decide(server, question);
  await server.restart();
  // Counts what left through the sample channel, as a verdict alone would not show that the mail
  // went out.
  const sent = async () => (await brand().use(sample)).journal().filter(({ kind }) => kind === "sent").length;
  const before = await sent();
  assert.equal(await verdictOn(), "auto_approved");
  assert.equal(await sent(), before + 1);

  const { workspace_id } = await server.addBrand();
  const elsewhere = await server.addPerson({ workspace_id, role_id: ROLE });
  // Each row departs from the passing draft in its own way. The first puts its risky word behind
  // 120 sentences, some 2400 characters, and splits it with a zero-width space; the second has it
  // in the HTML part alone. A certainty of exactly 1 is refused just as 0.84 is. The last row has
  // the same role in another brand, where the tag was not promoted.
  const waiting: [string, DraftOptions, ReturnType<typeof says>?][] = [
    ["risk_flagged", { text: `${"The parcel is near. ".repeat(120)} Ask about a re\u200Bfund.` }],
    ["risk_flagged", { payload: { channel: "sample", body: { text: ON_ITS_WAY, html: "<p>Call our lawyer</p>" } } }],
    ["risk_flagged", {}, says(TRACKING, 0.95, 0.5)],
    ["low_confidence", {}, says(TRACKING, 0.84)],
    ["low_confidence", {}, says(TRACKING, 1)],
    ["not_classified_by_model", {}, { text: "I'd rather not." }],
    ["manual", {}, says("order.shipping.delay")],
    ["hard_ceiling", { context: { confident_reply: true, gates: ["scan"] } }, says("after_sales.refund.other")],
    ["outside_mandate", { automation: { level_at_creation: "L2" } }],
    ["outward_check", { payload: { channel: "sample", body: { text: A_PROMISE }, commitment_known: [] } }],
    ["card_checks", { context: { gate_verdict: { autonomous: false } } }],
    ["level_l1", { level: "L1" }],
    ["manual", { by: elsewhere }],
  ];
  for (const [reason, options, answer] of waiting) {
    // A queued answer serves one model call, so rows without one get the default again.
    if (answer) model.answers.push(answer);
    assert.equal(await verdictOn(options), reason, JSON.stringify(options).slice(0, 80));
  }
  assert.equal(await sent(), before + 1);

  // One draft passed earlier in the day, so 19 of these 22 fill the cap of 20 although they are
  // judged side by side. The count is kept over the restart and starts afresh a day later.
  const together = await Promise.all(Array.from({ length: 22 }, () => verdictOn()));
  assert.equal(together.filter((verdict) => verdict === "auto_approved").length, 19);
  await server.restart();
  assert.equal(await verdictOn(), "daily_cap");
  await server.advance(DAY_MS);
  assert.equal(await verdictOn(), "auto_approved");

  const stranger = await server.addPerson();
  // A person without the position is refused, and a mere prefix of a tag is not found. Only the
  // demotion after them takes effect.
  const refused = await stranger.post("/v1/autonomy/demotions", { tag_key: TRACKING, reason: "不" });
  assert.equal(refused.error?.message, "无权降级职责 dtc.support 的标签自治设置");
  assert.equal((await demote("order.shipping")).status, 404);
  await dataOf(demote());
  assert.deepEqual((await server.waitForEvent("autonomy.tag_demoted")).actor, { kind: "person", id: ann.person_id });
  assert.equal(await verdictOn(), "demoted");
  assert.equal(await verdictOn({ context: { confident_reply: true, gates: ["scan"] } }), "demoted");

  // Five new approvals are not enough right after a demotion. Nothing is asked after 13 days, and
  // one question is there after 15.
  await approveDrafts(5);
  await server.advance(13 * DAY_MS);
  assert.deepEqual(questionsOf(brand()), []);
  await server.advance(2 * DAY_MS);
  assert.equal(questionsOf(brand()).length, 1);
});

test("the breaker takes a promoted tag back", async (t) => {
  const edit = (text: string, more = {}) => ({
    action: "approve_edited" as const,
    edited_payload: { channel: "sample", body: { subject: "Your order", text }, ...more },
  });
  // Dropping one comma is too small an edit to cost the tag its promotion, but the same text sent
  // to another recipient does. The undefined decision marks the case where a draft is reported
  // afterwards instead of being decided.
  const cases = [
    ["a rejection", { action: "reject" }, "demoted"],
    ["a rewrite", edit("Dear Ms Berg, it reaches you soon."), "demoted"],
    ["another recipient", edit(ON_ITS_WAY, { recipients: ["bob@example.com"] }), "demoted"],
    ["not a comma", edit(ON_ITS_WAY.replace(",", "")), "auto_approved"],
    ["a bad outcome", undefined, "demoted"],
  ] as const;
  const { server, ann, ledger, draft, verdictOn } = await startSupport(t);
  for (const [name, decision, verdict] of cases) {
    // Each case promotes the tag afresh in the ledger, without earning it. The second in between
    // gives the new promotion a later time than the demotion before it.
    await server.advance(1_000);
    const tag = { workspace_id: ann.workspace_id, role_id: ROLE, tag_key: TRACKING, at: server.now() };
    (await ledger()).promoteTag({ ...tag, min_confidence: 0.85, daily_cap: 20, promoted_by: ann.person_id });
    if (decision) await decide(server, await draft({ level: "L1" }), decision);
    else {
      const report = { card_id: (await draft()).id, note: "发错了人" };
      // To another brand the card doesn't exist, and inside the brand a person without the
      // position is refused. Only the holder's report goes through.
      assert.equal((await (await server.addBrand()).post("/v1/autonomy/bad-outcomes", report)).status, 404);
      assert.equal((await (await server.addPerson()).post("/v1/autonomy/bad-outcomes", report)).status, 403);
      await dataOf(ann.post("/v1/autonomy/bad-outcomes", report));
    }
    assert.equal(await verdictOn(), verdict, name);
  }
  assert.equal((await server.waitForEvent("autonomy.tag_demoted")).actor.id, "autonomy_circuit_breaker");
});

test("a demotion holds for a draft that the model is still looking at", async (t) => {
  const { server, model, earnQuestion, verdictOn, demote } = await startSupport(t);
  await decide(server, await earnQuestion());
  let demoted = false;
  // The demotion lands after the gate has asked the model and before it has the answer. A tag
  // state read only beforehand would let the draft pass. The flag proves that this answer was
  // used.
  model.answers.push(async () => {
    await dataOf(demote());
    demoted = true;
    return says();
  });
  assert.deepEqual([await verdictOn(), demoted], ["demoted", true]);
});

test("a yes changes nothing once the tag was demoted after the question", async (t) => {
  const { server, earnQuestion, verdictOn, demote } = await startSupport(t);
  const question = await earnQuestion();
  await dataOf(demote());
  await decide(server, question);
  assert.equal(await verdictOn(), "demoted");
});

test("a no puts the question off, a lock ends it, and a look-alike card grants nothing", async (t) => {
  const { server, brand, draft, earnQuestion, verdictOn } = await startSupport(t);
  const question = await earnQuestion();
  // Has the kind and payload of the real question but is proposed as an ordinary card. Approving
  // it must not promote the tag, which the "manual" below bears out.
  await decide(server, await draft({ kind: question.kind, payload: question.payload }));
  await decide(server, question, { action: "reject" });
  // A rejected question stays away for 13 days and is back by day 15. After the lock not even 30
  // days bring one.
  await server.advance(13 * DAY_MS);
  assert.deepEqual([questionsOf(brand()), await verdictOn()], [[], "manual"]);
  await server.advance(2 * DAY_MS);
  await decide(server, questionsOf(brand())[0] ?? assert.fail("not asked again"), { selected_option_id: "lock" });
  await server.advance(30 * DAY_MS);
  assert.deepEqual([questionsOf(brand()), await verdictOn()], [[], "locked"]);
});

test("an approval that was taken back is no sample, and a new version has one row and waits", async (t) => {
  const { server, ann, brand, ledger, draft, earnQuestion, verdictOn } = await startSupport(t);
  const card = await draft({ dedupe_key: "again" });
  await decide(server, card);
  await brand().cards.unapprove(card.id, ann.person_id, { reason: "点错了" });
  await server.advance(0);
  assert.equal((await ledger()).getTagStats(ann.workspace_id, ROLE, TRACKING).stats.total_samples, 0);
  await decide(server, await earnQuestion());
  // The card that was taken back is open again under the same key, so the new version waits even
  // though the tag is now promoted.
  assert.equal(await verdictOn({ dedupe_key: "again" }), "already_waiting");
  // One row for the repeated key and five from the drafts that earned the question; a row for each
  // version would make seven.
  assert.equal((await ledger()).listDecisions({ workspace_id: ann.workspace_id }).length, 6);
});

/** With a promoted tag, and a position that has earned the next level without having it yet. */
async function startRuns(t: TestContext) {
  const support = await startSupport(t);
  const { server, ann, brand } = support;
  await decide(server, await support.earnQuestion());
  const { roles } = server.inside;
  // A hundred accepted decisions earn the level but don't grant it; tests call promote when they
  // want it.
  const earnLevel = (): void => {
    for (let count = 0; count < 100; count += 1) roles.recordDecision(ann.assignment_id, ACTION, "accepted");
  };
  const replyTo = (to: string) => ({
    toolCalls: [{ name: "draft_reply", arguments: { to: [to], subject: "Your order", body: ON_ITS_WAY } }],
  });
  const startRun = async (): Promise<void> => {
    const { matter } = await dataOf(ann.post<{ matter: { id: string } }>("/v1/matters", { title: "Anna's order" }));
    await dataOf(ann.post(`/v1/matters/${matter.id}/messages`, { text: "看看这位客户的包裹" }));
  };
  const activeRuns = async () => (await brand().use(runs)).active();
  // Finds a card by its recipient, so each run needs an address of its own. It also waits until no
  // run is active, or a run still talking could take an answer queued for the next.
  const cardTo = async (to: string) => {
    const find = () =>
      brand()
        .cards.list({ kind: "outbound_draft" })
        .find(({ payload }) => JSON.stringify(payload).includes(to));
    await until(async () => find() !== undefined && (await activeRuns()).length === 0);
    return find() ?? assert.fail();
  };
  earnLevel();
  return { ...support, roles, replyTo, startRun, activeRuns, cardTo };
}

test("a run's draft goes through the gate at its position's level", async (t) => {
  const { ann, model, roles, replyTo, startRun, cardTo } = await startRuns(t);
  // At the lower level the script has no tag answer between the tool call and the closing words.
  // After the promotion there is one, as the gate then asks the model about the draft.
  model.answers.push(replyTo("anna@example.com"), { text: "写好了。" });
  await startRun();
  assert.equal((await cardTo("anna@example.com")).state, "pending");
  roles.promote(ann.assignment_id, ACTION);
  model.answers.push(replyTo("bob@example.com"), says(), { text: "写好了。" });
  await startRun();
  const card = await cardTo("bob@example.com");
  assert.deepEqual([card.decision?.by, card.autonomy_tag?.tag_key], ["mandate", TRACKING]);
});

test("what happens while the model looks at a run's draft holds for that draft", async (t) => {
  const { server, ann, model, ledger, roles, replyTo, startRun, activeRuns, cardTo } = await startRuns(t);
  roles.promote(ann.assignment_id, ACTION);
  const capAt = (max_replies_per_day: number) =>
    roles.assignments.update(ann.assignment_id, { mandate_overrides: { [ACTION]: { caps: { max_replies_per_day } } } });
  const halt = (on: boolean) => dataOf(server.owner.put("/v1/halt", { scope: "outbound", on }));
  const stop = async () => dataOf(ann.post(`/v1/runs/${(await activeRuns())[0]?.run_id}/stop`, {}));
  // Each case changes one thing while the model is held. The halt and the cap are put back
  // afterwards; the lowered level is not, so it comes last.
  const cases: [name: string, meanwhile: () => unknown, afterwards?: () => unknown][] = [
    ["stop", stop],
    ["halt", () => halt(true), () => halt(false)],
    ["mandate", () => capAt(0), () => capAt(50)],
    ["level", () => roles.demote(ann.assignment_id, ACTION, "语气不对")],
  ];
  const reasons = [];
  for (const [name, meanwhile, afterwards] of cases) {
    const to = `${name}@example.com`;
    const hold = new Hold();
    // Clears what the last case left: a stopped run may not ask for its closing words, and the
    // next run would take them in place of its tool call.
    model.answers.splice(0, Infinity, replyTo(to), hold.before(says()), { text: "写好了。" });
    await startRun();
    await hold.reached;
    await meanwhile();
    hold.release();
    reasons.push((await ledger()).getDecisionByCardId((await cardTo(to)).id)?.gate_block_reason);
    await afterwards?.();
  }
  assert.deepEqual(reasons, ["level_l1", "level_l1", "outside_mandate", "level_l1"]);
});

test("runs side by side share the last reply that their mandate allows", async (t) => {
  const { server, ann, model, brand, roles, replyTo, startRun, cardTo } = await startRuns(t);
  await server.advance(DAY_MS);
  roles.promote(ann.assignment_id, ACTION);
  const mandate_overrides = { [ACTION]: { caps: { max_replies_per_day: 1 } } };
  roles.assignments.update(ann.assignment_id, { mandate_overrides });
  const holds = new Map(["bob@example.com", "eve@example.com"].map((to) => [to, new Hold()]));
  // One run at a time is brought to its hold, which keeps each answer with its own run in the
  // shared queue. Once both wait, neither has used the single reply yet, and they are released
  // together.
  for (const [to, hold] of holds) {
    model.answers.push(replyTo(to), hold.before(says()));
    await startRun();
    await hold.reached;
  }
  for (const hold of holds.values()) hold.release();
  for (const to of holds.keys()) await cardTo(to);
  // One pending card means that the other draft got the last reply.
  assert.equal(brand().cards.list({ kind: "outbound_draft", state: ["pending"] }).length, 1);
});

test("a draft that has had its card does not pass alone on a second one", async (t) => {
  const { server, model, draft, earnQuestion, verdictOn } = await startSupport(t);
  await decide(server, await earnQuestion());
  const mail = (id: string) => ({ dedupe_key: id, subject: { object: { type: "thread", id } } });
  const another = "Hello Anna, the parcel has reached your town.";
  const verdicts = [await verdictOn(mail("sent")), await verdictOn(mail("sent"))];

  await verdictOn(mail("next"));
  verdicts.push(await verdictOn({ ...mail("next"), text: another }));

  // Here a person approved the earlier version, and a changed text no longer passes by itself.
  await decide(server, await draft({ ...mail("approved"), level: "L1" }));
  verdicts.push(await verdictOn({ ...mail("approved"), text: another }));

  const open = await draft({ ...mail("withdrawn"), level: "L1" });
  // Withdraws the open card while the model reads its next version, so the card's state changes
  // under the gate.
  model.answers.push(async () => {
    await server.inside.brands.forWorkspace(open.workspace_id).cards.withdraw(open.id, server.owner.person_id);
    return says();
  });
  verdicts.push(await verdictOn({ ...mail("withdrawn"), text: another }));
  assert.deepEqual(verdicts, ["auto_approved", "card_checks", "auto_approved", "card_checks", "card_checks"]);
});

test("only a draft that a person read and let stand is a clean pass", async (t) => {
  const { server, ann, brand, ledger, draft } = await startSupport(t);
  const outcomeOf = async ({ id }: { id: string }) => (await ledger()).getDecisionByCardId(id)?.human_outcome;
  const unread = await draft();
  await settleOwnCard(brand().cards, unread, ann.person_id);
  await server.advance(0);
  const outcomes = [await outcomeOf(unread)];
  const rewritten = (feedback: string, text = "Dear Ms Berg, it reaches you soon.") => ({ text, feedback });
  // All three are approved unchanged, so the history decides. In the second the last rewrite only
  // concerns a comma, but an earlier one was large and still counts. The third was rewritten by
  // the system and not because a person objected, which leaves it clean.
  const histories: JsonObject[] = [
    { rewritten_from: rewritten("别这么客气") },
    { rewritten_from: rewritten("加个逗号", ON_ITS_WAY.replace(",", "")), earlier: [rewritten("别这么客气")] },
    { rewritten_from: rewritten("（系统自动）按现在的时间重写") },
  ];
  for (const history of histories) {
    const card = await draft({ payload: { channel: "sample", body: { text: ON_ITS_WAY }, ...history } });
    await decide(server, card);
    outcomes.push(await outcomeOf(card));
  }
  assert.deepEqual(outcomes, ["expired", "edited_major", "edited_major", "clean_human_pass"]);
});

test("a row whose card was never written gives its place under the cap back", async (t) => {
  const { server, ann, ledger, earnQuestion, verdictOn } = await startSupport(t);
  await decide(server, await earnQuestion());
  await verdictOn();
  // The copy keeps the passed decision but names a card that doesn't exist, so it holds a second
  // place under the cap until a restart drops it.
  const row = (await ledger()).listDecisions({ workspace_id: ann.workspace_id }).at(-1) ?? assert.fail();
  // What a kill leaves behind between the two files.
  (await ledger()).recordDecision({ ...row, id: undefined, card_id: "apr_lost" });
  // The first start removes the stray row; the second shows that the genuine one isn't removed in
  // turn.
  for (const start of ["first", "second"]) {
    await server.restart();
    assert.equal((await ledger()).countDailyAutoApproved(ann.workspace_id, ROLE, TRACKING, server.now()), 1, start);
  }
});

test("a weekly review shows the tags that its reader answers for, and objections to owners", async (t) => {
  const { server, ann, brand, approveDrafts } = await startSupport(t);
  await approveDrafts(5);
  const inquiry = { subject: "Too expensive", commitments: [], from_masked: "bo***" };
  server.inside.shared(autonomy).objectionSources.push(async () => ({ inquiries: [inquiry, inquiry] }));
  // Keeps the names of digests with at least one row, so an empty digest counts as not shown.
  const sectionsFor = async (reader: Caller) => {
    const { digests = {} } = await (await brand().use(work)).reviewAsOf(reader, "week", server.now());
    return Object.entries(digests).flatMap(([name, rows]) => (Array.isArray(rows) && rows.length > 0 ? name : []));
  };
  assert.deepEqual(await sectionsFor(server.owner), ["promotable_tags", "objections"]);
  assert.deepEqual(await sectionsFor(ann), ["promotable_tags"]);
  assert.deepEqual(await sectionsFor(await server.addPerson()), []);
});
