import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { SendProgress } from "@plenvaro/api/routes/cards/lifecycle";
import type { ApprovalDecision, ExecutionResult, JsonObject } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import type { DailyPlan } from "@plenvaro/work";
import { predecessorsOf, targetKeyOf } from "../../src/cards/desk/card-history.ts";
import { onPlanCardDecided } from "../../src/cards/follow-ups/plan-card.ts";
import { reportSendState } from "../../src/cards/index.ts";
import { defineFeature } from "../../src/index.ts";
import { learning } from "../../src/learning/feature.ts";
import { addModelSource, dataOf, startTestServer } from "../../src/testing/index.ts";
import { work as workFeature } from "../../src/work/feature.ts";
import { sentText } from "../assistant/chat-kit.ts";
import { cardsOf, decide, draftFor, ended, WINDOW_MS } from "./card-kit.ts";

/**
 * `results` is used up from the front, one per delivery, so its order is the order of attempts.
 * When it is empty the deliverer gives no answer.
 */
async function start(t: TestContext, results: ExecutionResult[] = []) {
  const post = defineFeature({
    name: "post",
    deliverers: {
      chat: { takes: ({ payload }) => membersOf(payload).channel === "post", deliver: async () => results.shift() },
    },
  });
  // Its distiller asks the model about a reason too.
  const server = await startTestServer(t, { features: [post], without: [learning] });
  const { owner } = server;
  // This is a function because the brand has to be looked up again after a restart.
  const brand = () => server.inside.brands.forWorkspace(owner.workspace_id);
  const { work } = await brand().use(workFeature);
  const propose = (payload: JsonObject, rest: Parameters<typeof draftFor>[2] = {}, people = [owner]) =>
    cardsOf(server).propose(draftFor(people, payload, rest));
  return { server, owner, brand, work, propose };
}

test("a send's states reach its matter once each, also over a restart, and a failed one can be sent again", async (t) => {
  // The first delivery fails and the resend succeeds.
  const results: ExecutionResult[] = [{ status: "failed", error: { message: "对方拒收" } }, { status: "ok" }];
  const { server, owner, brand, work, propose } = await start(t, results);
  const matter = work.createMatter({ kind: "project", title: "回信", participants: [owner.person_id] });
  const subject = { object: { type: "thread", id: "t" }, matter_id: matter.id };
  const { id } = await propose({ channel: "post", body: { text: "Hello" } }, { subject });
  const path = `/v1/approvals/${id}/send`;
  await decide(owner, id);
  assert.equal((await dataOf(owner.get<{ progress: SendProgress }>(path))).progress.state, "queued");
  // A resend is refused while the first send is still queued, as it would otherwise go out twice.
  assert.equal((await owner.post(path, { action: "resend" })).status, 409);
  await server.advance(WINDOW_MS);
  await ended(owner, id);
  await server.advance(0);
  // The card belongs to the owner, so another person may not resend it, even after it failed.
  assert.equal((await (await server.addPerson()).post(path, { action: "resend" })).status, 403);
  const { progress } = await dataOf(owner.post<{ progress: SendProgress }>(path, { action: "resend" }));
  assert.deepEqual([progress.state, progress.attempts], ["sent_confirmed", 2]);
  await server.advance(0);

  // Sixty later events bury the send's lines, so finding out whether a state was already written
  // can't rely on the last few events.
  for (let n = 0; n < 60; n += 1)
    work.appendEvent(matter.id, { kind: "note", text: "x", actor: { kind: "system", id: "t" } });
  await server.restart();
  // After the restart two states are reported that the matter already has, and one that is new.
  // Only "cancelled" may add a line.
  for (const state of ["sent_confirmed", "failed_final", "cancelled"] as const) reportSendState(brand(), id, { state });
  await server.advance(0);
  const { timeline } = (await brand().use(workFeature)).work.timelinePage(matter.id, { limit: 100 });
  assert.deepEqual(
    timeline.filter((line) => line.approval_item_id === id).map(({ text }) => text),
    ["对外发送：没发出去——对方拒收", "对外发送：已发出", "对外发送：已取消"],
  );
});

test("a notice that is taken on becomes one todo, and no other card does", async (t) => {
  const { server, owner, brand, work, propose } = await start(t);
  const subject = { object: { type: "thread", id: "t" }, matter_id: "gone" };
  const payload = { thread_id: "a b", url: "javascript:alert(1)", source: { url: "https://example.com/p" } };
  const { id } = await propose(payload, { kind: "system_alert", subject });
  await decide(owner, id);
  await decide(owner, (await propose({}, { kind: "system_alert" })).id, { action: "reject" });
  await decide(owner, (await propose({}, { kind: "digest" })).id);
  const again = { actor: { kind: "system", id: "t" }, subject: { type: "approval_item", id }, payload: {} } as const;
  brand().events.append({ type: "approval.decided", ...again });
  await server.advance(0);
  assert.deepEqual(
    work.listTodos({ owner: owner.person_id }).map(({ note }) => note?.split("\n")),
    [
      [
        "An answer to a customer",
        "要做的：按卡上说的查明原因并处理",
        "原文：https://example.com/p",
        "原信：/messages?view=all&thread=a%20b",
        `从卡片加进来的：/cards/${id}`,
      ],
    ],
  );
});

test("a plan's card is followed by its option, with the person's ticks, and only while the plan is a draft", async (t) => {
  const card = await (await start(t)).propose({}, { kind: "daily_plan" });
  const suggestions = [
    { id: "a", selected: true },
    { id: "b", selected: false },
  ];
  // The person's ticks replace the plan's own: "a" isn't in the edit and drops out, "b" is ticked,
  // and the entry without an id is ignored.
  const edited_payload = { suggestions: [{ id: "b", selected: true }, { selected: true }] };
  // Each row holds the decision, the plan's state and the calls expected. "adjust" without an edit
  // adopts what the plan had selected, ["a"]. A plan that is no longer a draft, or a rejected
  // card, leads to no call.
  const cases: [Partial<ApprovalDecision>, string, unknown[]][] = [
    [{ selected_option_id: "later" }, "drafted", ["deferred"]],
    [{ selected_option_id: "adjust" }, "drafted", [["a"]]],
    [{ selected_option_id: "adjust", action: "approve_edited", edited_payload }, "drafted", [["b"]]],
    [{}, "deferred", []],
    [{ action: "reject" }, "drafted", []],
  ];
  for (const [decided, state, expected] of cases) {
    const calls: unknown[] = [];
    const plan = { id: "p", state, suggestions } as DailyPlan;
    const decision = { action: "approve", by: "p1", at: card.created_at, via: "workstation", ...decided } as const;
    // Both functions only note their call in `calls`, so an adoption shows up as a list of ids and
    // a deferral as a word.
    const plans: Parameters<typeof onPlanCardDecided>[0] = {
      getPlan: () => plan,
      deferPlan() {
        calls.push("deferred");
        return plan;
      },
      async adoptPlan(_id, adoption) {
        calls.push(adoption?.selected_ids);
        return { plan, todos: [] };
      },
    };
    await onPlanCardDecided(plans, { ...card, decision });
    assert.deepEqual(calls, expected);
  }
});

test("a refusal's reason takes along the cards that the model says it covers, and an approval's none", async (t) => {
  const { server, owner, propose } = await start(t);
  const about = (inbound_quote: string, people = [owner]) =>
    propose({ inbound_quote, body: { text: "Hi" } }, {}, people);
  const asked = "Do you ship batteries to Iceland?";
  // Four cards with the same question, so that their different fates come from the decision and
  // the model's answer, not from their text.
  const [approved, leader, alike, spared] = [
    await about(asked),
    await about(asked),
    await about(asked),
    await about(asked),
  ];
  const [unrelated, colleagues] = [await about("Invoice missing"), await about(asked, [await server.addPerson()])];
  // The model claims a match for the unrelated card and for the colleague's as well. Neither may
  // follow, so its word alone isn't enough.
  const verdicts = [alike, unrelated, colleagues].map(({ id }) => ({ id, match: true, why: "同样" }));
  // The list comes after some prose and has to be found within it. For `spared` the match is the
  // string "true", which doesn't count as true.
  const text = `结果：${JSON.stringify([...verdicts, { id: spared.id, match: "true", why: "同样" }])}`;
  const model = await addModelSource(t, owner, { answers: [{ text }] });
  const reason = "冰岛不发电池";
  // An approval with a reason takes no cards along, and it doesn't ask the model either: the
  // refusal below accounts for the single request.
  assert.equal((await dataOf(decide(owner, approved.id, { reason }))).followed, undefined);
  const { followed } = await dataOf(decide(owner, leader.id, { action: "reject", reason }));
  assert.deepEqual([followed?.ids, model.requests.length], [[alike.id], 1]);
  // The prompt names the decision first and puts the cards' text inside the external_data block,
  // which marks it as data. The `s` flag lets the pattern run across lines.
  assert.match(sentText(model.requests[0]), /定成「不要（不发 \/ 不做）」.*<external_data>\n标题：An answer/s);
  const states = () => [alike, spared, unrelated, colleagues].map(({ id }) => cardsOf(server).require(id).state);
  assert.deepEqual(states(), ["rejected", "pending", "pending", "pending"]);
  // The undo is asked of the leading card and names the followers to release; `alike` is pending
  // again afterwards.
  await dataOf(owner.post(`/v1/approvals/${leader.id}/follow-undo`, { ids: followed?.ids }));
  assert.equal(states()[0], "pending");
});

test("without a model only a card that answers nearly the same words follows", async (t) => {
  const { owner, propose } = await start(t);
  const about = (inbound_quote: string) => propose({ inbound_quote, body: { text: "Hi" } });
  // These two differ only in a capital letter and an exclamation mark.
  const [leader, alike] = [await about("Buy cheap followers today"), await about("buy cheap followers today!")];
  // Shares "buy", "cheap" and "today" with the leader but says something else, so a few common
  // words must not be enough.
  await about("Can I buy the lamp today, and is delivery cheap?");
  // Putting a card off carries its followers along just as a refusal does.
  const { followed } = await dataOf(decide(owner, leader.id, { action: "defer", reason: "垃圾信" }));
  assert.deepEqual(followed?.ids, [alike.id]);
});

test("a card's target is the first that it names, and it replaces each card once", async (t) => {
  const card = await (await start(t)).propose({}, { kind: "digest", subject: { object: { type: "shop", id: "s" } } });
  // This class matches every card, so the first row shows that a table row is named before the
  // class is asked, and the second that the class comes before the general source.
  const known = { id: "forum", match: () => true, keyOf: () => "k" };
  // In the third row the empty `id` is passed over for `item_id`, and the source wins over the
  // thread. A source that is a mere string names nothing, so the thread is used, and an empty
  // payload falls back to the card's subject.
  const cases: [JsonObject, string, typeof known?][] = [
    [{ after: { source: { type: "table_row", binding_id: "b", row_id: "r" } } }, "table_row:b:r", known],
    [{ source: { type: "post", id: "p" } }, "forum:k", known],
    [{ target: { source: { type: "post", id: "", item_id: "i" } }, thread_id: "t" }, "post:i"],
    [{ source: "mail", thread_id: "t" }, "thread:t"],
    [{}, "shop:s"],
  ];
  for (const [payload, key, cardClass] of cases) assert.equal(targetKeyOf({ ...card, payload }, cardClass), key);
  const payload = { restaged_from: "a", after: { supersedes: "b" } };
  // "a" is named both in the links and in `restaged_from` but is listed once; "b" is found inside
  // `after`.
  assert.deepEqual(predecessorsOf({ links: { ...card.links, supersedes: "a" }, payload }), ["a", "b"]);
});
