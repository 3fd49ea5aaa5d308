/*
 * Checks two card listings over HTTP: one person's open queue, and the past cards with their
 * filters. Each test starts its own server, proposes cards through cardsOf, decides some of them
 * over the API, and compares ids in exact order. The expected lists depend on the order of
 * proposals and on when the clock moves, so these steps cannot be swapped freely.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { dataOf, startTestServer } from "../../src/testing/index.ts";
import { cardsOf, DAY_MS, decide, draftFor, HOUR_MS, idsAt } from "./card-kit.ts";

test("the queue is a person's open cards by urgency, and follows a card that is moved to somebody else", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const ada = await server.addPerson();
  const brand = cardsOf(server);
  const propose = async (rest: Parameters<typeof draftFor>[2]) =>
    (await brand.propose(draftFor([ada], { body: "Hi" }, rest))).id;
  const digest = await propose({ priority: "digest", kind: "digest" });
  // Array elements are awaited from left to right, so first is proposed before second, and the
  // queue must keep that order.
  const [first, second] = [await propose({}), await propose({ role_id: "support" })];
  const soon = await propose({ due_at: "2026-03-02T05:00:00.000Z" });
  const urgent = await propose({ priority: "immediate" });
  await dataOf(decide(ada, await propose({}), { action: "reject" }));

  // With limit=1 five ids still come back, so the order has to hold across page borders too. The
  // rejected card is missing.
  assert.deepEqual(await idsAt(ada, "/v1/approvals?limit=1"), [urgent, soon, first, second, digest]);
  assert.deepEqual(await idsAt(ada, "/v1/approvals?kind=digest"), [digest]);
  assert.deepEqual(await idsAt(ada, "/v1/approvals?role_id=support"), [second]);
  await brand.reroute(soon, { from: ada.person_id, to: owner.person_id, via: "owner", reason: "away" });
  assert.deepEqual(await idsAt(ada, "/v1/approvals"), [urgent, first, second, digest]);
  assert.deepEqual(await idsAt(owner, "/v1/approvals"), [soon]);
  assert.equal((await ada.get("/v1/approvals?cursor=1e99_x")).status, 400);
});

test("past cards are filtered by outcome, time, position, kind and words", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const brand = cardsOf(server);
  const proposer = { kind: "agent", id: "test", assignment_id: owner.assignment_id } as const;
  const early = (await brand.propose(draftFor([owner], { body: "About your LAMP" }, { proposer }))).id;
  // Past midnight in the brand's zone, while it is still the second of March in UTC.
  await server.advance(15 * HOUR_MS);
  const late = (await brand.propose(draftFor([owner], {}, { kind: "policy_change" }))).id;
  await dataOf(decide(owner, late));
  await server.advance(DAY_MS);
  await dataOf(decide(owner, early, { action: "reject" }));
  // This open card and the blocked one below appear in no expected list, which shows that neither
  // counts as past.
  await brand.propose(draftFor([owner], { body: "Still open" }));
  const blocked = await brand.propose(draftFor([owner], { body: "Hi", hold_until: "soon" }));
  assert.equal(blocked.state, "blocked");

  // The newest card comes first by default; by=ended turns the pair round, because early was
  // rejected a day after late was approved. since=2026-03-03 finds late although UTC is still on
  // the second: a bare date is read in the brand's zone.
  const cases: [query: string, ids: string[]][] = [
    ["limit=1", [late, early]],
    ["by=ended&limit=1", [early, late]],
    ["by=other&q=%20&limit=0", [late, early]],
    ["outcome=rejected", [early]],
    ["outcome=approved", [late]],
    ["until=2026-03-02", [early]],
    ["since=2026-03-03", [late]],
    ["since=2026-03-02T03:00:00Z", [late]],
    ["since=2026-03-04&by=ended", [early]],
    [`position_id=${owner.assignment_id}`, [early]],
    ["kind=policy_change", [late]],
    ["q=lamp&limit=1", [early]],
  ];
  for (const [query, ids] of cases) assert.deepEqual(await idsAt(owner, `/v1/approvals/past?${query}`), ids, query);
  // Every plain object inherits a constructor property, so a careless lookup of the outcome would
  // let this word pass.
  assert.equal((await owner.get("/v1/approvals/past?outcome=constructor")).error?.message, "outcome 不对");
  assert.deepEqual(await idsAt(await server.addPerson(), "/v1/approvals/past"), []);
});
