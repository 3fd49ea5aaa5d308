/*
 * Covers how corrections become lessons, how lessons become rules in a skill, and how a shared
 * rule is promoted, edited and forgotten. Most tests follow one path: a person decides on a draft,
 * the observer takes a lesson from it, time passes until a card asks about the lesson, and an
 * approval changes the skill text. The helpers below do these steps in order and wait for the
 * observer each time. Tests with a model queue its answers beforehand, so the order of calls
 * decides which answer goes where.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CardView, MemoryOriginView, Page } from "@plenvaro/api";
import type { MemoryEntry } from "@plenvaro/knowledge";
import type { Lesson, LessonProposal } from "@plenvaro/learning";
import type { ResolvedSkill } from "@plenvaro/skills";
import { isStaleContradictoryHeading } from "../../src/memory/stale-heading.ts";
import { cards as cardsFeature } from "../../src/cards/feature.ts";
import { knowledge } from "../../src/knowledge/feature.ts";
import { learning } from "../../src/learning/feature.ts";
import {
  addModelSource,
  type Client,
  dataOf,
  type InProcessServer,
  type Person,
  startTestServer,
} from "../../src/testing/index.ts";
import { Chat } from "../assistant/chat-kit.ts";
import { cardAt, cardsOf, DAY_MS, decide, draftFor } from "../cards/card-kit.ts";
import { brandOf, calling, openMatter, say, settled, startWithModel, toolsForAll } from "../runs/run-kit.ts";

const RULE = "回信里不要用感叹号";
const OVERLAY = "/v1/skills/work-basics/overlay";

const lessonsAt = async (person: Client) => (await dataOf(person.get<Page<Lesson>>("/v1/lessons"))).items;
const skillAt = async (person: Client) => (await dataOf(person.get<ResolvedSkill>("/v1/skills/work-basics"))).markdown;
/**
 * Splitting at the rule leaves one part more than there are occurrences, so text without it gives
 * 0. The tests count because a doubled rule is as wrong as a missing one.
 */
const timesIn = (text: string, rule = RULE): number => text.split(rule).length - 1;
const waiting = (server: InProcessServer, kind = "skill_lesson") => cardsOf(server).list({ kind, state: ["pending"] });
const eventsOf = (server: InProcessServer, ...types: string[]) => brandOf(server).events.read({ types });

/**
 * Makes one complete correction: propose a draft, decide on it, let due work run, then wait for
 * the observer. Without the last wait a test could look for a lesson that is still being written.
 */
async function correct(server: InProcessServer, person: Person, decision: object, body = "您好！"): Promise<void> {
  const { id } = await cardsOf(server).propose(draftFor([person], { body }));
  await dataOf(decide(person, id, decision));
  await server.advance(0);
  await (await brandOf(server).use(learning)).observer.settled();
}

async function reject(server: InProcessServer, times: number, { person = server.owner, reason = RULE } = {}) {
  // The corrections run one after another, so that repeated reasons add hits to a lesson in a
  // known order.
  for (let n = 0; n < times; n += 1) await correct(server, person, { action: "reject", reason });
}

/**
 * Two equal rejections and one day are enough for a card. Exactly one must be waiting, so call
 * this before anything else can ask about a lesson.
 */
async function lessonCard(server: InProcessServer): Promise<string> {
  await reject(server, 2);
  await server.advance(DAY_MS);
  const [card, ...others] = waiting(server);
  assert.ok(card && others.length === 0);
  return card.id;
}

test("deferring a lesson changes nothing, rejecting it ends the asking, and reopening lifts that", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const id = await lessonCard(server);
  const undo = async () => {
    await dataOf(owner.post<CardView>(`/v1/approvals/${id}/undo`, {}));
    await server.advance(0);
  };
  const statuses = async () => (await lessonsAt(owner)).map(({ status }) => status);

  await dataOf(decide(owner, id, { action: "defer" }));
  assert.deepEqual(await statuses(), ["proposed"]);
  // Undo puts the card back to undecided, so the same card can be decided again below.
  await undo();
  // The decision names an option and also rejects. The lesson ends up ignored, so the rejection
  // wins over the chosen wording.
  await dataOf(decide(owner, id, { selected_option_id: "wording_1", action: "reject" }));
  assert.deepEqual(await statuses(), ["ignored"]);
  // Three more hits would be enough for a card, but an ignored lesson is not asked about again.
  await reject(server, 3);
  await server.advance(DAY_MS);
  assert.deepEqual(waiting(server), []);

  await undo();
  assert.deepEqual(await statuses(), ["proposed"]);
  await dataOf(decide(owner, id, { action: "approve_edited", edited_payload: { text: "少用感叹号" } }));
  const skill = await skillAt(owner);
  // Only the edited wording reaches the skill; the proposed one must not stand beside it.
  assert.deepEqual([timesIn(skill, "少用感叹号"), timesIn(skill)], [1, 0]);
  await server.advance(0);
  const types = eventsOf(server, "lesson.ignored", "skill.overlay.changed").map(({ type }) => type);
  assert.deepEqual(types, ["lesson.ignored", "skill.overlay.changed"]);
  assert.deepEqual(server.reports, []);
});

test("a rule that two people's work taught is promoted by an owner, and follows its memory entry", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const [mei, other] = [await server.addPerson(), await server.addBrand()];
  await dataOf(decide(owner, await lessonCard(server)));
  // One more character makes this another text, but it still contains `RULE`, so `timesIn` would
  // count it as well.
  const alike = `${RULE}了`;
  await reject(server, 3, { person: mei, reason: alike });
  const counts = await Promise.all([owner, mei, other].map(async (person) => (await lessonsAt(person)).length));
  // The owner sees two lessons, their own and Mei's; Mei sees only hers, and the other brand sees
  // none.
  assert.deepEqual(counts, [2, 1, 0]);
  // After a week there is still no card of either kind. Two more weeks, 21 days in all, bring the
  // promotion.
  await server.advance(7 * DAY_MS);
  assert.deepEqual([waiting(server), waiting(server, "skill_promotion")], [[], []]);
  await server.advance(14 * DAY_MS);
  const [card] = waiting(server, "skill_promotion");
  assert.ok(card);

  const { kind, payload } = card;
  // The same payload is addressed to Mei, to show that being asked isn't enough to promote.
  // Approving fails both alone and in a batch, which is a second way in, while rejecting is open
  // to her.
  const strayed = await cardsOf(server).propose(draftFor([mei], payload, { kind }));
  const entries = [{ id: strayed.id, decision_token: (await cardAt(mei, strayed.id)).decision_token ?? "" }];
  assert.equal((await decide(mei, strayed.id)).status, 403);
  await assert.rejects(cardsOf(server).decideBatch(entries, mei.person_id, { action: "approve" }), {
    code: "forbidden",
  });
  await dataOf(decide(mei, strayed.id, { action: "reject" }));

  await dataOf(decide(owner, card.id));
  const timesFor = (rule?: string) =>
    Promise.all([owner, mei, other].map(async (person) => timesIn(await skillAt(person), rule)));
  // The owner had already approved the rule personally and now also gets the shared one, yet the
  // skill shows it once. The other brand stays at 0.
  assert.deepEqual(await timesFor(), [1, 1, 0]);
  const layer = `/v1/memory?tier=department&scope_id=${owner.workspace_id}`;
  const [entry] = (await dataOf(mei.get<{ entries: MemoryEntry[] }>(layer))).entries;
  const path = `/v1/memory/${encodeURIComponent(entry?.id ?? "")}`;
  const origin = await dataOf(mei.get<MemoryOriginView>(`${path}/origin`));
  assert.deepEqual(origin, { kind: "lessons", approval_item_id: card.id, approved_by: owner.person_id });
  // Retiring with a replacement is refused with a conflict, but editing the body is accepted, and
  // both skills then show the new words.
  assert.equal((await owner.post(`${path}/retire`, { replacement: "少用感叹号" })).status, 409);
  await dataOf(owner.patch(path, { body: "少用感叹号" }));
  assert.deepEqual(await timesFor("少用感叹号"), [1, 1, 0]);

  // It is not asked about again, even once the lesson that it was named after is erased.
  await reject(server, 3, { person: await server.addPerson(), reason: alike });
  // Two hits pick out the owner's lesson: `lessonCard` rejects twice, and the others here were
  // taught three times.
  brandOf(server).openStore("learning.sqlite").exec("DELETE FROM learning_lessons WHERE hits = 2");
  await server.advance(DAY_MS);
  await server.advance(7 * DAY_MS);
  assert.deepEqual(waiting(server, "skill_promotion"), []);
  assert.deepEqual(server.reports, []);
});

test("a promotion carries the agreed words, and stands once for everybody", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const [mei, lin, kim] = [await server.addPerson(), await server.addPerson(), await server.addPerson()];
  const AGREED = "语气平和一些";
  await reject(server, 2, { person: mei });
  await server.advance(DAY_MS);
  const [lesson] = waiting(server);
  assert.match(lesson?.summary ?? "", /^同事 /);
  // The agreed words share nothing with `RULE`, so the later checks can tell which of the two was
  // promoted.
  await dataOf(decide(owner, lesson?.id ?? "", { action: "approve_edited", edited_payload: { text: AGREED } }));
  for (const person of [owner, lin]) await reject(server, 3, { person });
  const ops = [{ op: "append", section_id: "learned", body: AGREED, origin: "learned" }];
  // Lin and Kim write the agreed words into their own layers by hand. These copies could appear
  // beside the promoted rule.
  for (const person of [lin, kim]) await dataOf(person.put(OVERLAY, { ops, base_version: "1.0.0", version: 1 }));
  // Kim's layer is archived and handed to Lin, so that Lin can adopt it after the promotion and
  // bring in one more copy.
  const leaving = { personal_layer: "archive", handover_to: lin.person_id };
  await dataOf(owner.post(`/v1/org/members/${kim.person_id}/offboard`, leaving));
  await server.advance(DAY_MS);
  await server.advance(21 * DAY_MS);

  const promotions = waiting(server, "skill_promotion");
  // The owner and Lin taught the original wording, but the card proposes what was agreed when
  // Mei's lesson was approved.
  assert.partialDeepStrictEqual(promotions, [{ payload: { proposed_text: AGREED } }]);
  await dataOf(decide(owner, promotions[0]?.id ?? ""));
  await dataOf(lin.post("/v1/skills/work-basics/adopt", { owner: kim.person_id }));
  for (const person of [owner, mei, lin]) assert.equal(timesIn(await skillAt(person), AGREED), 1);
});

test("a rule goes into no policy that the brand added, and brings back no heading that it removed", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const save = (op: object) =>
    dataOf(owner.put(OVERLAY, { tier: "company", ops: [op], base_version: "1.0.0", version: 1 }));
  // This section talks about exclamation marks in replies too, so choosing a place by similar
  // words alone would pick it.
  await save({ op: "append", section_id: "own", heading: "回信政策", body: "回信里不要用网络用语，感叹号随意。" });
  const id = await lessonCard(server);
  const { section_id, heading } = cardsOf(server).require(id).payload as LessonProposal;
  assert.notEqual(section_id, "own");

  await dataOf(decide(owner, id));
  // The section is removed after the rule went into it. The rule must survive, once, without
  // bringing the removed heading back.
  await save({ op: "remove", section_id });
  const skill = await skillAt(owner);
  assert.deepEqual([timesIn(skill), timesIn(skill, `## ${heading}`)], [1, 0]);
});

test("a late reason, a chosen boundary and a sorted mail teach too; an erased customer's lesson goes", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const [cards, module] = [cardsOf(server), await brandOf(server).use(learning)];
  const draft = await cards.propose(draftFor([owner], { body: "您好！" }));
  // "不要" is just the name of the button and teaches nothing. The reason added afterwards is what
  // becomes the lesson.
  await dataOf(decide(owner, draft.id, { action: "reject", reason: "不要" }));
  await server.advance(0);
  await server.inside
    .shared(cardsFeature)
    .txn.approvals.annotate(draft.id, owner.person_id, { reason: "别给 Ann@example.com 打折" });
  const policy = { kind: "policy_change", title: "退货运费谁出", options: [{ id: "us", label: "我们出" }] };
  await dataOf(decide(owner, (await cards.propose(draftFor([owner], {}, policy))).id, { selected_option_id: "us" }));
  const mail = { id: "c", message_id: "m", field: "kind", remembered: false, sender_domain: "shop.test", to: "spam" };
  module.observer.onTriageCorrected({ ...mail, by: owner.person_id, at: server.now() });
  await server.advance(0);
  await module.observer.settled();

  // Times are compared as strings here, and "9999" sorts after the timestamp of any earlier year,
  // which leaves the period open at its end.
  const period = { from: server.now(), to: "9999" };
  const reviewed = () => module.desk.forReview(owner, period).map(({ text }) => text as string);
  const kept = ["来自 `shop.test` 的邮件归到 `spam`", "退货运费谁出：我们出"];
  assert.deepEqual(reviewed().sort(), ["别给 Ann@example.com 打折", ...kept]);
  // The address is given in lower case while the lesson has "Ann@…", so case must not matter. One
  // lesson goes, and the two that don't name her stay.
  assert.equal(await module.forget("ann@example.com"), 1);
  assert.deepEqual(reviewed().sort(), kept);
  assert.deepEqual(server.reports, []);
});

test("a model drops, rewords or leaves what a card taught", async (t) => {
  // The answers are used in order, one for each reason below. The first drops its lesson, the next
  // two give the same words and so make one lesson with two hits. "不知道" is no verdict, so the last
  // reason is kept as the person wrote it.
  const verdicts = [{ keep: false }, { keep: true, text: RULE }, { keep: true, text: RULE }];
  const { server, owner } = await startWithModel(t, [
    ...verdicts.map((verdict) => ({ text: JSON.stringify(verdict) })),
    { text: "不知道" },
  ]);
  for (const reason of ["这位客户我来回", "感叹号太多啦", "别那么激动", "落款写客服组"])
    await reject(server, 1, { reason });
  assert.deepEqual(
    (await lessonsAt(owner)).map(({ text, hits }) => [text, hits]),
    [
      [RULE, 2],
      ["落款写客服组", 1],
    ],
  );
});

test("the night words deletions as rules, and stops at the model's first failure", async (t) => {
  const server = await startTestServer(t);
  // The edit removes three sentences, and each deletion becomes a lesson of its own to be worded.
  const edit = { action: "approve_edited", edited_payload: { body: "包裹已经发出。" } };
  for (let n = 0; n < 3; n += 1) {
    await correct(server, server.owner, edit, "包裹已经发出。给您添麻烦了。感谢耐心等待。祝您生活愉快。");
  }
  // The model is added after the corrections, so they use up none of its answers and the night
  // gets both.
  await addModelSource(t, server.owner, {
    answers: [{ text: "规矩：没出错就别道歉。" }, { status: 400, message: "refused" }],
  });
  await (await brandOf(server).use(learning)).runDaily(server.now());
  const events = eventsOf(server, "lesson.refine_planned", "lesson.refined", "lesson.refine_stopped");
  // Three calls are planned, the first succeeds and the second is refused. That leaves two,
  // because the refused one counts as still open and the third is never tried.
  assert.partialDeepStrictEqual(
    events.map(({ payload }) => payload),
    [{ calls: 3 }, { by: "model" }, { left: 2 }],
  );
  const titles = waiting(server).map(({ title }) => title);
  // The title shows the model's sentence without its "规矩：" prefix and without the full stop.
  assert.ok(titles.includes("以后都照这条做吗：「没出错就别道歉」"), titles.join());
});

test("a lesson that is only a button's name is swept with its card", async (t) => {
  const server = await startTestServer(t);
  const id = await lessonCard(server);
  // The text is changed under a card that is already waiting, so the sweep has to close both: the
  // lesson becomes refuted and the card expires.
  brandOf(server).openStore("learning.sqlite").exec("UPDATE learning_lessons SET text = '不要'");
  await (await brandOf(server).use(learning)).runDaily(server.now());
  await server.advance(0);
  assert.equal(cardsOf(server).require(id).state, "expired");
  assert.deepEqual(
    (await lessonsAt(server.owner)).map(({ status }) => status),
    ["refuted"],
  );
  assert.deepEqual(eventsOf(server, "lesson.swept")[0]?.payload, { lessons: 1, cards: 1, reason: "button_only" });
});

test("a tool that keeps failing in a run becomes a lesson", async (t) => {
  const flaky = {
    name: "flaky",
    install: async () => undefined,
    ...toolsForAll({ get_stock: () => Promise.reject(new Error("down")) }),
  };
  // Each call has another `sku`, so the failures must be counted by tool and not by equal
  // arguments. Together they make one lesson with one hit.
  const calls = [1, 2, 3].map((sku) => calling("get_stock", { sku }));
  const { owner } = await startWithModel(t, [...calls, { text: "查不到。" }], [flaky]);
  await settled(owner, (await openMatter(owner, "看看库存")).id);
  assert.partialDeepStrictEqual(await lessonsAt(owner), [{ signal: "tool_retry", hits: 1 }]);
});

test("what a person says to steer their run is a lesson, and the brief is none", async (t) => {
  // The first promise tells the test that the tool is running, and the second keeps it running.
  // Between the two, the person's words are sure to reach an unfinished run.
  const [called, steered] = [Promise.withResolvers<void>(), Promise.withResolvers<{ status: "ok"; data: number }>()];
  const get_stock = () => {
    called.resolve();
    return steered.promise;
  };
  const slow = { name: "slow", install: async () => undefined, ...toolsForAll({ get_stock }) };
  const { owner } = await startWithModel(t, [calling("get_stock"), { text: "好了。" }], [slow]);
  const { id } = await openMatter(owner, "看看库存");
  await called.promise;
  // Sent only after `called` and before `steered` resolves; at any later time the run might be
  // over, and the words wouldn't steer it.
  await say(owner, id, "库存按仓库分开列");
  steered.resolve({ status: "ok", data: 3 });
  await settled(owner, id);
  const lessons = await lessonsAt(owner);
  // The brief "看看库存" was also said by the person, but it started the run and so isn't in the list.
  assert.deepEqual(
    lessons.map(({ signal, text }) => [signal, text]),
    [["redirect", "库存按仓库分开列"]],
  );
});

test("a leaver's lessons go the way of their own layer", async (t) => {
  const server = await startTestServer(t);
  const mei = await server.addPerson();
  await reject(server, 1, { person: mei });
  await dataOf(
    server.owner.post(`/v1/org/members/${mei.person_id}/offboard`, {
      personal_layer: "erase",
    }),
  );
  // The owner can see a colleague's lessons, as the promotion test shows, so an empty list means
  // that the lesson is gone and not just hidden.
  assert.deepEqual(await lessonsAt(server.owner), []);
});

test("a knowledge card writes its statement as the person left it, once", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const edited = { action: "approve_edited", edited_payload: { statement: "仓库在宁波" } };
  // All three cards propose the same statement. Only the edited approval may write one, in the
  // edited words; the other two decisions turn it down.
  for (const decision of [edited, { selected_option_id: "not_knowledge" }, { action: "reject" }]) {
    const { id } = await cardsOf(server).propose(
      draftFor([owner], { statement: "仓库在杭州" }, { kind: "knowledge_update" }),
    );
    await dataOf(decide(owner, id, decision));
    // The card is followed by hand, and due work runs once more after the loop. The single fact at
    // the end shows that this adds no second copy.
    await (await brandOf(server).use(learning)).followCard(id);
  }
  await server.advance(0);
  const facts = (await brandOf(server).use(knowledge)).store.listUnchecked({});
  assert.deepEqual(
    facts.map(({ statement, status }) => [statement, status]),
    [["仓库在宁波", "active"]],
  );
});

test("the assistant's memory is distilled, and only its own person reads the words that it came from", async (t) => {
  // The first answer is the reply in the chat, and the second is the memory distilled from it.
  const { server, owner } = await startWithModel(t, [{ text: "好。" }, { text: '{"keep":true,"text":"落款用 Mia"}' }]);
  const turn = await (await Chat.open(owner)).say("记住：回信的落款就用 Mia");
  const [memory] = turn.all("remembered")[0]?.memories ?? [];
  assert.equal(memory?.text, "落款用 Mia");
  const pathOf = (id: string) => `/v1/memory/${encodeURIComponent(id)}`;
  // The origin quotes the person's whole sentence, not the distilled text, which is why access to
  // it is narrower than to the memory.
  assert.deepEqual(await dataOf(owner.get(`${pathOf(memory.id)}/origin`)), {
    kind: "assistant_message",
    href: "/assistant",
    quote: "记住：回信的落款就用 Mia",
  });
  const moved = owner.post<{ promoted: MemoryEntry }>(`${pathOf(memory.id)}/promote`, { to_tier: "company" });
  const [path, mei] = [pathOf((await dataOf(moved)).promoted.id), await server.addPerson()];
  // After the move to the company tier a colleague may read the memory itself, but still not the
  // private message behind it.
  assert.deepEqual([(await mei.get(path)).status, (await mei.get(`${path}/origin`)).status], [200, 403]);
});

test("a memory that is reworded to its opposite loses its old heading", async (t) => {
  const { owner } = await startTestServer(t);
  const entry = { tier: "company", heading: "没有线下门店", body: "只在网上卖" };
  const { id } = await dataOf(owner.post<MemoryEntry>("/v1/memory", entry));
  const headingAfter = async (body: string) =>
    (await dataOf(owner.patch<MemoryEntry>(`/v1/memory/${encodeURIComponent(id)}`, { body }))).heading;
  // The elements are awaited from left to right, so the second edit builds on the first. Selling
  // on the official site doesn't contradict "没有线下门店", but a shop in Shanghai does, and the body
  // then becomes the heading.
  assert.deepEqual(
    [await headingAfter("只在官网卖"), await headingAfter("上海有门店")],
    ["没有线下门店", "上海有门店"],
  );
});

test("a heading is stale where it says the opposite of its body", () => {
  // A heading is stale when just one side negates the shared subject: "没有线下门店" against "有一家门店" is,
  // but against "没有门店" it isn't. An empty heading over a filled body counts as stale too. `\\n`
  // here is a backslash and the letter n, not a line break.
  const cases: [string, string, boolean][] = [
    ["没有线下门店", "上海有一家门店", true],
    ["支持退货", "定制款\\n不支持退货", true],
    ["没有线下门店", "目前没有门店", false],
    ["门店", "上海有一家", false],
    ["", "上海有一家", true],
    ["\\n", "", false],
  ];
  for (const [heading, body, isStale] of cases) assert.equal(isStaleContradictoryHeading(heading, body), isStale, body);
});
