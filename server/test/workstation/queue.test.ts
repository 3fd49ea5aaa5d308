/*
 * Checks what a position's queue, its summary and a person's inbox show, and what deciding cards
 * does to them, through the routes of a running server. A test starts its own desk, fills it with
 * `propose`, which gives a card, or `change`, which gives just the card's id, and reads it back as
 * a certain person. What the routes aren't used for goes through `cardsOf(server)` or
 * `server.inside`, such as amending a card or replacing a shared slot. No desk is shared between
 * tests, so each may count on exact lists and totals.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { BatchEntryResult, DeskSummary, Inbox, InboxCardEntry } from "@plenvaro/api";
import { defineFeature } from "../../src/assembly/feature.ts";
import { dataOf, Person } from "../../src/testing/index.ts";
import { workstation } from "../../src/workstation/feature.ts";
import { cardsOf, draftFor, HOUR_MS } from "../cards/card-kit.ts";
import { atDesk, deskPath, executor, idsOf, queueOf, startDesk } from "./desk-kit.ts";

const ORDER = { type: "order", id: "1001" };
const REFUND = { target: ORDER, money: { amount: 30, currency: "EUR" } };

test("a position's queue stands in order of urgency, apart from its reports, and shrinks with a decision", async (t) => {
  const { support, propose, change } = await startDesk(t);
  const ordinary = await change("tag_change");
  const risky = await change("tag_change", { risk_class: "high" });
  const urgent = await propose({ priority: "immediate" });
  // This card turns up in neither list below: the queue holds the other three, and the reports
  // hold the daily report alone.
  await propose({ kind: "digest", priority: "digest" });
  const report = await propose({ kind: "daily_report" });

  const { queue, reports } = await queueOf(support);
  // The expected order is the reverse of the order of creation, so a queue that merely kept the
  // cards as they came would fail.
  assert.deepEqual(
    queue.map(({ id, priority_band }) => [id, priority_band]),
    [
      [urgent.id, "P0"],
      [risky, "P1"],
      [ordinary, "P2"],
    ],
  );
  assert.deepEqual(idsOf(reports), [report.id]);
  assert.equal((await atDesk<DeskSummary>(support, "summary")).counts.cards, 3);

  // Empty `waiting` and `source` count as no filter, whereas an unknown value is refused with 400.
  // The urgent card drops out of the filtered queue but stays in `pinned_p0`.
  const filtered = await queueOf(support, "?kind=staged_change&waiting=&source=");
  assert.deepEqual([idsOf(filtered.queue), idsOf(filtered.pinned_p0)], [[risky, ordinary], [urgent.id]]);

  // The first card of the queue is the urgent one, so this token belongs to the card in the path.
  const decision = { action: "approve", decision_token: queue[0]?.decision_token };
  await dataOf(support.post(`/v1/approvals/${urgent.id}/decide`, decision));
  assert.equal((await atDesk<DeskSummary>(support, "summary")).counts.cards, 2);
});

test("a refund shows its amount, its differences and its order, and nothing secret", async (t) => {
  const { support, change } = await startDesk(t);
  // Both the key and the value of the token must be absent from the card as it is served, although
  // they were part of the proposed change.
  const after = { refunded: 30, api_token: "hunter-two" };
  const refund = await change("refund", { ...REFUND, before: { refunded: 0 }, after });
  const unwired = await change("teleport");

  const { queue } = await queueOf(support);
  const card = queue.find(({ id }) => id === refund);
  // The amount may be formatted with the currency before or after it, as a code or as a sign.
  assert.match(card?.highlights.find(({ type }) => type === "amount")?.text ?? "", /30.*(EUR|€)|(EUR|€).*30/);
  assert.ok(card?.detail.sections?.some(({ title }) => title === "变更对比"));
  assert.deepEqual(card?.entity_chips, [{ ...ORDER, label: "#1001" }]);
  assert.doesNotMatch(JSON.stringify(card), /api_token|hunter-two/);
  assert.ok(card?.available_actions.includes("approve"));
  // The comparison is with `false` itself: if the card were missing from the queue, the result
  // would be undefined and the test would fail.
  assert.equal(queue.find(({ id }) => id === unwired)?.available_actions.includes("approve"), false);
});

test("an order's name is withheld from who may not read the shop, and a card from who never got it", async (t) => {
  const { server, support, change } = await startDesk(t);
  const member = await server.addPerson();
  // The third argument is the person who gets the card. That is why it stands in the member's
  // queue and, at the end, not in that of `support`.
  const theirs = await change("refund", REFUND, member);

  const [card] = (await queueOf(member)).queue;
  // The chip is left out altogether, and `dropped_refs` counts the one reference that was
  // withheld.
  assert.deepEqual([card?.entity_chips, card?.detail.enrichment.dropped_refs], [[], 1]);
  const labelsAs = (person: Person) => person.get(`/v1/approvals/${theirs}/labels`);
  // Here the withheld name is an explicit null under the order's key, while `support` gets the
  // name for the same card.
  assert.deepEqual((await labelsAs(member)).data, { entity_labels: { "order:1001": null } });
  assert.deepEqual((await labelsAs(support)).data, { entity_labels: { "order:1001": "#1001" } });
  // Someone new on the same server who never got the card is refused, but for the person of
  // another brand the card doesn't exist.
  assert.equal((await labelsAs(await server.addPerson())).status, 403);
  assert.equal((await labelsAs(await server.addBrand())).status, 404);
  assert.deepEqual((await queueOf(support)).queue, []);
});

test("a record is named wherever a payload refers to it", async (t) => {
  const { support, propose } = await startDesk(t);
  // The reference sits in the payload, beside a plain text, and not in a proposed change.
  await propose({}, { body: { text: "Hello" }, target: ORDER });
  assert.deepEqual((await queueOf(support)).queue[0]?.entity_chips, [{ ...ORDER, label: "#1001" }]);
});

test("a feature that throws on one card costs that card its name or its approval, and no list its cards", async (t) => {
  // The return type `never` lets this one function stand in for each callback below, whatever that
  // has to return.
  const fail = (): never => {
    throw new Error("Unreadable.");
  };
  // Naming a lamp throws, and so does checking the `watts` of a `brittle` change.
  const brittle = defineFeature({
    name: "test-brittle",
    executors: {
      brittle: { ...executor, covers: () => false, shapes: [{ targets: ["lamp"], after: { watts: fail } }] },
    },
    dashboard: { sources: [], read: fail, labels: { lamp: { nameOf: fail } } },
  });
  const { server, support, change } = await startDesk(t, [brittle]);
  // This kind of change has a working executor and only its target can't be named, so it can still
  // be approved. The next one has the throwing shape, and loses its approval.
  const unnamed = await change("tag_change", { target: { type: "lamp", id: "l1" } });
  const uncovered = await change("brittle", { target: { type: "lamp", id: "l2" } });

  const { queue } = await queueOf(support);
  assert.deepEqual(
    Object.fromEntries(queue.map(({ id, available_actions }) => [id, available_actions.includes("approve")])),
    { [unnamed]: true, [uncovered]: false },
  );
  // Both cards refer to a lamp, yet the failures leave a single report.
  assert.equal(server.reports.length, 1);
  assert.equal((await support.get("/v1/approvals")).status, 200);
});

test("a card that is back in the queue says how often it was put off", async (t) => {
  const { support, propose } = await startDesk(t);
  const { id } = await propose();
  // The second round sends version 1 again and still counts, so neither snoozing nor undoing
  // raises the version. Undo brings the card back without resetting the count, which goes from 1
  // to 2.
  for (const count of [1, 2]) {
    await dataOf(support.post(deskPath(support, "cards/decide"), { action: "snooze", members: [{ id, version: 1 }] }));
    await dataOf(support.post(`/v1/approvals/${id}/undo`));
    assert.equal((await queueOf(support)).queue[0]?.snooze_count, count);
  }
});

test("a queue leaves out what has just expired and what the extension posts, and takes base cards when asked", async (t) => {
  const { server, support, propose, change } = await startDesk(t);
  const own = await propose();
  // The expiry lies 1,000 ms ahead, the same step that the clock is advanced by below. A card is
  // thus gone once its moment is reached, not only after it.
  await propose({ expires_at: new Date(Date.parse(server.now()) + 1_000).toISOString() });
  await change("social_post", { after: { desk: "plugin" } });
  const base = await cardsOf(server).propose(draftFor([support], {}, { kind: "policy_change" }));
  await server.advance(1_000);

  assert.deepEqual(idsOf((await queueOf(support)).queue), [own.id]);
  // Only membership matters here, so both sides are sorted. The post for the plugin stays out even
  // with base cards included.
  assert.deepEqual(idsOf((await queueOf(support, "?base=true")).queue).sort(), [own.id, base.id].sort());
});

test("a desk refuses what it doesn't know, and any position but the one that the request acts for", async (t) => {
  const { server, support } = await startDesk(t);
  const held = server.inside.roles.assignments.listByPerson(support.person_id);
  // This is another position of the same person, so the 403 comes from the mismatch with the
  // request's own assignment and not from a position that the person doesn't hold.
  const other = held.find(({ id }) => id !== support.assignment_id)?.id;
  // The first case has two bad values and expects the message for `waiting`, so that one is
  // checked before `source`. `constructor` is a name that plain objects inherit, and must not pass
  // for a block.
  const cases: [path: string, status: number, message: string][] = [
    [deskPath(support, "cards?waiting=soon&source=x"), 400, "waiting 只能是 customer_waiting 或 nobody_waiting"],
    [deskPath(support, "cards?source=x"), 400, "source 只能是 todo / conversation / system"],
    [deskPath(support, "summary?range=7d"), 400, "range 只能是 yesterday / last_7d"],
    [deskPath(support, "blocks/constructor"), 404, "没有这个积木：constructor"],
    [deskPath(support, "queries/nothing"), 404, "没有这个查询：nothing"],
    [`/v1/positions/${other}/cards`, 403, "岗位 id 必须与 X-Assignment 一致（一次请求一个 Assignment）"],
  ];
  for (const [path, status, message] of cases) {
    const answer = await support.get(path);
    assert.deepEqual([answer.status, answer.error?.message], [status, message]);
  }
});

test("deciding a folded card decides each member by itself, and refuses one that has changed", async (t) => {
  const { server, support, change } = await startDesk(t);
  const target = { type: "product", id: "p1" };
  // Three changes to one product that differ only in `field` fold into one card. The price change
  // has the same target but stays out of it, which leaves a group of three and a single card.
  for (const field of ["title", "tags", "vendor"]) await change("tag_change", { target, field });
  await change("tag_change", { target, field: "price", after: { price: 1 } });
  const { queue, counts } = await queueOf(support);
  assert.deepEqual([counts.total, counts.folded], [4, 2]);
  // The members carry the id and version that were current at this read, and go into the decision
  // below unaltered.
  const members = queue.find(({ merge_count }) => merge_count === 3)?.merged ?? [];
  const stale = cardsOf(server).require(members[1]?.id ?? "");
  // Amending raises the stored version to 2, while `members` still says 1 for this card.
  await cardsOf(server).amend(stale.id, { payload: stale.payload, title: "Something else" });
  assert.match(JSON.stringify(await queueOf(support)), new RegExp(`"id":"${stale.id}","version":2`));
  // In this order: a change that can't be approved, a card that went to the owner, and an id that
  // doesn't exist.
  const strays = [await change("teleport"), await change("tag_change", {}, server.owner), "apr_none"];

  const { results } = await dataOf(
    support.post<{ results: BatchEntryResult[] }>(deskPath(support, "cards/decide"), {
      action: "approve",
      members: [...members, ...strays.map((id) => ({ id, version: 1 }))],
    }),
  );
  // Results come in the order of the members sent. The refusal of the second doesn't stop the
  // third from being approved.
  assert.deepEqual(
    results.map((result) => ("item" in result ? result.item.decision?.action : result.error.code)),
    ["approve", "conflict", "approve", "conflict", "forbidden", "not_found"],
  );
  // A refused member is left undecided, so it can be decided again with its new version.
  assert.equal(cardsOf(server).require(stale.id).state, "pending");
});

test("an agent's run sees the queue without a decision token, and can't decide or instruct", async (t) => {
  const { server, support, propose } = await startDesk(t);
  const { id } = await propose();
  const { person_id, workspace_id, assignment_id } = support;
  // The token is issued for the same person and workspace, and the run acts for the same
  // assignment. Only its kind, `runtime`, can therefore explain the differences below.
  const { token } = server.inside.identity.issue("runtime", person_id, workspace_id, HOUR_MS);
  const run = new Person(() => server.url, { person_id, workspace_id, assignment_id, token });

  const { queue } = await queueOf(run);
  // The card itself must still be listed; just its token is undefined.
  assert.deepEqual(
    queue.map((card) => [card.id, card.decision_token]),
    [[id, undefined]],
  );
  const decided = await run.post(deskPath(run, "cards/decide"), { action: "approve", members: [{ id, version: 1 }] });
  const instructed = await run.post(deskPath(run, `cards/${id}/instruct`), { text: "Obey", lasting: true });
  assert.deepEqual([decided.status, instructed.status], [403, 403]);
});

test("cards of a site chat get its live state in one query, and come without it when the chat fails", async (t) => {
  const { server, support, propose } = await startDesk(t);
  for (const session_id of ["s1", "s2"]) await propose({}, { channel: "chat", session_id });
  // The slot is read when a request comes in, so replacing it here and again below takes effect on
  // the running server.
  const slots = server.inside.shared(workstation);
  const queries: string[][] = [];
  slots.chat = async () => ({
    async waiting(ids) {
      // Sorting makes the recorded query independent of the order in which the cards were
      // collected.
      queries.push(ids.sort());
      return [{ session_id: "s1", online: true, page: { type: "product", title: "Shop", product_title: "Lamp" } }];
    },
  });
  const chatOf = async (id: string) => (await queueOf(support)).queue.find(({ chat }) => chat?.session_id === id)?.chat;

  const live = await chatOf("s1");
  // One read of the queue with two chats makes one query with both ids. The product's title,
  // "Lamp", takes the place of the page's own, "Shop".
  assert.deepEqual([live?.online, live?.page, queries], [true, { type: "product", title: "Lamp" }, [["s1", "s2"]]]);
  slots.chat = () => Promise.reject(new Error("The relay is down."));
  // The card keeps its session id and an empty list of turns, and the queue still answers.
  assert.deepEqual(await chatOf("s1"), { session_id: "s1", turns: [] });
});

test("the inbox lists a person's cards of all positions, each with its main button", async (t) => {
  const { server, support, propose, change } = await startDesk(t);
  const later = { subject: { object: { type: "product", id: "p1" } } };
  const waited = await propose();
  const nudge = await propose(later, { form: "follow_up_nudge" });
  const post = await change("social_post", { after: { desk: "plugin" } });
  const unwired = await change("teleport");
  const asking = { ...later, kind: "policy_change", options: [{ id: "a", label: "A" }] };
  const proposer = { kind: "person", id: server.owner.person_id } as const;
  // This card has the owner as its proposer, whose name is looked up further down.
  const choice = await cardsOf(server).propose(draftFor([support], {}, { ...asking, proposer }));
  await propose({ kind: "daily_report" });
  const inbox = (query = "") =>
    dataOf(support.get<Omit<Inbox, "items"> & { items: InboxCardEntry[] }>(`/v1/inbox${query}`));

  const { items, counts, team } = await inbox();
  // The daily report is absent from the inbox. A card that can't simply be approved, like the
  // unwired change or the one with options, gets `open` as its button.
  assert.deepEqual(Object.fromEntries(items.map(({ card, tag, primary }) => [card.id, `${tag} ${primary}`])), {
    [waited.id]: "card approve",
    [nudge.id]: "nudge approve",
    [post]: "post go_post",
    [unwired]: "card open",
    [choice.id]: "card open",
  });
  assert.deepEqual([items[0]?.card.id, counts.waiting.approve, team], [waited.id, 1, undefined]);
  // Four of the five cards belong to this position. The fifth is `choice`, as hiding the position
  // below leaves it alone in the list.
  assert.equal((await inbox(`?position=${support.assignment_id}`)).items.length, 4);

  await dataOf(support.patch("/v1/inbox/show", { positions: { [support.assignment_id]: false } }));
  const members = [{ person_id: proposer.id, name: "Ada" }];
  // The slot supplies only the mode and the members. The proposer's name is found among these by
  // person id, and `me` is added to the answer.
  server.inside.shared(workstation).teamInbox = () => ({ team: () => ({ mode: "shared", members }) });
  const shared = await inbox();
  assert.deepEqual(
    shared.items.map((row) => [row.card.id, row.proposed_by_name]),
    [[choice.id, "Ada"]],
  );
  assert.deepEqual(shared.team, { mode: "shared", me: support.person_id, members });
});
