/*
 * Checks the rules of automations on small tables of input and expected result: how a timing is
 * read, worded, upgraded and edited, what effect a prompt has, and how the patrol judges a run and
 * a model's notes. No server is started. The clock is one fixed moment, and the run store is a
 * plain object.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { JsonObject } from "@plenvaro/contracts";
import type { Finding } from "../../src/automation/patrol/findings.ts";
import { adviceOf, parseModel } from "../../src/automation/patrol/report.ts";
import { judgeRun, type RunStore } from "../../src/automation/patrol/verdicts.ts";
import { officialRecord } from "../../src/automation/timing/records.ts";
import { keepDtstart } from "../../src/automation/timing/rrule-text.ts";
import { settleStartDate } from "../../src/automation/timing/start-date.ts";
import { upgradeToRRule } from "../../src/automation/timing/upgrade.ts";
import { whenText } from "../../src/automation/timing/when-text.ts";
import { officialZone } from "../../src/automation/timing/zones.ts";
import { effectOf } from "../../src/automation/words.ts";
import { START_TIME } from "../../src/testing/index.ts";

const nowMs = Date.parse(START_TIME);
const recordOf = (selector: JsonObject) =>
  officialRecord({ id: "a", title: "t", prompt: "p", selector, companyZone: "+08:00", nowMs });

test("offsets of whole hours become zones", () => {
  // Etc names carry the opposite sign, so +8 becomes Etc/GMT-8. Half-hour offsets and +15 have no
  // such zone and come back as they were.
  const zones = ["+8", "UTC-05:00", "+05:30", "+00:00", "gmt", "+15", " Asia/Tokyo "].map(officialZone);
  assert.deepEqual(zones, ["Etc/GMT-8", "Etc/GMT+5", "+05:30", "UTC", "UTC", "+15", "Asia/Tokyo"]);
});

test("timings read as a person says them, and are upgraded only where the occurrences stay", () => {
  // The flag tells whether the timing becomes an RRULE. 5400 seconds are 90 whole minutes and do;
  // 90 seconds and a time with half a second do not. The second cron rule names both a day of the
  // month and a weekday, which cron joins with "or" and an RRULE with "and". The last two are
  // rules already.
  const cases: [JsonObject, string, boolean][] = [
    [{ weekly: { time: "09:00:00", weekdays: [5, 1, 3, 2, 4] } }, "每个工作日 09:00", true],
    [{ daily: { time: "09:00:00" } }, "每天 09:00", true],
    [{ daily: { time: "09:00:00.500" } }, "每天 09:00", false],
    [{ every_seconds: 5400 }, "每隔 90 分钟", true],
    [{ every_seconds: 90 }, "每隔 90 秒", false],
    [{ cron: { expression: "*/30 9 * * 0" } }, "按定时规则「*/30 9 * * 0」", true],
    [{ cron: { expression: "0 9 1 * 1" } }, "按定时规则「0 9 1 * 1」", false],
    [{ rrule: "FREQ=WEEKLY;BYDAY=MO,TH;BYHOUR=9;BYMINUTE=0" }, "每周一、四 09:00", false],
    [{ rrule: "DTSTART:20260305T010000Z\nRRULE:FREQ=DAILY;COUNT=1" }, "2026-03-05 01:00 一次", false],
  ];
  for (const [selector, text, isUpgraded] of cases) {
    const record = recordOf(selector);
    assert.deepEqual([whenText(record), upgradeToRRule(record, nowMs) !== undefined], [text, isUpgraded]);
  }
});

test("a timing that can't be read is refused with its code", () => {
  const cases: [JsonObject, string][] = [
    [{}, "invalid_selector"],
    [{ every_seconds: 60, after_seconds: 5 }, "invalid_selector"],
    [{ rrule: "FREQ=WEEKLY;BYDAY=MO" }, "invalid_rule"],
    [{ daily: { time: "09:00:00", time_zone: "Mars/Base" } }, "invalid_time_zone"],
    [{ at: "2020-01-01T00:00:00Z" }, "not_future"],
  ];
  for (const [selector, code] of cases) assert.throws(() => recordOf(selector), { code });
});

test("an edit keeps the start date, and the weekday that its own implied, unless the person spoke of it", () => {
  const old = "DTSTART:20260202T090000Z\nRRULE:FREQ=DAILY";
  const next = "DTSTART:20260401T100000Z\nRRULE:FREQ=WEEKLY";
  // The start goes back to 2 February and only the hour moves to ten. 1 April 2026 is a Wednesday
  // and 2 February a Monday, so without BYDAY=WE the rule would move to Mondays.
  assert.deepEqual(settleStartDate(next, old, nowMs, "改成每周三十点"), {
    rrule: "DTSTART:20260202T100000Z\nRRULE:FREQ=WEEKLY;BYDAY=WE",
    kept: { kept: "2026-02-02", asked: "2026-04-01" },
  });
  assert.deepEqual(settleStartDate(next, old, nowMs, "从四月开始每周三"), { rrule: next });
  // A COUNT runs from the start date, so an earlier start would use up occurrences in the past.
  assert.deepEqual(settleStartDate(`${next};COUNT=3`, old, nowMs, undefined), { rrule: `${next};COUNT=3` });
  assert.equal(keepDtstart("FREQ=DAILY;BYHOUR=9", old), `${old};BYHOUR=9`);
});

test("a prompt's effect", () => {
  // A report sent to oneself only reads, but one further recipient makes it sending. The last
  // prompt has 发 only inside the word for shipping goods.
  const prompts = ["把日报发给我", "把日报发给我，再发给客户", "Reply to new mail", "更新任务表", "看看发货情况"];
  assert.deepEqual(prompts.map(effectOf), ["read_only", "sends", "sends", "writes", "read_only"]);
});

test("a run is empty when no call really worked, or it only claimed to have worked", () => {
  const [soft, real] = [{ status: "ok", error_kind: "soft_failure" }, { status: "ok" }];
  const [claim, retracted] = [
    { kind: "say_do_mismatch" },
    { kind: "say_do_selfcheck", self_check: { outcome: "retracted" } },
  ];
  // One retraction sets off one claim: a pair leaves a good run even without calls, while two
  // claims and one retraction leave an empty one. A single call that really worked outweighs a
  // claim.
  const cases: [string, object[], object[], string][] = [
    ["completed", [soft, soft], [], "empty"],
    ["completed", [soft, real], [claim], "good"],
    ["completed", [], [claim, retracted], "good"],
    ["completed", [], [claim, claim, retracted], "empty"],
    ["budget_exhausted", [real], [], "failed"],
    ["cancelled", [soft], [], "unknown"],
  ];
  for (const [outcome, calls, incidents, verdict] of cases) {
    const store = { getRun: () => ({ outcome }), callsOf: () => calls, incidentsOf: () => incidents };
    assert.equal(judgeRun(store as unknown as RunStore, "run"), verdict);
  }
});

test("of a model's notes the patrol takes only what fits a finding", () => {
  const finding: Finding = { kind: "stale_matter", matter_id: "m", title: "t", idle_days: 9 };
  // Notes are numbered from 1, so with one finding 0 and 2 point at nothing. The note that fits
  // has its cause cut from 200 characters to 80, and its blank advice gives way to the standard
  // one.
  const rows = [{ n: 0, cause: "x" }, { n: 2, cause: "x" }, null, { n: 1, cause: "因".repeat(200), advice: " " }];
  assert.deepEqual(parseModel(`好的：${JSON.stringify(rows)}`, [finding]), [
    { ...adviceOf(finding), cause: "因".repeat(80) },
  ]);
  assert.deepEqual(parseModel("[抱歉]", [finding]), [adviceOf(finding)]);
});
