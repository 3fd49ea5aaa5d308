/*
 * Runs the server's scheduled jobs by moving a test clock, then checks what they left behind:
 * plans, reviews, cards and the next planned run. Some tests add a small feature that replaces a
 * service the jobs call, which lets a refresh fail or hang on demand. The order of clock moves
 * matters, since a replacement or a role has to be in place before the move that triggers the job.
 * Local midnight falls at 16:00 UTC in the expected periods.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { test } from "node:test";
import { DAY_MS, HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import type { ScheduledTask } from "@plenvaro/schedule/scheduling";
import { defineFeature } from "../../src/assembly/feature.ts";
import { jobs } from "../../src/jobs/feature.ts";
import { dataOf, startTestServer, type InProcessServer } from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import { brandOf, holderOf } from "../runs/run-kit.ts";

const TUESDAY_EVENING = "2026-03-03T10:00:00.000Z";

/**
 * Looks the feature up on each call, so a test that has restarted the server gets the store of the
 * running one.
 */
async function workOf(server: InProcessServer) {
  return (await brandOf(server).use(work)).work;
}

/**
 * Reads the schedules through the owner's API and gives undefined when none has this handler, so
 * callers have to allow for a missing job.
 */
async function jobOf(server: InProcessServer, handler: string): Promise<ScheduledTask | undefined> {
  const tasks = await dataOf(server.owner.get<ScheduledTask[]>("/v1/schedules?scope=workspace"));
  return tasks.find((task) => task.handler === handler);
}

test("a morning brings one plan card, from the evening's review, and adopting it writes the plan once", async (t) => {
  const server = await startTestServer(t);
  const { person_id } = server.owner;
  await server.addPerson();
  const todo = (await workOf(server)).createTodo({ title: "交周报", owner: person_id, due: TUESDAY_EVENING });
  await server.advance(0);
  await server.advance(8 * HOUR_MS);
  await server.advance(13 * HOUR_MS);
  assert.ok(
    (await workOf(server)).store.findPlan(server.owner.workspace_id, person_id, "2026-03-03"),
    "relayed at seven",
  );
  await server.advance(HOUR_MS);
  // Runs the planning job by hand after the morning's card has been raised. A second card in the
  // list below would mean that the job doesn't recognise the day it has already planned.
  await dataOf(server.owner.post(`/v1/schedules/${(await jobOf(server, "jobs.daily-plans"))?.id}/run`));
  const { cards } = brandOf(server);
  const [card = assert.fail(), second] = cards.list({ kind: "daily_plan" });
  assert.equal(second, undefined);

  // The decision needs the token from the card's latest delivery. With no delivery it becomes an
  // empty string.
  const { decision_token = "" } = card.deliveries.at(-1) ?? {};
  await cards.decide(card.id, person_id, {
    action: "approve",
    selected_option_id: "adopt",
    decision_token,
    via: "workstation",
  });
  await server.advance(0);
  await server.restart();
  await server.advance(0);
  const store = await workOf(server);
  assert.partialDeepStrictEqual(store.getPlan(card.subject.object.id), {
    state: "adopted",
    created_todo_ids: [todo.id],
  });
  assert.ok(store.requireTodo(todo.id).scheduled);
});

test("late reviews cover the period in which they were due, with the digests in the week's", async (t) => {
  const server = await startTestServer(t);
  await server.advance(0);
  await server.stayDownFor(32 * DAY_MS);
  // Has to be set before the next advance, which makes up the missed reviews. Set later, the
  // weekly card would lack the digests checked below.
  server.inside.shared(work).digests = async () => ({ promotable: [{ tag_key: "shipping" }] });
  await server.advance(0);
  const store = await workOf(server);
  const ends = (["day", "week", "month"] as const).map((kind) =>
    store.listReviews({ kind }).map(({ period }) => period.end),
  );
  // After 32 days down there is one review of each kind, for the first period that came due: the
  // day ends on 2 March, the week on 8 March and the month on 31 March, each at 16:00 UTC. Later
  // periods aren't made up one by one.
  assert.deepEqual(ends, [["2026-03-02T16:00:00.000Z"], ["2026-03-08T16:00:00.000Z"], ["2026-03-31T16:00:00.000Z"]]);
  const raised = brandOf(server).cards.list({ kind: ["review", "weekly_review"] });
  assert.equal(raised.length, 1, "a quiet review brings no card");
  assert.partialDeepStrictEqual(raised[0]?.payload, { digests: { promotable: [{ tag_key: "shipping" }] } });
});

test("a day's review card is gone from the queue the next morning", async (t) => {
  const server = await startTestServer(t);
  const { identity } = server.inside;
  for (const { id } of identity.listOrganizations()) identity.updateOrganization(id, { mode: "peers" });
  (await workOf(server)).createTodo({ title: "对账", owner: server.owner.person_id, due: server.now() });
  const states = () =>
    brandOf(server)
      .cards.list({ kind: "review" })
      .map(({ state }) => state);
  await server.advance(0);
  await server.advance(8 * HOUR_MS);
  assert.deepEqual(states(), ["pending"]);
  // Eight hours bring the card and fourteen more expire it, so it is gone 22 hours after the start
  // without anybody deciding it.
  await server.advance(14 * HOUR_MS);
  assert.deepEqual(states(), ["expired"]);
});

test("an owner moves the weekly review in words, and it stays there", async (t) => {
  const server = await startTestServer(t);
  const path = "/v1/weekly-reports/review";
  assert.equal((await (await server.addPerson()).put(path, { when: "周五 15:30" })).status, 403);
  // "Next week" names neither a day nor a time and is refused. The accepted phrase below is stored
  // in a normal form, half past three on Friday afternoon becoming 15:30.
  assert.equal((await server.owner.put(path, { when: "下周" })).status, 400);
  await dataOf(server.owner.put(path, { when: "每周五下午3点半" }));
  await server.restart();
  assert.partialDeepStrictEqual(await dataOf(server.owner.get("/v1/weekly-reports")), [{ when: "周五 15:30" }]);
});

test("a job for a role runs only while somebody holds it", async (t) => {
  let runs = 0;
  const gated = defineFeature({
    name: "gated",
    jobs: { sweep: { everyMs: HOUR_MS, forRoles: ["test.clerk"], run: () => (runs += 1) } },
  });
  const server = await startTestServer(t, { features: [gated] });
  await server.advance(2 * HOUR_MS);
  const clerk = await holderOf(server, {});
  // Two hourly runs went by while nobody held the role. The count of 0 here shows that a new
  // holder doesn't cause them to be made up; the next full hour gives the first run, and the hour
  // after the revocation adds none.
  await server.advance(0);
  assert.equal(runs, 0);
  await server.advance(HOUR_MS);
  server.inside.roles.assignments.revoke(clerk.assignment_id);
  await server.advance(HOUR_MS);
  assert.equal(runs, 1);
});

test("the token refresh plans its next run also after a failure, and a store that fails doesn't stop the pruning", async (t) => {
  const pruned: string[] = [];
  const services = defineFeature({
    name: "services",
    start(inside) {
      const slots = inside.shared(jobs);
      // The refresh rejects, but the expiries are still read for the next run. "junk" is passed
      // over, and the expiry at 10:00 UTC gives a run at 09:50, ten minutes ahead.
      slots.tokens = { refresh: () => Promise.reject(new Error("refused")), expiries: () => ["junk", TUESDAY_EVENING] };
      // One raw store rejects while the other records the time it was given. A single entry in the
      // record shows that the failure of one doesn't keep the other from being pruned.
      slots.rawStores.channels = () => Promise.reject(new Error("locked"));
      slots.rawStores.mail = (_brand, at) => pruned.push(at);
      return undefined;
    },
  });
  const server = await startTestServer(t, { features: [services] });
  await server.advance(MINUTE_MS);
  const retimed = { state: "active", last_error: "refused", next_fire_at: "2026-03-03T09:50:00.000Z" };
  assert.partialDeepStrictEqual(await jobOf(server, "jobs.token-refresh"), retimed);
  await server.advance(DAY_MS);
  assert.deepEqual(pruned, [server.now()]);
  assert.equal(server.reports.splice(0).length, 2);
});

test("a token refresh that never ends has planned the next one already", async (t) => {
  const begun = Promise.withResolvers<void>();
  let hangs = false;
  const services = defineFeature({
    name: "services",
    start(inside) {
      // While hangs is false the refresh ends at once. Afterwards it resolves begun and then waits
      // for its signal to abort, so the test knows that the run has started and isn't over.
      const refresh = async (_brand: unknown, signal: AbortSignal) => hangs && (begun.resolve(), once(signal, "abort"));
      inside.shared(jobs).tokens = { refresh, expiries: () => [] };
      return undefined;
    },
  });
  const server = await startTestServer(t, { features: [services] });
  await server.advance(MINUTE_MS);
  hangs = true;
  await server.moveClock(HOUR_MS);
  await begun.promise;
  // The times are ISO strings in one format, so comparing them as text compares the moments. A
  // missing job or time becomes an empty string, which is never greater, and the assertion fails.
  assert.ok(((await jobOf(server, "jobs.token-refresh"))?.next_fire_at ?? "") > server.now());
});

test("a week of the server's own jobs leaves no error", async (t) => {
  const server = await startTestServer(t);
  await server.advance(0);
  await server.advance(7 * DAY_MS);
  const handlers = ["jobs.price-refresh", "jobs.daily-learning", "jobs.weekly-skills", "jobs.raw-stores"];
  for (const handler of handlers) {
    const { fire_count, last_error } = (await jobOf(server, handler)) ?? {};
    // The handler's name is part of the compared list so that a failure tells which job it was.
    assert.deepEqual([handler, fire_count, last_error], [handler, 1, undefined]);
  }
  assert.deepEqual(server.reports, []);
});
