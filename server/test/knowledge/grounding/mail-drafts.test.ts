/*
 * Sends real mails into a test mailbox and follows the drafts that the scripted model writes for
 * them. A draft may end with a line that names its sources and a line that lists what it lacks;
 * both are cut from the text, the first becoming citations and the second gaps with a question
 * card. An answer to a gap leads to a rewrite of the drafts that wait for it, while the fact
 * itself enters the library only by approval. The later tests cover edits, rules' drafts and
 * lessons taught through feedback. Queued model answers are used in order throughout.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { sampleMail } from "@plenvaro/channels/testing";
import type { JsonObject } from "@plenvaro/contracts";
import { recordOf } from "@plenvaro/contracts/lenient";
import { draftGroundingOf } from "@plenvaro/contracts/text";
import type { FactCard, KnowledgeGap } from "@plenvaro/knowledge";
import { connectMailbox, dataOf, givePosition, type Person, until } from "@plenvaro/server/testing";
import type { ScriptEntry } from "@quorvane-ai/kiv-llm-client/testing";
import { gapQuestions } from "../../../src/knowledge/gaps/feature.ts";
import { profile } from "../../../src/onboarding/profile/feature.ts";
import { startInbox } from "../../mail/inbox/inbox-kit.ts";
import {
  approve,
  cardOf,
  cardsOf,
  NEEDS_DOVECOT,
  sharedMailWorld,
  startDesk,
  takeInMail,
} from "../../mail/mail-kit.ts";
import { brandOf, calling, promptOf } from "../../runs/run-kit.ts";
import { importSheet, openCards, statements, workbookOf } from "../import-kit.ts";

const world = sharedMailWorld();
/**
 * Each draft takes two model turns: the tool call that writes it, and this closing text.
 */
const DONE = { text: "草稿在卡上。" };
/**
 * Promises a check and states no fact, so a draft can consist of it alone while the answer is
 * lacking.
 */
const HOLDING = "Hi Ann, thank you for writing. I will check that for you.";

async function start(t: TestContext) {
  const desk = await startDesk(t, { answers: [] });
  const { server, owner, model } = desk;
  const mailbox = await connectMailbox(owner, world());
  let count = 0;
  /** A customer writes, and the model drafts. Gives the draft's card. */
  async function mail(text: string, draft: ScriptEntry) {
    // Remembers the cards that exist before the mail, since the new draft is recognised only by
    // not being among them.
    const before = new Set(cardsOf(server, "outbound_draft").map(({ id }) => id));
    model.answers.push(draft, DONE);
    count += 1;
    // The counter gives every mail its own sender, subject and message id, so that two mails in
    // one test don't look like one conversation.
    const from = `ann${count}@customer.example`;
    await mailbox.deliver(
      sampleMail({
        from,
        to: mailbox.address,
        subject: `Lamp ${count}`,
        messageId: `<${count}@customer.example>`,
        text,
      }),
    );
    await takeInMail(server);
    return cardsOf(server, "outbound_draft").find(({ id }) => !before.has(id)) ?? assert.fail("No draft");
  }
  return { ...desk, mail };
}

const drafting = (body: string) => calling("draft_reply", { body });
/**
 * Reads the text step by step from a payload of unknown shape, so that cards can be compared
 * without casting.
 */
const textOn = ({ payload }: { payload: unknown }) => recordOf(recordOf(payload).body).text;
const openGaps = async (person: Person) =>
  (await dataOf(person.get<{ items: KnowledgeGap[] }>("/v1/knowledge/gaps"))).items;

test("a sheet's answer reaches the draft to a customer, whose card names it as a source", NEEDS_DOVECOT, async (t) => {
  const { server, owner, mail } = await start(t);
  const rows = [
    ["问题", "答案"],
    ["保修多久？", "两年"],
    ["防水吗？", ""],
    ["多重？", "1.5 kg"],
  ];
  await importSheet(server, owner, "faq.xlsx", await workbookOf(rows));
  assert.equal((await statements(owner)).length, 2);

  const card = await mail("你好，请问保修多久？", (call) => {
    // Takes the source's number from the prompt instead of assuming one. K99 was never offered, so
    // it must vanish and leave a single source.
    const tag = /\[(K\d+)\] 问：保修多久？ 答：两年/.exec(promptOf(call))?.[1];
    return drafting(`你好，保修期是两年。\n\n**依据**：${tag}、K99`);
  });
  assert.equal(textOn(card), "你好，保修期是两年。");
  const [source, ...more] = draftGroundingOf(card.payload)?.sources ?? [];
  assert.deepEqual([source?.text, more], ["问：保修多久？\n答：两年", []]);
  // The same fact has to appear in three places: the draft's sources, the card's citations and the
  // fact's own usage count, which is 1 for it and 0 for the rest.
  assert.deepEqual(card.evidence.citations, [{ fact_card_id: source?.id }]);
  const { items } = await dataOf(owner.get<{ items: FactCard[] }>("/v1/knowledge/cards"));
  assert.deepEqual(
    items.filter(({ usage }) => usage.cited > 0).map(({ id, usage }) => [id, usage.cited]),
    [[source?.id, 1]],
  );
});

test(
  "a missing fact is asked once, and its answer has each waiting reply written again once",
  NEEDS_DOVECOT,
  async (t) => {
    const { server, owner, model, mail } = await start(t);
    const lacking = drafting(`${HOLDING}\n缺资料：保修期`);
    const drafts = [
      await mail("Hello. How long is the warranty?", lacking),
      await mail("Is there a warranty?", lacking),
    ];
    assert.deepEqual(drafts.map(textOn), [HOLDING, HOLDING]);
    // Two mails worded differently lack the same fact, which gives one gap with two waiting
    // drafts. Its question quotes the first mail's sentence and not the second's.
    const [gap, ...more] = await openGaps(owner);
    assert.deepEqual(
      [gap?.question, gap?.waiting?.length, more],
      ["保修期（来信原话：How long is the warranty?）", 2, []],
    );
    const questionStates = () => cardsOf(server, "knowledge_question").map(({ state }) => state);
    assert.deepEqual(questionStates(), ["pending"]);

    const rewritten: ScriptEntry = (call) => {
      const tag = /\[(K\d+)\] 保修期：两年/.exec(promptOf(call))?.[1];
      return { text: `Hi Ann, it is covered for two years.\nSources: ${tag}` };
    };
    // One rewrite for each of the two drafts. Queued before the answer is posted, because the
    // answer is what sets the rewriting off.
    model.answers.push(rewritten, rewritten);
    const answer = () =>
      owner.post<{ approval_item_id: string }>(`/v1/knowledge/gaps/${gap?.id}/answer`, { answer: "两年" });
    const { approval_item_id } = await dataOf(answer());
    assert.equal((await answer()).status, 400);
    // Runs a pass on top of the rewriting that the answer started. Each card's revision must still
    // have gone up by one, so no draft is written twice.
    await (await brandOf(server).use(gapQuestions)).pass(t.signal);
    assert.deepEqual(questionStates(), ["withdrawn"]);
    for (const { id, revision } of drafts) {
      const card = brandOf(server).cards.require(id);
      assert.deepEqual([card.revision, textOn(card)], [revision + 1, "Hi Ann, it is covered for two years."]);
      assert.equal(draftGroundingOf(card.payload)?.sources[0]?.text, "保修期：两年");
    }

    const line = async () => (await dataOf(owner.get<{ line: string }>(`/v1/knowledge/asks/${gap?.id}`))).line;
    assert.match(await line(), /答了$/);
    // The drafts already use the answer, but the library stays empty until the knowledge card is
    // approved.
    assert.deepEqual(await statements(owner), []);
    await approve(owner, approval_item_id);
    await until(async () => (await statements(owner)).length > 0);
    assert.match(await line(), /答了，已进知识库$/);
    await mail("What is the warranty?", (call) =>
      drafting(promptOf(call).includes("问：保修期 答：两年") ? HOLDING : ""),
    );
  },
);

test("the question card takes answers, comes back for the rest, and can be declined", NEEDS_DOVECOT, async (t) => {
  const { server, owner, model, mail } = await start(t);
  const draft = await mail("Hello", drafting(`${HOLDING}\n缺资料：这个订单的运单号、材质`));
  const waiting = () => cardsOf(server, "knowledge_question").find(({ state }) => state === "pending");
  const first = waiting() ?? assert.fail();
  // A question without a fixed name is keyed by "ask:" and its own text. The common ones have
  // short keys, as material, warranty and shipping below.
  const answers = { "ask:这个订单的运单号": "SF100" };
  await approve(owner, first.id, { action: "approve_edited", edited_payload: { ...recordOf(first.payload), answers } });
  // The remaining question comes on a new card after the approval has been processed, so the test
  // polls for it.
  const second = await until(() => waiting() ?? false);
  assert.equal(second.title, "回信还缺：材质");
  // A waybill number concerns one order only, so answering it proposes nothing for the library.
  assert.deepEqual(cardsOf(server, "knowledge_update"), []);

  // Declining the last open question settles everything the draft waits for and starts the
  // rewrite, so the model's text has to be queued first.
  model.answers.push({ text: "Hi Ann, the number is SF100." });
  const { decision_token } = await cardOf(owner, second.id);
  await dataOf(owner.post(`/v1/approvals/${second.id}/decide`, { action: "reject", decision_token, reason: "不知道" }));
  await server.waitForEvent("knowledge.draft.redrafted");
  // The declined item is kept on the draft, and its gap is closed as well, so it isn't asked
  // again.
  assert.deepEqual(draftGroundingOf(brandOf(server).cards.require(draft.id).payload)?.declined, ["材质"]);
  assert.deepEqual(await openGaps(owner), []);
});

test(
  "a question card's answers are taken together, and one that is refused is asked again",
  NEEDS_DOVECOT,
  async (t) => {
    const { server, owner, mail } = await start(t);
    await mail("Hello", drafting(`${HOLDING}\n缺资料：材质、保修期、运费`));
    const titles = () => cardsOf(server, "knowledge_question").map(({ title }) => title);
    // Approves the open question card with the given answers and waits until another question card
    // exists. It suits only answers that leave something unanswered; a complete set would bring no
    // new card and the wait would not end well.
    async function approveWith(answers: JsonObject) {
      const before = titles().length;
      const { id, payload } = openCards(server, "knowledge_question")[0] ?? assert.fail();
      await approve(owner, id, { action: "approve_edited", edited_payload: { ...recordOf(payload), answers } });
      await until(() => titles().length > before);
    }
    // The control character is refused as an answer, while the warranty and shipping are taken
    // from the same card and give two knowledge cards. The blank answer in the next call has the
    // material asked for once more.
    await approveWith({ material: "\u0001", warranty: "两年", shipping: "包邮" });
    await approveWith({ material: " " });
    // Sorted because the listing order doesn't matter here. The count does: one card with all
    // three questions and two for the material alone.
    assert.deepEqual(titles().sort(), ["回信还缺：材质", "回信还缺：材质", "回信还缺：材质、保修期、运费"]);
    assert.equal(openCards(server, "knowledge_update").length, 2);
  },
);

test("a redraft that fails is tried again, for the person whose draft it is", NEEDS_DOVECOT, async (t) => {
  const { server, owner, model, mail } = await start(t);
  const brand = brandOf(server);
  const draft = await mail("Hello", drafting(`${HOLDING}\n缺资料：这个订单的运单号`));
  // From now on the role's first holder is somebody else.
  const other = await givePosition(server, await server.addPerson(), "customer-care");
  const { assignments } = server.inside.roles;
  const held = assignments.listByWorkspace(brand.id);
  const theirs = held.filter(({ person_id }) => person_id === other.person_id);
  // Puts the other holder first and keeps everybody once, since the set drops the repeated
  // entries. A rewrite that simply took the first holder of the role would now act for the wrong
  // person.
  t.mock.method(assignments, "listByWorkspace", () => [...new Set([...theirs, ...held])]);

  // The first text only says that nothing is lacking and contains no reply, so that attempt fails.
  // The second is left for the retry, which is why two passes follow, and the revision goes up
  // once.
  model.answers.push({ text: "缺资料：无" }, { text: "Hi Ann, the number is SF100." });
  await dataOf(owner.post(`/v1/knowledge/gaps/${(await openGaps(owner))[0]?.id}/answer`, { answer: "SF100" }));
  const questions = await brand.use(gapQuestions);
  await questions.pass(t.signal);
  await questions.pass(t.signal);
  const card = brand.cards.require(draft.id);
  assert.deepEqual([card.revision, textOn(card)], [draft.revision + 1, "Hi Ann, the number is SF100."]);
  assert.equal((await server.waitForEvent("card.revised")).actor.id, owner.person_id);
});

test("a person's edit of a draft counts against the facts that it cited", NEEDS_DOVECOT, async (t) => {
  const { server, owner, mail } = await start(t);
  await importSheet(server, owner, "faq.csv", "问题,答案\n保修多久？,两年");
  const { id, payload } = await mail("Hello", drafting(`${HOLDING}\n依据：K1`));
  // Changes only the text and carries over the other fields of the body and the payload, so the
  // edit is the sole difference from the draft.
  const body = { ...recordOf(recordOf(payload).body), text: "Hi Ann, thank you." };
  await approve(owner, id, { action: "approve_edited", edited_payload: { ...recordOf(payload), body } });
  await until(async () => (await dataOf(owner.get<{ stale: number }>("/v1/knowledge/health"))).stale === 1);
});

test(
  "a rule's draft and the assistant's rest on the facts too, and ask for what they lack",
  NEEDS_DOVECOT,
  async (t) => {
    const written = `${HOLDING}\n依据：K1\n缺资料：公司地址`;
    // Answers every call that has no queued entry. The rule's draft is recognised by wording in
    // its prompt and gets plain text, while other calls get the same text as JSON, so both ways
    // must read the source and lacking lines.
    const otherwise: ScriptEntry = (call) => ({
      text: promptOf(call).includes("起草回信，用来信的语言，照") ? written : JSON.stringify({ reply: written }),
    });
    const { server, owner, receive } = await startInbox(t, world(), { script: { otherwise } });
    await importSheet(server, owner, "faq.csv", "问题,答案\n保修多久？,两年");
    const when = { conditions: [{ type: "subject_has", value: "invoice" }] };
    await dataOf(owner.post("/v1/message-rules", { when, actions: [{ type: "draft" }] }));
    // This subject matches the rule, which drafts on its own. The next mail doesn't match and is
    // handed to the assistant by request, giving one draft by each way.
    await receive({ subject: "Our invoice" });
    const { id } = await receive({ subject: "Lamps", from: "bo@b.example" });
    await dataOf(owner.post(`/v1/messages/${id}/hand`, { position_id: "assistant" }));
    // Both drafts lack the address and share one gap, so two waiting entries mean that both are
    // finished.
    await until(async () => (await openGaps(owner))[0]?.waiting?.length === 2);
    const grounded = [HOLDING, "问：保修多久？\n答：两年"];
    assert.deepEqual(
      cardsOf(server, "outbound_draft").map((card) => [textOn(card), draftGroundingOf(card.payload)?.sources[0]?.text]),
      [grounded, grounded],
    );

    await dataOf(owner.patch("/v1/onboarding/profile", { legal_name: "Lamp Ltd" }));
    await dataOf(owner.post(`/v1/knowledge/gaps/${(await openGaps(owner))[0]?.id}/answer`, { answer: "1 Lamp Road" }));
    // The postal address belongs to the company profile, so the answer is written there directly
    // and no knowledge card is raised for approval.
    assert.equal(server.inside.shared(profile).of(owner.workspace_id).companyFacts().postal_address, "1 Lamp Road");
    assert.deepEqual(cardsOf(server, "knowledge_update"), []);
  },
);

test(
  "a taught rule reaches later drafts, is retired by a rewrite and promoted by an approval",
  NEEDS_DOVECOT,
  async (t) => {
    const { owner, model, mail } = await start(t);
    // Gives feedback on a draft. The model's rewrite ends with a "taught:" line whose JSON carries
    // the lesson and its scope, and the scope decides whether later drafts see it.
    async function teach(card_id: string, scope: string, lesson: string) {
      model.answers.push({ text: `${HOLDING} Bye.\ntaught: ${JSON.stringify({ scope, lesson })}` });
      await dataOf(owner.post(`/v1/approvals/${card_id}/revise`, { feedback: lesson }));
    }
    // Holds the prompt of the latest draft. Each check on it therefore has to come after the mail
    // it concerns and before the next one.
    let prompt = "";
    const watched: ScriptEntry = (call) => {
      prompt = promptOf(call);
      return drafting(HOLDING);
    };
    await teach((await mail("Hello", watched)).id, "single_reply", "叫她安安");
    await teach((await mail("Hello again", watched)).id, "similar_cases", "结尾说再见");
    // The first lesson was for a single reply, so the second mail's prompt must not contain it.
    assert.doesNotMatch(prompt, /叫她安安/);
    // This draft was written with the earlier lesson in its prompt, still marked as provisional.
    // Teaching a contrary one on it retires the earlier lesson instead of keeping both.
    await teach((await mail("Good day", watched)).id, "similar_cases", "结尾不要客套");
    assert.match(prompt, /暂存.*结尾说再见/);
    assert.deepEqual(await statements(owner, "retired"), ["结尾说再见"]);

    // Approving a draft written under the provisional lesson makes it an active statement.
    await approve(owner, (await mail("Good evening", watched)).id);
    await until(async () => (await statements(owner)).includes("结尾不要客套"));
    await mail("Good night", watched);
    assert.match(prompt, /- 结尾不要客套/);
    // The promoted lesson appears as a plain rule. It must no longer be marked provisional, nor be
    // listed among the numbered sources, where a draft could cite it.
    assert.doesNotMatch(prompt, /暂存|\] 结尾/);
  },
);
