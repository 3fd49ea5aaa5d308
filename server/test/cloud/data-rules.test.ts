/*
 * Checks the rules for paid data on the modules themselves, with no server running. Small fakes
 * play the cloud, the clock and the ledger's storage, while the credit meter works on a real
 * store. The meter's tests follow its order of calls: a check reserves credits, a submission ties
 * them to a task, and the end of the task replaces the estimate by the real cost. The remaining
 * tests cover pending tasks, paging, refusals, sources and usage as tables or short traces.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ApiError } from "@plenvaro/api";
import type { DataCapabilityView, DataTaskView } from "@plenvaro/api/routes/cloud/data";
import { openStore } from "@plenvaro/core";
import { passThroughError } from "../../src/cloud/account/pass-through-error.ts";
import { createKolPublicClient } from "../../src/cloud/creators.ts";
import { DataCreditMeter } from "../../src/cloud/data/credit-meter.ts";
import { dataLevelOf } from "../../src/cloud/data/data-level.ts";
import { DataService } from "../../src/cloud/data/data-service.ts";
import { estimateUnits } from "../../src/cloud/data/estimate-units.ts";
import { fillMemberUsage } from "../../src/cloud/data/member-usage.ts";
import { collectPendingTasks, settingsPendingLedger } from "../../src/cloud/data/pending-tasks.ts";
import { type DataTaskPort, dataTaskPortOf } from "../../src/cloud/data/task-ports.ts";
import { unwrap } from "../../src/cloud/data/unwrap.ts";
import { CLOUD_FILE, CLOUD_MIGRATIONS } from "../../src/cloud/files.ts";

/**
 * The plainest capability: it sets neither max_items nor default_items, so each case below adds
 * just what it is about.
 */
const LEADS: DataCapabilityView = {
  id: "leads",
  label_zh: "",
  label_en: "",
  group: "",
  mode: "async",
  unit: "lead",
  available: true,
  input: [],
};

test("for how many units a call is charged", () => {
  const emails = { ...LEADS, id: "data.youtube.channel_email" };
  const sync = { ...LEADS, mode: "sync" } as const;
  // A capability sold by the call costs one unit, whatever its lists hold. Channels are trimmed,
  // merged when equal, and dropped when blank or not text, so "a", " a ", "b", " " and 3 make 2. A
  // bare string counts as one. With lists of 3 and 7 and no maximum, the longest decides.
  const cases: [view: DataCapabilityView, input: Record<string, unknown>, max: number | undefined, units: number][] = [
    [{ ...LEADS, unit: "call" }, { a: [1, 2] }, 9, 1],
    [emails, { channels: ["a", " a ", "b", " ", 3] }, 9, 2],
    [emails, { channels: "a" }, undefined, 1],
    [LEADS, { a: [1, 2, 3], b: [1, 2, 3, 4, 5, 6, 7] }, undefined, 7],
    [LEADS, { a: [1] }, 0, 0],
    [{ ...LEADS, max_items: 5 }, {}, 50, 5],
    [{ ...LEADS, default_items: 20 }, { a: [1] }, undefined, 20],
    [LEADS, {}, undefined, 100],
    [sync, { limit: 30, a: [1] }, undefined, 30],
    [sync, { limit: "30", a: [1] }, undefined, 100],
    [sync, { limit: -30 }, undefined, 100],
  ];
  // A maximum of 0 is taken as 0 and not as missing, and 50 is cut to the capability's own limit
  // of 5. A default of 20 goes before a list of one. A sync capability follows its limit only if
  // that is a positive number: 30 counts, while "30" and -30 lead to the general 100.
  for (const [view, input, max, units] of cases) assert.equal(estimateUnits(view, input, max), units);
});

test("an action's cap can be reached and not passed, and a day's spending stays with its day", () => {
  const day = { today: "2026-03-02" };
  // The day is read from an object, so that the test can move it to and fro without a clock.
  const meter = new DataCreditMeter({
    store: openStore(CLOUD_FILE, CLOUD_MIGRATIONS),
    caps: () => ({ per_action_credits: 10, per_day_credits: 12 }),
    now: () => "2026-03-02T00:00:00.000Z",
    today: () => day.today,
  });
  const scope = { action_id: "step" };
  // The check itself already reserves the 9.9. With it, 0.2 more would make 10.1 and is refused,
  // while the 0.1 further down reaches exactly 10 and passes.
  const first = meter.check("leads", 9.9, scope);
  const over = { status: 402, details: { reason: "per_action_cap", estimate_credits: 0.2, cap_credits: 10 } };
  assert.throws(() => meter.check("leads", 0.2, scope), over);
  meter.taskSubmitted(first, "t1", 9.9);
  const last = meter.check("leads", 0.1, scope);
  // The second reservation ends up at the same task, as happens when a purchase is repeated. The
  // day then counts 9.9, not 10 or twice the amount.
  meter.taskSubmitted(last, "t1", 9.9);
  assert.equal(meter.daySpent(), 9.9);
  day.today = "2026-03-03";
  // The task ends a day later, but its cost of 2 replaces the 9.9 on the day of the reservation.
  // The second end, with 5, changes nothing, because a task is settled once.
  meter.taskFinished("t1", 2);
  meter.taskFinished("t1", 5);
  assert.equal(meter.daySpent(), 0);
  day.today = "2026-03-02";
  assert.equal(meter.daySpent(), 2);
  // Without an estimate the real cost stands in for it in the report. The day goes from 2 to 3.5.
  const report = meter.record(meter.check("leads", undefined, {}), 1.5);
  assert.deepEqual(
    [report.estimate_credits, report.day_spent_credits, report.spent_line],
    [1.5, 3.5, "这一步用了 1.5 积分。"],
  );
});

test("a task that the cloud took is found again after a crash in the moment of its answer", async () => {
  const store = openStore(CLOUD_FILE, CLOUD_MIGRATIONS);
  const clock = { now: () => "2026-03-02T00:00:00.000Z" };
  const caps = () => ({ per_action_credits: 10, per_day_credits: 10 });
  const meter = new DataCreditMeter({ store, caps, now: () => clock.now(), today: () => "2026-03-02" });
  const task = { id: "t1", status: "running", reserved_credits: 2 };
  const cloud = {
    linked: () => true,
    dataRouteOf: () => ({ order: ["plenvaro"], disabled: [] }),
    // Tells three requests apart by path: the list of capabilities, the search by idempotency key,
    // and the submission itself.
    async call(path: string) {
      const data = path.endsWith("capabilities") ? { capabilities: [{ ...LEADS, credits_per_unit: 1 }] } : task;
      return { ok: true, status: 200, data: path.includes("?idempotency_key=") ? { tasks: [task] } : data };
    },
  };
  const service = new DataService({ cloud, meter, clock });
  const crash = () => assert.fail("killed");
  // The callback fails after the cloud has taken the task, as if the process had died before
  // anyone noted its id. The submission rejects, but the reservation stays and later leads back to
  // the task.
  await assert.rejects(service.submit({ capability: "leads", input: {}, max_items: 2 }, { onTaken: crash }), /killed/);
  clock.now = () => "2026-03-02T00:06:00.000Z";
  const found: string[] = [];
  const look = () => service.findLostTasks(({ id }, capability) => found.push(`${capability} ${id}`));
  // The second look must not report the task again, and the day still counts its 2 credits once.
  await look();
  await look();
  assert.deepEqual([found, meter.daySpent()], [["leads t1"], 2]);
  // The fake cloud would accept any submission, so this refusal comes from the service, which
  // looks the capability up first.
  await assert.rejects(service.submit({ capability: "unlisted", input: {} }), { code: "not_found" });
});

test("pending tasks are settled once each, and one that fails to settle waits", async () => {
  // Starts as something that isn't a list, which the ledger must read as empty and not fail on.
  let stored: unknown = "no list";
  const ledger = settingsPendingLedger(
    () => stored,
    (entries) => (stored = entries),
  );
  assert.deepEqual(ledger.list(), []);
  const statuses: Record<string, string> = { done: "succeeded", cut: "cancelled", runs: "running", bad: "failed" };
  for (const task_id of ["gone", ...Object.keys(statuses), "odd"]) ledger.add({ task_id, meta: task_id });
  // A second entry for the same task replaces the first, so below only "again" is settled for it.
  ledger.add({ task_id: "gone", meta: "again" });
  const port: DataTaskPort = {
    submit: () => assert.fail(),
    async task(id): Promise<DataTaskView> {
      // A task unknown to the cloud is final: it is settled with no items and 0 credits. A cloud
      // that can't be reached says nothing about the task, so "odd" has to wait.
      if (id === "gone") throw new ApiError("not_found", "gone");
      if (id === "odd") throw new ApiError("provider_unavailable", "away");
      return { id, status: statuses[id] ?? "", credits: 3 };
    },
    // A cancelled task may still have delivered something, so its items and the cursor to the rest
    // are handed on too.
    items: async (id) => ({ items: [id], ...(id === "cut" && { next_cursor: "5" }) }),
  };
  const outcomes: unknown[] = [];
  const { collected, waiting } = await collectPendingTasks(port, ledger, ({ meta }, { items, next_cursor }) => {
    // A failure while settling keeps this one entry in the ledger for another try and doesn't stop
    // the others. It waits along with "runs" and "odd", which makes 3.
    if (meta === "bad") throw new Error("can't settle");
    outcomes.push([meta, items, next_cursor]);
  });
  assert.deepEqual(outcomes, [
    ["done", ["done"], undefined],
    ["cut", ["cut"], "5"],
    ["again", [], undefined],
  ]);
  assert.deepEqual(
    collected.map(({ status, credits }) => [status, credits]),
    [
      ["succeeded", 3],
      ["cancelled", 3],
      ["gone", 0],
    ],
  );
  assert.equal(waiting, 3);
  assert.deepEqual(
    ledger.list().map(({ task_id }) => task_id),
    ["runs", "bad", "odd"],
  );
});

test("a result that is cut says where it goes on", async () => {
  let pages = 0;
  // Always offers a further page, so only the limit of 50 pages ends the loop. The items are then
  // 0 to 49, and the cursor "50" tells the caller where to go on.
  const endless = { items: async () => ({ items: [pages++], next_cursor: String(pages) }) };
  const { items, next_cursor } = await dataTaskPortOf(() => endless as never).items("t");
  assert.deepEqual([items.length, next_cursor], [50, "50"]);
});

test("what the cloud's refusals become", () => {
  // Status 0 stands for a cloud that was not reached. The messages name the action passed to
  // unwrap, so that a person can tell what failed.
  const answers: [status: number, code: string, message: RegExp][] = [
    [0, "provider_unavailable", /取清单不了（联系不上）/],
    [402, "budget_exhausted", /去"账号与积分"里充值/],
    [404, "not_found", /没有这项能力/],
    [410, "not_found", /过了保留期/],
    [409, "conflict", /还没跑完/],
    [429, "rate_limited", /上限/],
    [501, "not_implemented", /还没有开通/],
    [500, "provider_unavailable", /没有取清单成/],
    [418, "invalid_input", /没答应这一次取清单/],
  ];
  for (const [status, code, message] of answers) {
    assert.throws(() => unwrap({ ok: false, status }, "取清单"), { code, message });
  }
  // A success without data is treated as an error too, so callers of unwrap never have to handle a
  // missing result.
  assert.throws(() => unwrap({ ok: true, status: 200 }, "取清单"), { code: "invalid_input" });

  const reason = { details: { reason: "r" } };
  // The status alone doesn't decide: a 404 with a reason is a refusal of the input, and without
  // one the route is missing. A 409 stays a conflict only if the body says so.
  const ofSignIn: [status: number, body: object, code: string][] = [
    [404, {}, "not_implemented"],
    [404, reason, "invalid_input"],
    [429, { details: { retry_after: 7 } }, "rate_limited"],
    [409, { code: "conflict" }, "conflict"],
    [409, {}, "provider_error"],
    [403, {}, "invalid_input"],
    [500, {}, "provider_error"],
  ];
  for (const [status, body, code] of ofSignIn) assert.equal(passThroughError(status, body).code, code);
  assert.deepEqual(passThroughError(429, { details: { retry_after: 7 } }).headers, { "Retry-After": "7" });
  // Details without a known field are dropped and not passed on to the client.
  assert.equal(passThroughError(400, { details: { other: 1 } }).details, undefined);
});

test("where data comes from, whose usage is whose, and how healthy a creator looks", async () => {
  const from = (order: string[], disabled: string[], linked: boolean) =>
    dataLevelOf({ dataRouteOf: () => ({ order, disabled }), linked: () => linked }, "leads");
  // The first source is switched off, so the next one in the order is used. The two cases after it
  // have no source left and must give different explanations.
  assert.deepEqual(from(["own", "plenvaro"], ["own"], true), { level: "plenvaro" });
  assert.match(JSON.stringify(from(["plenvaro"], [], false)), /还没有关联/);
  assert.match(JSON.stringify(from(["plenvaro"], ["plenvaro"], true)), /来源都关掉了/);

  const none = { credits: 0, quantity: 0, calls: 0, blocks: {} };
  const report = { rows: [{ key: "a", ...none, credits: 5 }], unattributed: { ...none, credits: 2 }, total_credits: 7 };
  const input = { self: "b", names: new Map([["b", "Bo"]]), active: ["a", "b"] };
  // With scope "self", neither the other member's 5 credits nor the 2 that belong to nobody may
  // show, not even in the total. A member without usage gets a row of zeros.
  const own = fillMemberUsage(report, { ...input, scope: "self" });
  assert.deepEqual(own, { rows: [{ key: "b", name: "Bo", ...none }], unattributed: none, total_credits: 0 });
  assert.deepEqual(fillMemberUsage(report, { ...input, scope: "all" }).rows[1], { key: "b", name: "Bo", ...none });

  const paths: string[] = [];
  const answering = (data: object) =>
    createKolPublicClient(async (path) => {
      paths.push(path);
      return { ok: true, status: 200, data };
    });
  const risks = (count: number) => answering({ risk_flags: Array.from({ length: count }, () => "x") });
  const healthOf = async (count: number) => {
    const report = await risks(count).audit("x/y", "h");
    return report.ok && report.data.health;
  };
  // Each audit lists as many risks as asked for. Three bring the health down to 20, and twelve
  // can't push it below 0.
  assert.deepEqual([await healthOf(3), await healthOf(12)], [20, 0]);
  const unreadable = createKolPublicClient(async () => ({ ok: true, status: 200 }));
  // An answer marked as ok but without data comes out as a failure, and nothing is thrown.
  assert.deepEqual([(await unreadable.browse({})).ok, (await unreadable.audit("x", "h")).ok], [false, false]);
  await answering({}).browse({ q: "" });
  await answering({}).browse({ q: "a&b", followers_band: { min: 5 } });
  // The two audits asked for the same path, so the first is left out. A slash in a name is
  // escaped, or it would split the path. An empty query is not sent at all, and "&" is encoded so
  // that it can't begin another parameter.
  assert.deepEqual(paths.slice(1), ["/creators/x%2Fy/h/audit", "/creators", "/creators?q=a%26b&min_followers=5"]);
});
