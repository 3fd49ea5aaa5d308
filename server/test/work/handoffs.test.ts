import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { CardView, ColleagueRow, HandoffLists, UsageRow, WorkExport } from "@plenvaro/api";
import {
  addModelSource,
  dataOf,
  givePosition,
  startChildServer,
  startTestServer,
  type Person,
} from "@plenvaro/server/testing";
import type { HandoffItem, Said, Todo } from "@plenvaro/work";
import { cards } from "../../src/cards/feature.ts";
import { organizations } from "../../src/organizations/feature.ts";
import { work } from "../../src/work/feature.ts";
import { draftFor } from "../cards/card-kit.ts";
import { settled } from "../runs/run-kit.ts";
import { addTodo, DAY_MS, itemsOf, openMatter, queueOf, refusalOf, titlesOf, viewOf } from "./work-kit.ts";

async function team(context: TestContext) {
  const server = await startTestServer(context);
  const join = async (name: string) => givePosition(server, await server.addPerson({ name }), "customer-care");
  const brand = server.inside.brands.forWorkspace(server.owner.workspace_id);
  return { server, brand, owner: server.owner, ann: await join("Ann"), bo: await join("Bo") };
}

/**
 * Returns the bare response, so that a caller can unwrap it with dataOf or check how an offer was
 * refused.
 */
const offer = (from: Person, to: Person, id: string, kind = "matter") =>
  from.post<HandoffItem>(`/v1/handoffs/${kind}/${id}/offer`, { to: to.person_id });
const listsOf = (person: Person) => dataOf(person.get<HandoffLists>("/v1/handoffs"));

/**
 * The token comes from the card's delivery to this very person, as a card may have several
 * recipients. It answers the first card in the queue, so the wanted one must be in front.
 */
async function decideFirst(person: Person, decision: object): Promise<void> {
  const [card] = await queueOf(person);
  const decision_token = card?.deliveries.find(({ to }) => to === person.person_id)?.decision_token;
  await dataOf(person.post(`/v1/approvals/${card?.id}/decide`, { decision_token, ...decision }));
}

test("a matter on offer takes no run, also after a kill; accepted on the card, it runs under the receiver's assignment", async (context) => {
  const server = await startChildServer(context);
  const { owner } = server;
  await addModelSource(context, owner, { answers: [{ text: "好了" }] });
  const ann = await server.addPerson({ name: "Ann", role_id: "dtc.support" });
  const id = await openMatter(owner, "退货政策");
  const say = (person: Person) => person.post<Said>(`/v1/matters/${id}/messages`, { text: "接着做" });
  await dataOf(offer(owner, ann, id));
  assert.deepEqual(await refusalOf(say(owner)), [409, "handoff_pending"]);

  // What holds after a kill can only come from what was already stored.
  await server.kill();
  await server.restart();
  for (const person of [owner, ann]) assert.deepEqual(await refusalOf(say(person)), [409, "handoff_pending"]);
  // An empty rest shows that the restart made no second card for the offer. The one option is
  // Ann's assignment, under which the work is to go on.
  const [card, ...more] = await queueOf(ann);
  assert.deepEqual([card?.options?.map((option) => option.id), more], [[ann.assignment_id], []]);
  await decideFirst(ann, { action: "approve", selected_option_id: ann.assignment_id });

  assert.equal((await dataOf(say(ann))).outcome, "started");
  assert.equal((await settled(ann, id)).find(({ kind }) => kind === "run")?.actor.id, ann.assignment_id);
  const { matter } = await viewOf(ann, id);
  assert.deepEqual([matter.position_id, matter.handoff?.state], [ann.assignment_id, "accepted"]);
  // The three refused messages must cost nothing: Ann's run is the one call, and the next row
  // stays at 0.
  const usage = await itemsOf<UsageRow>(owner, "/v1/work/usage");
  assert.deepEqual([usage[0]?.name, usage[0]?.calls, usage[1]?.calls], ["Ann", 1, 0]);
  assert.equal((await ann.get("/v1/work/usage")).status, 403);
});

test("an offer that nobody answers is back at the next read, and its card is closed", async (context) => {
  const { server, owner, ann } = await team(context);
  await dataOf(owner.patch("/v1/work/settings", { handoff_days: 1 }));
  // So that the offer ends between two daily sweeps.
  await server.advance(DAY_MS / 2);
  const id = await openMatter(owner, "m");
  const { handoff } = await dataOf(offer(owner, ann, id));
  // With handoff_days at 1 the offer lasts exactly DAY_MS: at DAY_MS - 1 Ann still has it, at
  // DAY_MS it is over.
  await server.advance(DAY_MS - 1);
  assert.equal((await listsOf(ann)).to_me.length, 1);
  await server.advance(1);

  // Ann's search has to be the first request after the deadline. If the owner's view came first,
  // that could return the offer, and a search that still showed the matter would go unnoticed.
  assert.deepEqual(await titlesOf(ann, "/v1/work/search"), []);
  const { matter, timeline } = await viewOf(owner, id);
  assert.equal(matter.handoff?.state, "returned");
  assert.match(timeline.at(-1)?.text ?? "", /^Ann 一直没接，自动退回给/);
  assert.equal((await dataOf(ann.get<CardView>(`/v1/approvals/${handoff.card_id}`))).state, "expired");
  assert.equal((await ann.get(`/v1/matters/${id}`)).status, 404);
  await dataOf(owner.post(`/v1/handoffs/matter/${id}/dismiss`));
  assert.deepEqual(await listsOf(owner), { to_me: [], from_me: [] });
});

test("however an offer ends, the receiver is left without a card", async (context) => {
  const { ann, bo } = await team(context);
  const id = await openMatter(ann, "m");
  const path = `/v1/handoffs/matter/${id}`;
  // One matter goes through all the endings, so the acceptance stands last: after it the matter is
  // Bo's, and Ann could not offer it again. The reason "no_reason" must not show up in the
  // timeline's words. One ending withdraws the card instead of the handoff, hence the card_id.
  const endings: [end: (card_id?: string) => Promise<unknown>, state: string, line: string][] = [
    [() => decideFirst(bo, { action: "reject", reason: "在休假" }), "declined", "Bo 没接：在休假"],
    [() => decideFirst(bo, { action: "reject", reason: "no_reason" }), "declined", "Bo 没接"],
    [() => bo.post(`${path}/decline`, { reason: "忙" }), "declined", "Bo 没接：忙"],
    [() => ann.post(`${path}/withdraw`), "withdrawn", "撤回了，没交出去"],
    [(card_id) => ann.post(`/v1/approvals/${card_id}/withdraw`), "withdrawn", "撤回了，没交出去"],
    [() => bo.post(`${path}/accept`), "accepted", "Bo 接下了"],
  ];
  for (const [end, state, line] of endings) {
    await end((await dataOf(offer(ann, bo, id))).handoff.card_id);
    const { matter, timeline } = await viewOf(ann, id);
    assert.deepEqual([matter.handoff?.state, timeline.at(-1)?.text, await queueOf(bo)], [state, line, []]);
  }
});

test("an earlier yes doesn't answer a later offer of the same matter", async (context) => {
  const { ann, bo } = await team(context);
  const id = await openMatter(ann, "m");
  // The third offer repeats the first one's giver, receiver and matter. Were an answer remembered
  // by those alone, Bo's first approval would settle it at once and its state would not be
  // "offered".
  for (const [from, to] of [
    [ann, bo],
    [bo, ann],
    [ann, bo],
  ] as const) {
    assert.equal((await dataOf(offer(from, to, id))).handoff.state, "offered");
    await decideFirst(to, { action: "approve" });
  }
});

test("only who works a matter offers it, only to a colleague, and only the receiver answers", async (context) => {
  const { server, owner, ann, bo } = await team(context);
  const outsider = await server.addPerson({ workspace_id: (await server.addBrand()).workspace_id });
  const id = await openMatter(ann, "m");
  const path = `/v1/handoffs/matter/${id}`;
  assert.equal((await offer(ann, outsider, id)).error?.message, "只能交给这个品牌里的同事");
  assert.equal((await offer(bo, owner, id)).status, 404);
  await dataOf(offer(ann, bo, id));
  // Sent one after another; none may end the offer, or the acceptance further down would fail.
  const refusals = [
    await refusalOf(owner.post(`${path}/accept`)),
    await refusalOf(ann.post(`${path}/accept`)),
    await refusalOf(bo.post(`${path}/accept`, { option_id: owner.assignment_id })),
    await refusalOf(bo.put(`/v1/matters/${id}/title`, { title: "mine" })),
    // Whoever claims a todo joins its matter, and stays there after declining it.
    await refusalOf(bo.post("/v1/todos/pool", { title: "a way in", matter_id: id })),
    await refusalOf(bo.post(`/v1/matters/${id}/unarchive`)),
    await refusalOf(ann.post(`/v1/matters/${id}/close`)),
  ];
  // In the order of the requests: the owner has no part in the matter and gets 404; Ann can't
  // accept her own offer; Bo can't accept under the owner's assignment, nor rename, add to or
  // unarchive the matter before accepting. Closing gets 409, because Ann still has the right but
  // the offer is pending.
  assert.deepEqual(refusals, [
    [404, undefined],
    [403, "not_offered_to_you"],
    [400, undefined],
    [403, undefined],
    [403, undefined],
    [403, undefined],
    [409, "handoff_pending"],
  ]);
  await dataOf(bo.post(`${path}/accept`));
  assert.deepEqual(await refusalOf(offer(ann, owner, id)), [403, "not_owner"]);
});

test("the cards of a duty that the receiver holds go along, and no other", async (context) => {
  const { brand, ann, bo } = await team(context);
  const matter_id = await openMatter(ann, "m");
  // The second card differs from the first in its role, the third in its via, so each shows one
  // condition for going along.
  for (const [title, role_id, via] of [
    ["reply", "dtc.support", "role_holder"],
    ["other duty", "ads.meta", "role_holder"],
    ["as supervisor", "dtc.support", "scope_manager"],
  ] as const) {
    const draft = draftFor([ann], { body: "Hello" }, { title, role_id });
    const routing = { ...draft.routing, recipients: [{ person: ann.person_id, via }] };
    await brand.cards.propose({ ...draft, routing, subject: { ...draft.subject, matter_id } });
  }
  await dataOf(offer(ann, bo, matter_id));
  await decideFirst(bo, { action: "approve" });
  assert.equal((await viewOf(bo, matter_id)).matter.handoff?.cards_moved, 1);
  assert.deepEqual(await titlesOf(bo, "/v1/approvals"), ["reply"]);
  assert.deepEqual(await titlesOf(ann, "/v1/approvals"), ["other duty", "as supervisor"]);
});

test("cards that were to go along with accepted work follow it after a crash", async (context) => {
  const { server, brand, ann, bo } = await team(context);
  const matter_id = await openMatter(ann, "m");
  const draft = draftFor([ann], { body: "Hello" }, { title: "reply", role_id: "dtc.support" });
  const routing = { ...draft.routing, recipients: [{ person: ann.person_id, via: "role_holder" as const }] };
  await brand.cards.propose({ ...draft, routing, subject: { ...draft.subject, matter_id } });
  await dataOf(offer(ann, bo, matter_id));
  // A failing reroute cuts the acceptance off halfway: the matter has changed hands, its card has
  // not. The answer to that request is left unchecked, since what counts is the state after the
  // restart.
  const { approvals } = server.inside.shared(cards).txn;
  context.mock.method(approvals, "reroute", () => Promise.reject(new Error("cut off")));
  await bo.post(`/v1/handoffs/matter/${matter_id}/accept`);
  context.mock.restoreAll();

  await server.restart();
  assert.equal((await viewOf(bo, matter_id)).matter.handoff?.state, "accepted");
  assert.deepEqual([await titlesOf(bo, "/v1/approvals"), await titlesOf(ann, "/v1/approvals")], [["reply"], []]);
});

test("an archived matter that a colleague accepts is in their list", async (context) => {
  const { ann, bo } = await team(context);
  const id = await openMatter(ann, "m");
  await dataOf(ann.post(`/v1/matters/${id}/archive`));
  await dataOf(offer(ann, bo, id));
  await dataOf(bo.post(`/v1/handoffs/matter/${id}/accept`));
  // The plain list leaves archived matters out, so finding it there shows that Bo gets it as live
  // work.
  assert.deepEqual(await titlesOf(bo, "/v1/matters"), ["m"]);
});

test("a supervisor dispatches without a card", async (context) => {
  const { server, brand, owner, ann } = await team(context);
  const store = server.inside.shared(organizations).orgStoreOf(brand.id);
  const position = (await brand.use(organizations)).requirePosition("customer-care");
  store.putPosition({ ...position, supervisor_person_id: owner.person_id });
  const todo = await addTodo(owner, "回访", { owner: ann.person_id });
  assert.deepEqual([todo.owner, todo.position_id, await queueOf(ann)], [ann.person_id, ann.assignment_id, []]);
  assert.equal((await listsOf(ann)).dispatched?.length, 1);
  await dataOf(ann.post(`/v1/handoffs/todo/${todo.id}/dismiss`));
  assert.equal((await listsOf(ann)).dispatched, undefined);
});

test("an offer whose card a crash has lost gets one at the next read", async (context) => {
  const { brand, ann, bo } = await team(context);
  const { id } = await addTodo(ann, "t");
  // Called directly, the service records the offer but makes no card, as if a crash had come
  // between the two.
  (await brand.use(work)).work.offer({ kind: "todo", id }, { from: ann.person_id, to: bo.person_id });
  const pools = await Promise.all([titlesOf(bo, "/v1/todos/pool"), titlesOf(bo, "/v1/todos/pool")]);
  assert.deepEqual([pools, await titlesOf(bo, "/v1/approvals")], [[[], []], ["Ann 想把「t」交给你"]]);
});

test("a transferred todo counts for its receiver, and stays in the export of who gave it", async (context) => {
  const { owner, ann, bo } = await team(context);
  await openMatter(ann, "Ann's matter");
  await openMatter(bo, "Bo's own");
  const { id } = await addTodo(ann, "对账");
  assert.equal((await dataOf(ann.post<Todo>(`/v1/todos/${id}/transfer`, { to: bo.person_id }))).owner, ann.person_id);
  await decideFirst(bo, { action: "approve" });
  assert.deepEqual([await titlesOf(ann, "/v1/todos"), await titlesOf(bo, "/v1/todos")], [[], ["对账"]]);

  const rows = await itemsOf<ColleagueRow>(ann, "/v1/work/colleagues");
  assert.deepEqual(
    rows.map(({ person_id, load, initiator }) => [person_id, load, initiator]),
    [
      [owner.person_id, "空着", true],
      [bo.person_id, "手上 2 件", undefined],
    ],
  );
  const { matters, todos } = await dataOf(ann.get<WorkExport>("/v1/work/export"));
  assert.deepEqual(
    [matters.map(({ matter }) => matter.title), todos.map(({ title }) => title)],
    [["Ann's matter"], ["对账"]],
  );
});
