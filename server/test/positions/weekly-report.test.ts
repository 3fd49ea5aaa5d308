/*
 * Covers the weekly report from end to end and then its parts. The first test produces runs and
 * edited cards on a server and reads the report over HTTP; the rest call the week, spending,
 * report and advice functions directly with a fixed `NOW`. The spending test links costs to runs
 * by run id, so both lists must use the same ids.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { positionWeeklyReportPlainMarkdown, type PositionWeeklyReport } from "@plenvaro/contracts/reports";
import { adviceOf, type TrialChange } from "../../src/positions/weekly/advice.ts";
import { classifyUsagePurpose, type RunFact } from "../../src/positions/weekly/usage-purpose.ts";
import { weekSpanOf } from "../../src/positions/weekly/week.ts";
import { buildPositionWeeklyReport } from "../../src/positions/weekly/weekly-report.ts";
import { dataOf, givePosition, type Client } from "../../src/testing/index.ts";
import { cardsOf, decide, draftFor } from "../cards/card-kit.ts";
import { settled } from "../runs/run-kit.ts";
import { CARE, open, replies, startCare } from "./positions-kit.ts";

/**
 * A Sunday at 17:00 UTC, picked up by the zone test below: in Shanghai it is already Monday.
 */
const NOW = "2026-03-08T17:00:00.000Z";
const reportAt = (person: Client, query = "") =>
  dataOf(person.get<PositionWeeklyReport>(`${CARE}/weekly-report${query}`));

test("a week's report counts runs and decisions, and finds the sentence that people keep deleting", async (t) => {
  // The first scripted answer is an error, so the first of the two runs fails and gives the report
  // its one anomaly.
  const { server, owner } = await startCare(t, [{ status: 400, message: "no" }, ...replies(1)]);
  const colleague = await givePosition(server, await server.addPerson(), "customer-care");
  for (const summary of ["整理退款", "整理退货"]) await settled(owner, (await open(owner, { summary })).matter.id);
  // The matter's `position_id` is used as the proposer's `assignment_id`, which ties the cards
  // below to the owner's own post in customer care.
  const { position_id: assignment_id } = (await open(owner, { summary: "补发、转人工、差评" })).matter;
  const proposer = { kind: "agent", id: "test", assignment_id } as const;
  for (const name of ["小王", "小李", "小张"]) {
    // The first text has 亲，么么哒。 twice, yet the expected count is 3: a phrase counts once per card.
    // 只此一次。 is deleted from a single card and isn't reported.
    const text = `${name}你好。亲，么么哒。${name === "小王" ? "亲，么么哒。只此一次。" : ""}`;
    const { id } = await cardsOf(server).propose(draftFor([owner], { body: { text } }, { proposer }));
    await dataOf(decide(owner, id, { action: "approve_edited", edited_payload: { body: { text: `${name}你好。` } } }));
  }
  await server.advance(0);

  const report = await reportAt(owner);
  // The 2 fits the two runs, and the next two counts fit the three cards that were proposed and
  // decided.
  assert.deepEqual(
    report.funnel?.stages.map(({ count }) => count),
    [2, 3, 3, 0],
  );
  assert.deepEqual(report.anomalies?.items, [{ title: "1 次运行没跑成" }]);
  assert.deepEqual(
    report.rapport?.repeat_edits.map(({ phrase, count }) => [phrase, count]),
    [["亲，么么哒。", 3]],
  );
  // The report is personal: the colleague shares the position but has done nothing, so hers is as
  // blank as the owner's previous week.
  for (const blank of [await reportAt(colleague), await reportAt(owner, `?week_of=${report.week.prev_week_of}`)]) {
    assert.deepEqual([blank.empty, blank.summary], [true, undefined]);
  }
  // Well formed, but February has no 30th, so it is refused rather than rolled over into March.
  assert.equal((await owner.get(`${CARE}/weekly-report?week_of=2020-02-30`)).status, 400);
});

test("a week runs from Monday to Sunday in the brand's zone", () => {
  // Monday 9 March, 01:00 in Shanghai, so the week has just begun, at 16:00 UTC on the 8th.
  assert.equal(weekSpanOf(NOW, "Asia/Shanghai").since_at, "2026-03-08T16:00:00.000Z");
  const { since_at, until_at } = weekSpanOf(NOW, "America/New_York");
  // Summer time starts in New York on that Sunday, so the week opens at UTC-5 and closes at UTC-4.
  // Adding seven times 24 hours to the start would miss the end by an hour.
  assert.deepEqual([since_at, until_at], ["2026-03-02T05:00:00.000Z", "2026-03-09T03:59:59.999Z"]);
});

test("spending goes to the bucket of what it was for", () => {
  // The origin doubles as the run id, which is how the usage row with `run_id: "chat"` finds its
  // run further down.
  const run = (origin: string, drafts: number, after_failure = false): RunFact => ({
    run_id: origin,
    origin,
    drafts,
    after_failure,
  });
  // In order: a retry after a failure outranks the draft, a scheduled run is patrol even with a
  // draft, and a chat is split by whether it drafted something. Without a run the cost goes to
  // `other`.
  const runs = [run("chat", 1, true), run("schedule", 1), run("chat", 0), run("chat", 1), run("inbound", 0), undefined];
  const buckets = runs.map((one) => classifyUsagePurpose({ purpose: "run" }, one));
  assert.deepEqual(buckets, ["retry", "patrol", "chat", "draft", "patrol", "other"]);

  const report = buildPositionWeeklyReport({
    position_id: "ads",
    position_name: "投放",
    window: weekSpanOf(NOW, "UTC").window,
    now: NOW,
    currency: "CNY",
    proposed: [],
    decided: [],
    executions: [],
    runs: [run("chat", 0, true)],
    usage: [
      { purpose: "run", run_id: "chat", cost_base: 3 },
      { purpose: "web_search", cost_base: 1 },
    ],
  });
  const { credits, anomalies } = report;
  const markdown = positionWeeklyReportPlainMarkdown(report);
  assert.match(markdown, /本周共花 4 CNY/);
  assert.doesNotMatch(markdown, /积分/);
  // The 3 follows its run into `retry` and the web search goes to `data` without one. 3 of 4 is
  // the 75% that opens the anomaly's title.
  assert.deepEqual([credits?.total, credits?.by_purpose], [4, { retry: 3, data: 1 }]);
  assert.match(anomalies?.items[0]?.title ?? "", /^75%/);
});

test("a trial is judged by its outcome, then its status, then its window", () => {
  // Each case overrides the default `status: "trial"`. A verdict outranks `graduated`, which in
  // turn outranks a window that is still open. A date that can't be parsed is treated as a window
  // that has passed, and the advice is still to wait.
  const cases: [Partial<TrialChange>, string, RegExp][] = [
    [{ outcome: { verdict: "rollback" }, status: "graduated" }, "rollback", /没达标/],
    [{ status: "graduated", window: { eval_after: "2027-01-01" } }, "keep", /已转正/],
    [{ window: { eval_after: "2026-03-09T00:00:00Z" } }, "wait", /观察期到 2026-03-09，/],
    [{ window: { eval_after: "soon" } }, "wait", /观察期已到/],
  ];
  for (const [trial, wanted, why] of cases) {
    const { advice, reason } = adviceOf({ title: "t", status: "trial", ...trial }, Date.parse(NOW));
    assert.equal(advice, wanted);
    assert.match(reason, why);
  }
});
