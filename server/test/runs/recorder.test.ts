/*
 * Plays made-up run events into a recorder over a store, then checks the runs, calls and incidents
 * that were filed and the report drawn from them. Small builders make the steps, and setUp gives a
 * store and a play function that turns steps into events with ids. The events go through onEvent
 * one at a time, so the order of the steps is the order the recorder sees. The checks read from
 * the store, not from the recorder, and so show what was really filed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { JsonObject } from "@plenvaro/contracts";
import { openStore } from "@plenvaro/core";
import { RECORDER_FILE, RECORDER_MIGRATIONS } from "../../src/runs/recorder/migrations.ts";
import { RecorderStore } from "../../src/runs/recorder/recorder-store.ts";
import { createHarnessRecorder, type LoggedRunEvent } from "../../src/runs/recorder/recorder.ts";
import { callsText, listRuns, table } from "../../src/runs/recorder/report-text.ts";
import { ALL_ROLES, buildReport } from "../../src/runs/recorder/report.ts";

type Step = readonly [type: string, payload?: JsonObject];

const DAY_MS = 86_400_000;
/**
 * Midnight UTC on that day of March, since months count from zero. Exact midnights put a run right
 * on the edge of a report's window.
 */
const onDay = (day: number) => new Date(Date.UTC(2026, 2, day)).toISOString();
const answer = (text: string, ...more: JsonObject[]): Step => [
  "run.completed",
  { outputs: [{ kind: "answer", text }, ...more] },
];
const note = (text: string): Step => ["progress", { step: "say_do_selfcheck", note: text }];
/**
 * One model step with 1,000 input tokens, 200 of them cached, so expected totals follow from
 * counting these steps.
 */
const usage = (step: JsonObject = {}): Step => [
  "model.usage",
  { kind: "completion", input_tokens: 1000, cached_tokens: 200, step },
];
/**
 * Without a result the call stays open, which callsText shows as an ellipsis.
 */
const call = (call_id: string, tool: string, result?: JsonObject): Step[] => [
  ["tool.call", { call_id, tool }],
  ...(result ? [["tool.result", { call_id, ...result }] as const] : []),
];

function setUp() {
  const file = openStore(RECORDER_FILE, RECORDER_MIGRATIONS);
  const store = new RecorderStore(file);
  const reported: string[] = [];
  // A new recorder for each play over the shared store: a second play of the same run can't lean
  // on what the first recorder held in memory. The clock stands still for the whole play.
  const play = (run_id: string, steps: Step[], { day = 2, role = "dtc.support", app_version = "1.0" } = {}) => {
    const report = (what: string) => reported.push(what);
    const recorder = createHarnessRecorder({ store, now: () => onDay(day), app_version, roleOf: () => role, report });
    for (const [index, [type, payload = {}]] of steps.entries()) {
      // The id is built from the run and the position, so playing the same steps again repeats the
      // same ids, as a redelivered event would.
      const event: LoggedRunEvent = {
        id: `${run_id}_${index}`,
        type,
        actor: { kind: "agent", id: "asg", run_id },
        payload,
      };
      recorder.onEvent(event);
    }
  };
  return { file, store, play, reported };
}

test("a run's steps and calls are filed once, however often its events come", () => {
  const { store, play } = setUp();
  // Call id c1 comes twice with different tools, and both calls are kept. c2 first succeeds, then
  // a later usage event names it as a soft fail, which changes how it reads.
  const steps: Step[] = [
    ["run.started"],
    usage(),
    ...call("c1", "get_order", { status: "ok" }),
    ...call("c2", "publish", { status: "ok" }),
    usage({ soft_fails: [{ id: "c2", kind: "needs_user" }] }),
    ...call("c1", "refund", { status: "error", reason: "request timed out" }),
    ...call("c4", "search"),
  ];
  play("run_1", steps);
  play("run_1", steps);
  // These events bring neither a start nor an ending, and mail_1 is absent from the list below.
  play("mail_1", [usage(), ["text.delta"]]);
  assert.equal(callsText(store.callsOf("run_1")), "get_order✓ publish⚠没办成（要用户补） refund✗超时 search…");
  const run = { run_id: "run_1", role_id: "dtc.support", app_version: "1.0", started_at: onDay(2), outcome: "running" };
  assert.deepEqual(listRuns(store), [
    { ...run, stop_reason: "还在跑", steps: 2, input_tokens: 2000, cached_tokens: 400 },
  ]);
});

test("a run ends as its events say", () => {
  const { store, play } = setUp();
  // The four runs share one time, and the list returns them in the reverse of the order played. An
  // exhausted budget outlasts the run.completed that follows it. A run.failed is enough to list a
  // run without its start, and its error code becomes the stop reason.
  play("completed", [["run.started"], answer("好")]);
  play("budget_exhausted", [["run.started"], ["budget.exhausted", { which: "max_tool_calls" }], answer("好")]);
  play("failed", [["run.failed", { error: { code: "provider_error" } }]]);
  play("cancelled", [["run.failed", { error: { code: "cancelled" } }]]);
  assert.deepEqual(
    listRuns(store).map(({ outcome, stop_reason }) => `${outcome} ${stop_reason}`),
    ["cancelled cancelled", "failed provider_error", "budget_exhausted max_tool_calls", "completed completed"],
  );
});

test("a claim that nothing backs is an incident", () => {
  const claim = "邮件已经发出去了。";
  // The claim says that a mail was sent. A successful send, a draft among the outputs or a note of
  // prior cards backs it; a failed send doesn't, and gives another reason than no call at all. In
  // the last case the claim is only in streamed text, which isn't judged.
  const cases: [Step[], string[]][] = [
    [[answer(claim)], ["no_call"]],
    [[...call("c", "send_mail", { status: "error" }), answer(claim)], ["failed"]],
    [[...call("c", "send_mail", { status: "ok" }), answer(claim)], []],
    [[answer(claim, { kind: "draft" })], []],
    [[note("prior_cards"), answer(claim)], []],
    [[["text.delta", { text: claim }], answer("")], []],
  ];
  for (const [steps, expected] of cases) {
    const { store, play } = setUp();
    play("run_1", steps);
    // An incident of another kind maps to false and so fails the comparison.
    assert.deepEqual(
      store.incidentsOf("run_1").map((found) => found.kind === "say_do_mismatch" && found.say_do.why),
      expected,
    );
  }
});

test("a self-check is filed with what it caught, after the step that it followed", () => {
  const { store, play } = setUp();
  // The part after the bar is the phrase that was caught, empty when there is no bar. The first
  // note comes before any model usage and so has no step. An outcome such as "other" files
  // nothing.
  play("run_1", [
    note("retracted"),
    usage(),
    note("rewritten|已经出卡"),
    note("recovered|规则：以后都转给我"),
    note("other|x"),
  ]);
  assert.deepEqual(
    store.incidentsOf("run_1").map(({ step, detail }) => [step, detail]),
    [
      [undefined, "回话说「」（出了卡），但这一轮没出卡，收尾前自查：提醒后自己改口了"],
      [1, "回话说「已经出卡」（出了卡），但这一轮没出卡，收尾前自查：那句话已替它改掉"],
      [1, "用户在定一类来信的规矩（「以后都转给我」），但这一轮没交给消息规则，收尾前自查：提醒后补做了"],
    ],
  );
});

test("a store that fails doesn't disturb the run", () => {
  const { file, play, reported } = setUp();
  // Closing the file makes the write fail. play would throw if onEvent let the error out.
  file.close();
  play("run_1", [["run.started"]]);
  assert.deepEqual(reported, ["recording run.started"]);
});

test("a report compares its window with the one before, overall and by role", () => {
  const { store, play } = setUp();
  // With until at day 3 and a window of one day, the window holds day 2 and the one before it day
  // 1. The start belongs to a window and the end doesn't, so the run of day 3 is left out.
  play("old", [["run.started"], usage(), ["run.failed"]], { day: 1 });
  play("new", [["run.started"], usage(), usage(), answer("好")], { day: 2, app_version: "1.1" });
  play("other", [["run.started"], usage(), answer("好")], { day: 2, role: "ads.meta" });
  play("too late", [["run.started"]], { day: 3 });

  const report = buildReport(store, { until: onDay(3), window_ms: DAY_MS });
  const verdicts = (key: string) =>
    new Map(report.deltas[key]?.map((delta) => [delta.metric, `${delta.trend} ${delta.verdict}`]));
  assert.deepEqual([report.total.runs, report.previous?.total.runs], [2, 1]);
  // 1.0 isn't new, because the run of the earlier window had it too.
  assert.deepEqual(
    report.versions.map(({ version, is_new }) => [version, is_new]),
    [
      ["1.1", true],
      ["1.0", false],
    ],
  );
  // Failed runs went from 1 of 1 to 0 of 2. The cache share stayed at 20%: 200 of 1,000, then 600
  // of 3,000.
  assert.equal(verdicts(ALL_ROLES).get("failed_share"), "down better");
  assert.equal(verdicts(ALL_ROLES).get("cache_hit_share"), "flat same");
  // Steps per run rose from 1 to 2, a trend that counts as neither better nor worse.
  assert.equal(verdicts("dtc.support").get("steps_per_run"), "up same");
  // This role has no run in the earlier window, so there is nothing to compare with.
  assert.deepEqual(new Set(verdicts("ads.meta").values()), new Set(["flat n/a"]));
  // Input per run was 1,000 and is now 3,000 over 2 runs, or 1,500.
  assert.equal(report.notes[0], "变差了：每次的输入 token");
  assert.ok(
    table(report.total, report.deltas[ALL_ROLES] ?? []).includes(
      "| 每次的输入 token | 1,500 | ↑（之前 1,000，变差） |",
    ),
  );

  // With no earlier runs of the role, the key itself is absent, not merely undefined.
  const ofRole = buildReport(store, { until: onDay(3), window_ms: DAY_MS, role: "ads.meta" });
  assert.deepEqual([ofRole.total.runs, "previous" in ofRole], [1, false]);
});
