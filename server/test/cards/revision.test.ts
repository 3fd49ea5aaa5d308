/*
 * Covers what happens to a card's text before and after its decision: a model rewrites it on
 * feedback, translates it, drafts a refused one anew, or a run takes the request over. Most tests
 * go through start, which wires a sample rewriter and an in-memory store of notes into a server
 * and queues the model's answers. Each model call takes the next answer, so a test's steps must
 * follow the order of its answers, and the length of model.requests tells how often the model was
 * asked.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { CardView, Page } from "@plenvaro/api";
import type { CardTranslation, RevisionResult } from "@plenvaro/api/routes/cards/lifecycle";
import type { ApprovalItem, JsonObject } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { Hold, type ScriptEntry } from "@quorvane-ai/kiv-llm-client/testing";
import { computeApprovedDraftHash } from "../../src/cards/index.ts";
import { cardRevision } from "../../src/cards/revision/feature.ts";
import { operatorSentences, splitTaughtLine } from "../../src/cards/revision/index.ts";
import type { Rewriter } from "../../src/cards/revision/rewriter.ts";
import type { NoteInput, StagedNotes } from "../../src/cards/revision/staged-notes.ts";
import { defineFeature } from "../../src/index.ts";
import { addModelSource, dataOf, givePosition, sample, startTestServer, until } from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import { sentText } from "../assistant/chat-kit.ts";
import { addAgent, automationsOf, SENDING } from "../automation/kit.ts";
import { settled as timelineWhenIdle } from "../runs/run-kit.ts";
import { cardAt, cardsOf, decide, draftFor, ended, WINDOW_MS } from "./card-kit.ts";

const FIRST = "Hello, thank you for your order. It is with the carrier.";
const SECOND = "Hello, your order is with the carrier.";

/**
 * Every test gets its own notes and settled arrays, so what one rewrite teaches cannot leak into
 * another test. act unwraps the reply with dataOf, while translate hands back the raw response so
 * that a test can look at the status of a refusal.
 */
async function start(t: TestContext, answers: ScriptEntry[]) {
  const notes: NoteInput[] = [];
  const settled: unknown[] = [];
  // push returns the new length, so the notes get the ids n1, n2 and so on in the order of
  // recording. forDraft offers every note recorded so far, whatever the card, under one fixed
  // time.
  const staged: StagedNotes = {
    record: async (note) => ({ id: `n${notes.push(note)}` }),
    settle: async (use) => settled.push(use),
    forDraft: async () => ({ promoted: [], staged: notes.map((note) => ({ ...note, at: "2026-03-01T20:00:00Z" })) }),
  };
  const writer = defineFeature({
    name: "writer",
    cards: {
      rewriters: [{ id: "sample", channel: "email", match: ({ payload }) => membersOf(payload).channel === "sample" }],
      stagedNotes: () => staged,
    },
  });
  const server = await startTestServer(t, { features: [sample, writer] });
  const { owner } = server;
  const model = await addModelSource(t, owner, { answers });
  // The payload is spread after the defaults, so a test can replace the channel or the body. With
  // any channel other than "sample" the rewriter above no longer matches.
  const propose = async (payload: JsonObject = {}, rest: Parameters<typeof draftFor>[2] = {}) =>
    (await cardsOf(server).propose(draftFor([owner], { channel: "sample", body: { text: FIRST }, ...payload }, rest)))
      .id;
  const act = (id: string, action: string, input: object = {}) =>
    dataOf(owner.post<RevisionResult>(`/v1/approvals/${id}/${action}`, input));
  const translate = (id: string) =>
    owner.post<CardTranslation & { cached: boolean }>(`/v1/approvals/${id}/translation`, { target_lang: "zh" });
  const payloadOf = (id: string) => membersOf(cardsOf(server).require(id).payload);
  const textOf = (id: string) => membersOf(payloadOf(id).body).text;
  const brand = server.inside.brands.forWorkspace(owner.workspace_id);
  return { server, owner, brand, model, notes, settled, propose, act, translate, payloadOf, textOf };
}

/**
 * The reply wraps its JSON in chatter and adds a slot named answer. The translation has to find
 * the JSON and keep draft_body alone.
 */
const chinese = (draft_body: string) => ({
  text: `好的：${JSON.stringify({ slots: { draft_body, answer: "多的" } })}`,
});

test("a card is translated once, anew after a rewrite, and rubbish changes nothing", async (t) => {
  // In order, these serve the failed translation, the first good one, the rewrite, the translation
  // of the new text, and a blank rewrite.
  const answers = [{ text: "[1, 2]" }, chinese("第一稿"), { text: SECOND }, chinese("第二稿"), { text: " " }];
  const { server, owner, model, propose, act, translate } = await start(t, answers);
  const id = await propose();
  const before = await cardAt(owner, id);
  // A JSON array is no set of slots, so the request ends in 409 and the card must stay exactly as
  // it was.
  assert.equal((await translate(id)).status, 409);
  assert.deepEqual(await cardAt(owner, id), before);

  // Two requests at the same moment must share one model call. The count of 2 below is the failed
  // attempt plus this one; the third request is served from the cache.
  await Promise.all([dataOf(translate(id)), dataOf(translate(id))]);
  const { slots, cached, source_lang } = await dataOf(translate(id));
  assert.deepEqual([slots, cached, source_lang, model.requests.length], [{ draft_body: "第一稿" }, true, "en", 2]);
  // Translating must not renew the decision token, or somebody who already has the card open could
  // no longer decide it.
  assert.equal((await cardAt(owner, id)).decision_token, before.decision_token);
  // The refusals have to come before the model is asked; otherwise they would use up the answers
  // queued for the steps below.
  const stranger = await server.addPerson();
  assert.equal((await stranger.post(`/v1/approvals/${id}/translation`, { target_lang: "zh" })).status, 403);
  assert.equal((await stranger.post(`/v1/approvals/${id}/revise`, { feedback: "短一点" })).status, 403);

  await act(id, "revise", { feedback: "短一点" });
  assert.deepEqual((await dataOf(translate(id))).slots, { draft_body: "第二稿" });
  const translated = await cardAt(owner, id);
  // The blank answer counts as no rewrite. The comparison covers the whole card, so its second
  // translation has to survive as well, and the card can still be decided.
  assert.equal((await act(id, "revise", { feedback: "再短" })).outcome, "not_rewritten");
  assert.deepEqual(await cardAt(owner, id), translated);
  assert.equal((await decide(owner, id)).status, 200);
});

test("a rewrite keeps what it taught and its Chinese, can be reverted, and still leaves", async (t) => {
  const taught = JSON.stringify({ scope: "similar_cases", lesson: "不寒暄", facts: ["保修两年"] });
  // The first reply has three parts: the letter, its Chinese slots and, on the last line, the
  // lesson with a label in bold. Only the letter may end up in the card's text.
  const answers = [{ text: `${SECOND}\n<zh_slots>{"body":"您好"}</zh_slots>\n**学到**: ${taught}` }, { text: SECOND }];
  const { server, owner, model, notes, settled, propose, act, translate, payloadOf, textOf } = await start(t, answers);
  // The hash belongs to FIRST. The card is still applied at the end, so the hash of the earlier
  // text must not hold back the rewritten one.
  const id = await propose({ attachments: ["a.pdf"], approved_draft_hash: computeApprovedDraftHash({ text: FIRST }) });
  assert.equal((await act(id, "revise", { feedback: "别寒暄" })).scope, "similar_cases");
  assert.deepEqual([textOf(id), payloadOf(id).attachments], [SECOND, ["a.pdf"]]);
  // One reply gives two notes, the lesson as a rule and then the fact, both quoting the feedback
  // that led to them. Their order decides which becomes n1 and which n2 in the settling below.
  assert.deepEqual(
    notes.map(({ kind, said }) => [kind, said]),
    [
      ["rule", "别寒暄"],
      ["fact", "别寒暄"],
    ],
  );
  // The Chinese came along with the rewrite, so this asks the model nothing. Otherwise it would
  // take the answer meant for the other card.
  assert.equal((await dataOf(translate(id))).source, "co_generated");
  // The rewrite has moved the card past version 1, so feedback given on the old text is refused.
  assert.equal((await owner.post(`/v1/approvals/${id}/revise`, { feedback: "x", version: 1 })).status, 409);

  await decide(owner, id);
  await server.advance(WINDOW_MS);
  assert.equal((await ended(owner, id)).state, "applied");
  // Both notes are settled in a single call that names the card, the outcome and the person who
  // approved it.
  assert.deepEqual(settled, [{ ids: ["n1", "n2"], card_id: id, outcome: "approved", by: owner.person_id }]);
  assert.equal((await act(id, "restage")).message, "这张卡已经批过了，不能重新审。");

  const other = await propose();
  await act(other, "revise", { feedback: "短一点" });
  // The prompt for another card already carries the fact, marked as staged. The fixed time of
  // 20:00 UTC on the first of March is shown as the second, the date in the brand's zone.
  assert.match(sentText(model.requests[1]), /- （暂存，2026-03-02 你改稿时说的）保修两年/);
  // Reverting restores the stored text without a model call, hence the count stays at 2.
  await act(other, "revise", { revert: true });
  assert.deepEqual([textOf(other), model.requests.length], [FIRST, 2]);
});

test("a draft that fails the outward check gets exactly one more try", async (t) => {
  const leaking = { text: "Hello, you are in Project Nightjar Wave." };
  // Both answers contain the phrase the card lists as internal. The first failure leads to a
  // second prompt that names the faults; the second draft is kept although it fails too, and the
  // card shows as flagged. A third request would break the count.
  const { owner, model, propose, act } = await start(t, [leaking, leaking]);
  const id = await propose({ outward_internal: [{ kind: "campaign", text: "Project Nightjar Wave" }] });
  assert.equal((await act(id, "revise", { feedback: "热情一点" })).outcome, "rewritten");
  assert.match(sentText(model.requests[1]), /【上一版没过对外文字检查，改掉这几处再写一遍】\n- /);
  assert.deepEqual([(await cardAt(owner, id)).outward_check?.status, model.requests.length], ["flagged", 2]);
});

test("a card that is decided while the model writes keeps the text that was approved", async (t) => {
  const hold = new Hold();
  // The hold stops the model's answer until release. Waiting for reached puts the approval between
  // the request and the answer every time, without relying on timing.
  const { owner, propose, act, textOf } = await start(t, [hold.before({ text: SECOND })]);
  const id = await propose();
  // This promise must not be awaited before release, since the answer it needs is still held back.
  const revising = act(id, "revise", { feedback: "短一点" });
  await hold.reached;
  await decide(owner, id);
  hold.release();
  assert.deepEqual([(await revising).outcome, textOf(id)], ["not_rewritten", FIRST]);
});

test("a refused draft is staged again once, and the past folds it under its successor", async (t) => {
  const { server, owner, propose, act, textOf } = await start(t, [{ text: SECOND }]);
  const id = await propose();
  await decide(owner, id, { action: "reject" });
  // Restaging leaves the rejected card alone and opens a new one, whose text is the single queued
  // answer. The id is optional in the result, hence the default.
  const { approval_item_id: next = "" } = await act(id, "restage");
  assert.deepEqual([textOf(next), (await cardAt(owner, next)).state], [SECOND, "pending"]);
  await decide(owner, next);
  await server.advance(WINDOW_MS);
  assert.equal((await ended(owner, next)).state, "applied");
  // A card with a successor can be neither restaged a second time nor, as the next check shows,
  // undone.
  assert.equal((await act(id, "restage")).message, "这一稿已经有新的卡了，去看那一张。");
  assert.equal((await owner.post(`/v1/approvals/${id}/undo`)).status, 409);
  const { items } = await dataOf(owner.get<Page<CardView>>("/v1/approvals/past"));
  // The newest card comes first: the successor names the card it replaces, and the refused one
  // points to the successor it is folded under.
  assert.deepEqual(
    items.map(({ history }) => [history?.replaces, history?.folded_under]),
    [
      [[id], undefined],
      [[], next],
    ],
  );
  // No rewriter takes channel x, so the request ends with a message instead of a draft.
  assert.equal((await act(await propose({ channel: "x" }), "restage")).message, "这不是对外出稿的卡，没法重新审。");
});

test("an agent lists and rewrites its person's card, a sweep redrafts it, and neither teaches or decides", async (t) => {
  const taught = `\ntaught: {"scope":"similar_cases","lesson":"短"}`;
  // The answers are pushed later, because the tool calls have to name cards that do not exist yet.
  const { server, brand, model, notes, propose, textOf } = await start(t, []);
  const clerk = await givePosition(server, server.owner, "customer-care");
  const { role_id } = server.inside.roles.effectiveConfig(clerk.assignment_id);
  // The first card carries the role of the clerk's position, the second a role the clerk does not
  // have. That alone makes it foreign to the clerk's run.
  const [id, foreign] = [await propose({}, { role_id }), await propose({}, { role_id: "nobody.holds" })];
  const rewrite = (card_id: string) => ({
    toolCalls: [{ name: "rewrite_card", arguments: { card_id, feedback: "短" } }],
  });
  // The run and the rewriter draw on the same queue. The foreign card is refused without a draft,
  // so SECOND goes to the rewrite of the clerk's own card and the last text ends the run.
  model.answers.push(
    { toolCalls: [{ name: "list_my_cards", arguments: {} }] },
    rewrite(foreign),
    rewrite(id),
    { text: SECOND + taught },
    { text: "改好了。" },
  );
  await dataOf(clerk.post("/v1/matters", { title: "改稿", brief: "把那封回信改短一点" }));
  await server.waitForEvent("run.completed");
  // The run's second request carries the result of list_my_cards, so it shows what the agent got
  // to see.
  const listed = sentText(model.requests[1]);
  assert.deepEqual([listed.includes(id), listed.includes(foreign)], [true, false]);
  assert.deepEqual([textOf(id), textOf(foreign), brand.cards.require(id).state], [SECOND, FIRST, "pending"]);

  const revision = await brand.use(cardRevision);
  // One answer is queued for two calls: the foreign card must be turned away before the model is
  // asked. The reply again ends in a lesson, yet notes stays empty, because neither an agent nor a
  // sweep may teach.
  model.answers.push({ text: FIRST + taught });
  assert.equal(await revision.redraftStale(brand.cards.require(foreign)), "unsupported");
  assert.equal(await revision.redraftStale(brand.cards.require(id)), "rewritten");
  assert.deepEqual([textOf(id), notes], [FIRST, []]);
});

test("a schedule's card is handed to a run on its matter, and makes way", async (t) => {
  const { owner, brand, model, propose, act } = await start(t, [{ text: "好。" }]);
  const matter = (await brand.use(work)).work.createMatter({
    kind: "project",
    title: "周报",
    participants: [owner.person_id],
  });
  // The matter_id is what lets a revision find its run. The card proposed without a subject gets
  // only a message that no matter was found.
  const subject = { object: { type: "scheduled_task", id: "t" }, matter_id: matter.id };
  const revise = (id: string) => act(id, "revise", { feedback: "改到十点" });
  assert.match((await revise(await propose({}, { kind: "scheduled_task" }))).message, /找不到它属于哪件事/);
  const id = await propose({}, { kind: "scheduled_task", subject });
  assert.deepEqual([(await revise(id)).outcome, brand.cards.require(id).state], ["handed_to_run", "withdrawn"]);
  // The reply to the revision does not wait for the run, so the test has to. The first model
  // request is the run's own and must contain the feedback.
  await until(() => model.requests.length > 0);
  assert.match(sentText(model.requests[0]), /他要改的：改到十点/);
});

test("an automation that is changed from its card comes back on a card of its own", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const ask = await addAgent(t, owner);
  const { matter_id } = await ask("看看欠款", "schedule_create", SENDING);
  // The default is evaluated only if the list is empty, so the test stops here rather than failing
  // later on undefined.
  const [first = assert.fail()] = await automationsOf(owner);
  // This plans what the agent will call once the feedback reaches it, so it has to stand before
  // the revision is posted.
  ask.plan("schedule_create", { ...SENDING, weekly: { time: "10:00:00", weekdays: [1] } });
  await dataOf(owner.post(`/v1/approvals/${first.approval}/revise`, { feedback: "改成每周一十点" }));
  await timelineWhenIdle(owner, matter_id);
  await server.advance(0);
  // The automation that was changed is cancelled and not edited in place. One living automation
  // remains, with a new id, paused until its own card is decided.
  const living = (await automationsOf(owner)).filter(({ state }) => state !== "cancelled");
  assert.deepEqual(
    living.map(({ id, state, approval = "" }) => [id === first.id, state, cardsOf(server).get(approval)?.state]),
    [[false, "paused", "pending"]],
  );
});

test("a rewriter may bring its own draft, or do the whole revision", async (t) => {
  const on = (id: string) => ({
    id,
    channel: id,
    match: ({ payload }: ApprovalItem) => membersOf(payload).channel === id,
  });
  const whole = { outcome: "not_rewritten", message: "自己改的。" } as const;
  // Three ways through a rewriter: drafts returns the feedback itself as its text, throws fails
  // with a path in its error, and runs takes over the whole revision and changes nothing. No model
  // source is added, so none of them can lean on a model.
  const rewriters: Rewriter[] = [
    { ...on("drafts"), draft: async (_, { text }) => ({ ok: true, draft: { text } }) },
    { ...on("throws"), draft: () => Promise.reject(new Error("/srv/keys is locked")) },
    { ...on("runs"), run: async () => whole },
  ];
  const server = await startTestServer(t, { features: [defineFeature({ name: "writer", cards: { rewriters } })] });
  const results = [];
  for (const { channel } of rewriters) {
    const { id } = await cardsOf(server).propose(draftFor([server.owner], { channel, body: { text: FIRST } }));
    const { message } = await dataOf(
      server.owner.post<RevisionResult>(`/v1/approvals/${id}/revise`, { feedback: SECOND }),
    );
    // The text of a thrown error must not reach the person. The request still succeeds, and the
    // card keeps its first text.
    assert.doesNotMatch(message, /srv/);
    results.push([message === whole.message, membersOf(membersOf(cardsOf(server).require(id).payload).body).text]);
  }
  assert.deepEqual(results, [
    [false, SECOND],
    [false, FIRST],
    [true, FIRST],
  ]);
});

test("only a reply's last line is its lesson, and talk to the operator is told from the draft", () => {
  const line = '学到：{"scope":"single_reply","lesson":"短"}';
  // A quote mark before the label does not hide a lesson on the last line. On the first line the
  // same words stay part of the text, and a last line with broken JSON is cut off but teaches
  // nothing.
  assert.deepEqual(splitTaughtLine(`Hi\n> ${line}\n`), { text: "Hi", taught: { scope: "single_reply", lesson: "短" } });
  assert.deepEqual(splitTaughtLine(`${line}\nHi`), { text: `${line}\nHi` });
  assert.deepEqual(splitTaughtLine("Hi\nTaught: {broken}"), { text: "Hi" });
  const draft = "好的，按你说的改了。好的，我们明天发货。Thanks!";
  // The flag decides how much counts as talk to the operator: with true only the sentence about
  // the changes is returned, with false two of the three.
  assert.deepEqual(operatorSentences(draft, true), ["好的，按你说的改了。"]);
  assert.equal(operatorSentences(draft, false).length, 2);
});
