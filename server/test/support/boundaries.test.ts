/*
 * Covers the business questions that only the merchant can settle, such as how long a refund is
 * possible. A run that needs a missing answer raises a policy_change card. The owner answers it
 * there, or directly over HTTP, and the statement then stands in the prompts of that brand's later
 * runs. The tests follow this path from the mail to the staged refund, and check which answers
 * count, that a question isn't asked twice, and that nothing reaches another brand. The last one
 * does the same for a reworded support rule.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { SupportBoundaryView } from "@plenvaro/api/routes/support/boundaries";
import { sampleMail } from "@plenvaro/channels/testing";
import type { JsonObject } from "@plenvaro/contracts";
import { recordOf } from "@plenvaro/contracts/lenient";
import { SUPPORT_BOUNDARIES } from "@plenvaro/support-core/packs";
import type { ModelCall, ServerAnswer } from "@quorvane-ai/kiv-llm-client/testing";
import { supportBoundaries } from "../../src/support/boundaries/feature.ts";
import {
  type Client,
  connectMailbox,
  dataOf,
  givePosition,
  type InProcessServer,
  startTestServer,
} from "../../src/testing/index.ts";
import { cardOf, cardsOf, NEEDS_DOVECOT, REPLY, sharedMailWorld, startDesk, takeInMail } from "../mail/mail-kit.ts";
import { brandOf, calling, openMatter, promptOf, settled, shop, startWithModel } from "../runs/run-kit.ts";

const world = sharedMailWorld();
const REFUND_WINDOW = "policy.refund_window";

function questionsOf(server: InProcessServer, boundary_id: string) {
  return cardsOf(server, "policy_change").filter(({ payload }) => recordOf(payload).boundary_id === boundary_id);
}

/**
 * Fetches a fresh decision token each time. The decision is spread last, so it can replace the
 * default action, and the status is returned so that refusals can be checked too.
 */
async function decide(server: InProcessServer, id: string, decision: JsonObject): Promise<number> {
  const { decision_token } = await cardOf(server.owner, id);
  const answer = server.owner.post(`/v1/approvals/${id}/decide`, { action: "approve", decision_token, ...decision });
  return (await answer).status;
}

test(
  "two refund mails ask the merchant once, and the answer lets the next refund through",
  NEEDS_DOVECOT,
  async (t) => {
    const prompts: string[] = [];
    /** Each run reads the order, asks for a refund, and drafts a reply. */
    const refunding = (call: ModelCall): ServerAnswer => {
      // A request without tools doesn't come from the agent's loop and gets a neutral answer,
      // which isn't counted among the prompts.
      if (!call.body.tools) return { text: "{}" };
      prompts.push(promptOf(call));
      // The tool results so far tell the step: none leads to get_order, one to stage_refund, two
      // to draft_reply, and more to the closing words. With no state of its own, the function
      // serves any number of runs.
      const called = (call.body.messages as { role: string }[]).filter(({ role }) => role === "tool").length;
      const steps = [
        calling("get_order"),
        calling("stage_refund", { amount: 60 }),
        calling("draft_reply", { body: REPLY }),
      ];
      return steps[called] ?? { text: "好了。" };
    };
    const answers = Array.from({ length: 80 }, () => refunding);
    const { server, owner } = await startDesk(t, { answers, features: [shop] });
    const mailbox = await connectMailbox(owner, world());
    const write = async (from: string) => {
      const mail = { from, subject: "Refund", text: "I want my money back for the lamp." };
      await mailbox.deliver(sampleMail({ to: mailbox.address, date: server.now(), ...mail }));
      await takeInMail(server);
    };
    await write("ann@customer.example");
    await write("bob@customer.example");
    const [question, ...more] = questionsOf(server, REFUND_WINDOW);
    assert.ok(question);
    // Two customers, one question, and no refund staged as long as it is open.
    assert.deepEqual([more, cardsOf(server, "staged_change")], [[], []]);
    // The run learns from the tool's result that the policy has no answer yet, and can go on to
    // draft its reply.
    assert.ok(prompts.at(-1)?.includes("policy_unanswered"));

    const blank = { action: "approve_edited", edited_payload: { ...recordOf(question.payload), answer: " \n" } };
    // Approving without an answer, with blanks only, or with an option that doesn't exist is
    // refused each time.
    for (const noAnswer of [{}, blank, { selected_option_id: "days_9" }] as JsonObject[]) {
      assert.equal(await decide(server, question.id, noAnswer), 400);
    }
    const { decision_token } = await cardOf(owner, question.id);
    // A batch entry has no room for an answer, so this kind of card can't be approved that way. It
    // must stay pending.
    const batch = { action: "approve", entries: [{ id: question.id, decision_token }] };
    assert.equal((await owner.post("/v1/approvals/decide-batch", batch)).status, 400);
    assert.equal((await cardOf(owner, question.id)).state, "pending");

    assert.equal(await decide(server, question.id, { selected_option_id: "days_30" }), 200);
    // The answer has to be stored, not just remembered by the process.
    await server.restart();
    await write("cara@customer.example");
    const block = /商户已确认的业务边界（.*\n- 退款\/退货窗口：30 天/;
    assert.match(prompts.at(-1) ?? "", block);
    // The third mail raises no new question, and its refund is now staged.
    assert.deepEqual([questionsOf(server, REFUND_WINDOW).length, cardsOf(server, "staged_change").length], [1, 1]);

    const elsewhere = await givePosition(server, await server.addBrand(), "customer-care");
    await settled(elsewhere, (await openMatter(elsewhere, "看看来信")).id);
    // Makes sure that this really is a support prompt. Without that, the missing block below would
    // prove nothing.
    assert.match(prompts.at(-1) ?? "", /回复草稿的要求：/);
    assert.doesNotMatch(prompts.at(-1) ?? "", block);
    assert.deepEqual(server.reports, []);
  },
);

test("a merchant's own words count, and a refused question may be asked again", async (t) => {
  const server = await startTestServer(t);
  const boundaries = await brandOf(server).use(supportBoundaries);
  const boundary = SUPPORT_BOUNDARIES.find(({ id }) => id === "policy.goodwill") ?? assert.fail();
  // Two requests at the same moment must share one card.
  const [first, same] = await Promise.all([boundaries.ask(boundary, {}), boundaries.ask(boundary, {})]);
  assert.ok(first && first.id === same?.id);
  assert.equal(await decide(server, first.id, { action: "reject" }), 200);
  const again = await boundaries.ask(boundary, {});
  // A rejection settles nothing, so asking again makes a new card instead of returning the old
  // one.
  assert.ok(again && again.id !== first.id);
  assert.deepEqual(boundaries.answered(), []);

  // The blanks around the answer are trimmed, and the line break inside it stays.
  const edited_payload = { ...recordOf(again.payload), answer: " 看情况，\n先问我 " } as JsonObject;
  assert.equal(await decide(server, again.id, { action: "approve_edited", edited_payload }), 200);
  assert.partialDeepStrictEqual(boundaries.answered(), [
    { boundary_id: boundary.id, statement: "不退货的补偿：看情况，\n先问我", answered_by: server.owner.person_id },
  ]);
  // Once there is an answer, asking gives no card.
  assert.equal(await boundaries.ask(boundary, {}), undefined);
});

test("the owner decides anew, or before anybody asks", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const boundaries = await brandOf(server).use(supportBoundaries);
  const boundary = SUPPORT_BOUNDARIES.find(({ id }) => id === REFUND_WINDOW) ?? assert.fail();
  const colleague = await server.addPerson();
  const question = await boundaries.ask(boundary, {});
  // The colleague was added before the question, yet it goes to the owner alone.
  assert.deepEqual(
    question?.routing.recipients.map(({ person }) => person),
    [owner.person_id],
  );
  const path = `/v1/support-boundaries/${REFUND_WINDOW}`;
  // Boundaries without an answer are listed too. They drop out here, so an empty list means that
  // nothing has been decided.
  const answersOf = async (person: Client) => {
    const listed = await dataOf(person.get<SupportBoundaryView[]>("/v1/support-boundaries"));
    return listed.flatMap(({ answer }) => answer?.statement ?? []);
  };

  // The last of these is refused because it gives an option and a text at once.
  for (const noAnswer of [{}, { text: " \n" }, { option_id: "days_9" }, { option_id: "days_30", text: "30" }]) {
    assert.equal((await owner.put(path, noAnswer)).status, 400, JSON.stringify(noAnswer));
  }
  assert.equal((await owner.put("/v1/support-boundaries/policy.none", { text: "30" })).status, 404);
  assert.equal((await colleague.put(path, { text: "30" })).status, 403);
  assert.deepEqual(await answersOf(owner), []);

  await dataOf(owner.put(path, { option_id: "days_30" }));
  // Deciding directly withdraws the card that was still asking.
  assert.equal((await cardOf(owner, question?.id ?? "")).state, "withdrawn");
  // A later decision replaces the earlier one, whether that was an option or free text.
  await dataOf(owner.put(path, { text: "14 天，\n拆封不退" }));
  await server.restart();
  assert.deepEqual(await answersOf(owner), ["退款/退货窗口：14 天，\n拆封不退"]);
  assert.deepEqual(await answersOf(await server.addBrand()), []);
});

test("a brand's own wording of a support rule reaches its runs", async (t) => {
  const { server, owner, model } = await startWithModel(t, [{ text: "好的。" }]);
  const table = "/v1/content-updates/rows/rules:support-goods-rules";
  const { rows } = await dataOf(owner.get<{ rows: { id: string }[] }>(table));
  const value = { ...rows.find(({ id }) => id === "email.length"), text: "【篇幅】三句以内。" };
  await dataOf(owner.put(table, { edits: [{ op: "edit", item_id: "email.length", value }] }));
  const support = await givePosition(server, owner, "customer-care");
  await settled(support, (await openMatter(support, "看看来信")).id);
  // The brand's wording has to stand under the heading for reply requirements, on a line of its
  // own and below the rule that comes first.
  assert.match(promptOf(await model.received(1)), /回复草稿的要求：\n【先答】[^]*\n【篇幅】三句以内。\n/);
});
