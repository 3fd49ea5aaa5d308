/*
 * Checks what helps a person plan their work: daily plans, goals, the home view, reviews, calendar
 * slots, preferences and due dates. Tests replace sources on the shared work object, such as
 * orders or duplicates, before they send the requests that read them. The clock starts on Monday 2
 * March 2026 and moves with server.advance(). Days are those of the brand's time zone, +08:00
 * except in the last test, so a day begins at 16:00 UTC of the day before.
 */
import assert from "node:assert/strict";
import { mkdirSync, readdirSync, rmdirSync, writeFileSync } from "node:fs";
import { test } from "node:test";
import type { HomeView } from "@plenvaro/api";
import type { InboxShowPrefs } from "@plenvaro/contracts/team";
import { dataOf, startTestServer, type Client } from "@plenvaro/server/testing";
import type { AdoptedPlan, CalendarItem, DailyPlan, Review, SlotProposal, WorkHours } from "@plenvaro/work";
import { settleOwnCard } from "../../src/cards/settle-own-card.ts";
import { work } from "../../src/work/feature.ts";
import { draftFor } from "../cards/card-kit.ts";
import { addTodo, DAY_MS, itemsOf, titlesOf } from "./work-kit.ts";

const FEBRUARY_AND_MARCH = { start: "2026-02-01", end: "2026-04-01" };

const homeOf = (client: Client) => dataOf(client.get<HomeView>("/v1/work/home"));
/**
 * The title repeats the query, so that a goal's value can be looked up by its query.
 */
const setGoal = (client: Client, query: string, level = "personal") =>
  client.post("/v1/goals", { level, title: query, metric: { query }, target: 1000, period: FEBRUARY_AND_MARCH });

test("a plan that is adopted twice at once makes each todo once, and is nobody else's to adopt", async (context) => {
  const server = await startTestServer(context);
  const { owner } = server;
  server.inside.shared(work).orders = async () => [];
  for (const query of ["sales.total", "orders.count"]) await dataOf(setGoal(owner, query));
  const plan = await dataOf(owner.post<DailyPlan>("/v1/plans/today"));
  const adopt = (client: Client) => client.post<AdoptedPlan>(`/v1/plans/${plan.id}/adopt`);
  // Asked while the plan is still open, so the 404 is due to the person and not to the plan's
  // state.
  assert.equal((await adopt(await server.addPerson())).status, 404);

  const [first, second] = await Promise.all([dataOf(adopt(owner)), dataOf(adopt(owner))]);
  assert.deepEqual([first.todos.length, second], [2, first]);
  assert.deepEqual(
    await titlesOf(owner, "/v1/todos"),
    plan.suggestions.map(({ title }) => title),
  );
  assert.equal((await homeOf(owner)).plan?.state, "adopted");
});

test("a goal has no value until orders have a source, and then counts those of its period", async (context) => {
  const server = await startTestServer(context);
  const { owner } = server;
  // "constructor" is no metric, but plain JavaScript objects inherit a property of that name. A
  // lookup that took it for one would not leave this goal without a value.
  for (const query of ["sales.total", "refunds.total", "orders.count", "constructor"])
    await dataOf(setGoal(owner, query));
  const values = async () => new Map((await homeOf(owner)).goals.map(({ title, value }) => [title, value]));
  assert.deepEqual(new Set((await homeOf(owner)).goals.map(({ status }) => status)), new Set(["no_data"]));

  // At +08:00 the first order falls on 1 February 00:00, the start of the period, and counts; the
  // last falls on 1 April 00:00, its end, and doesn't. Sales are net of refunds: 0.1 + 10.2 - 10
  // must be exactly 0.3, which plain floating-point sums miss, so the result has to be rounded.
  server.inside.shared(work).orders = async () => [
    { created_at: "2026-01-31T16:00:00Z", total_price: 0.1, refunded_amount: 0 },
    { created_at: "2026-03-01T00:00:00Z", total_price: 10.2, refunded_amount: 10 },
    { created_at: "2026-03-31T16:00:00Z", total_price: 99, refunded_amount: 0 },
  ];
  const expected = { "sales.total": 0.3, "refunds.total": 10, "orders.count": 2, constructor: undefined };
  assert.deepEqual(await values(), new Map(Object.entries(expected)));

  const ann = await server.addPerson();
  assert.equal((await setGoal(ann, "orders.count", "company")).status, 403);
  await dataOf(setGoal(owner, "approvals.pending_replies", "company"));
  // Ann gets the company goal alone, not the owner's four personal ones.
  assert.equal((await itemsOf(ann, "/v1/goals")).length, 1);
});

test("the home view counts today's cards, and a review those of its period", async (context) => {
  const server = await startTestServer(context);
  const { owner } = server;
  const { cards } = server.inside.brands.forWorkspace(owner.workspace_id);
  const propose = (body: string) => cards.propose(draftFor([owner], { body }, { kind: "policy_change" }));
  server.inside.shared(work).duplicates = async () => [{ pair: "a-b" }];
  await settleOwnCard(cards, await propose("Monday's"), owner.person_id);
  await addTodo(owner, "Monday's", { due: "2026-03-02" });
  await server.advance(DAY_MS);
  await settleOwnCard(cards, await propose("Tuesday's"), owner.person_id);
  await propose("waits");
  // A hold_until that is no time makes this the one blocked card in the report, and it isn't among
  // those waiting.
  await cards.propose(draftFor([owner], { body: "Hello", hold_until: "no time" }));
  await addTodo(owner, "Tuesday's", { due: "2026-03-03" });

  const review = (kind: string) => dataOf(owner.post<Review>("/v1/reviews", { kind }));
  const [day, week, month] = [await review("day"), await review("week"), await review("month")];
  // The periods start at local midnight on Tuesday 3, Monday 2 and Sunday 1 March. So the day
  // counts one settled card, the week and the month two, and the duplicates appear in the longer
  // two.
  assert.deepEqual(
    [day, week, month].map(({ period, cards, duplicates }) => [period.start, cards.you_handled, duplicates?.length]),
    [
      ["2026-03-02T16:00:00.000Z", 1, undefined],
      ["2026-03-01T16:00:00.000Z", 2, 1],
      ["2026-02-28T16:00:00.000Z", 2, 1],
    ],
  );
  const home = await homeOf(owner);
  assert.deepEqual(home.report, { ai_handled: 0, you_handled: 1, auto_sent: 0, blocked: 1 });
  // The morning has brought a plan card too.
  assert.deepEqual(home.today.due, { todos: 1, overdue: 1, cards_waiting: 2 });
  // The home view shows the day's review, although the month's was made last.
  assert.deepEqual([home.today.timeline.map(({ title }) => title), home.review?.id], [["Tuesday's"], day.id]);
  assert.deepEqual(await itemsOf(await server.addPerson(), "/v1/reviews"), []);
});

test("slots lie in one's own hours, around one's own calendar, and are only for one's own todos", async (context) => {
  const server = await startTestServer(context);
  const { owner } = server;
  const at = (hour: number) => `2026-03-02T${hour}:00:00+08:00`;
  const meetings = [{ id: "m", title: "周会", start: at(14), end: at(15) }];
  server.inside.shared(work).calendarFeeds.push({ layers: ["meeting"], read: async () => ({ meetings }) });
  // Minutes from midnight, 840 to 1200. Without a buffer a slot may begin right where another
  // entry ends.
  await dataOf(owner.put("/v1/work/hours", { start_min: 14 * 60, end_min: 20 * 60, live_buffer_min: 0 }));
  await addTodo(owner, "排好的", { scheduled: { start: at(15), end: at(16) } });
  const anns = await addTodo(await server.addPerson(), "Ann's", { scheduled: { start: at(16), end: at(17) } });
  const todo_ids = [anns.id, "todo_missing", (await addTodo(owner, "回信")).id];

  const asked = owner.post<{ proposals: SlotProposal[] }>("/v1/calendar/slots", { from: at(10), to: at(23), todo_ids });
  const firsts = (await dataOf(asked)).proposals.map(({ title, candidates }) => [title, candidates[0]?.start]);
  assert.deepEqual(firsts, [["回信", "2026-03-02T08:00:00.000Z"]]);
  assert.deepEqual(await titlesOf(owner, "/v1/calendar"), ["周会", "排好的"]);
  assert.equal((await itemsOf<CalendarItem>(owner, "/v1/calendar?sources=todo,todo")).length, 1);
  assert.equal((await owner.get("/v1/calendar?sources=todo,a,b")).error?.message, "认不出这些图层：a, b");
});

test("preferences are each person's and outlast a restart; a damaged file is kept, and a failed write is told", async (context) => {
  const server = await startTestServer(context);
  const { owner } = server;
  const ann = await server.addPerson();
  const brand = server.inside.brands.forWorkspace(owner.workspace_id);
  const [directory, hoursFile] = [brand.directory, brand.pathOf("work-hours.json")];
  await dataOf(owner.patch("/v1/inbox/show", { sources: { chat: false }, positions: { ads: false } }));
  // A second patch must keep what the first one set.
  await dataOf(owner.patch("/v1/inbox/show", { chat_sound: true }));
  // Valid JSON of the wrong shape, so parsing alone would not notice the damage.
  writeFileSync(hoursFile, "[]");

  await server.restart();
  const shown = async (client: Client) => {
    const { sources, hidden_positions, chat_sound } = await dataOf(client.get<InboxShowPrefs>("/v1/inbox/show"));
    return [sources.chat, hidden_positions, chat_sound];
  };
  assert.deepEqual(
    [await shown(owner), await shown(ann)],
    [
      [false, ["ads"], true],
      [true, [], false],
    ],
  );
  assert.ok(readdirSync(directory).some((name) => name.startsWith("work-hours.json.damaged")));

  // mkdirSync throws if the path exists, so this also shows that the damaged file was moved aside.
  // A directory in the file's place then makes the write fail.
  mkdirSync(hoursFile);
  assert.equal((await owner.put("/v1/work/hours", { weekends: true })).status, 500);
  rmdirSync(hoursFile);
  // The change that could not be written must not live on in memory.
  assert.equal((await dataOf(owner.get<WorkHours>("/v1/work/hours"))).weekends, false);
  assert.equal(server.reports.length, 2);
  assert.equal((await ann.patch("/v1/work/settings", { handoff_days: 9 })).status, 403);
});

test("a todo that is due on a date beyond a clock change falls on that day", async (context) => {
  const server = await startTestServer(context);
  // Its clocks go back on 5 April.
  const down = {
    name: "Down under",
    kind: "shared",
    owner_id: server.owner.person_id,
    tz: "Australia/Sydney",
  } as const;
  const ann = await server.addPerson({ workspace_id: server.inside.identity.createWorkspace(down).id });
  assert.equal((await addTodo(ann, "t", { due: "2026-04-10" })).due, "2026-04-10T00:00:00+10:00");
});
