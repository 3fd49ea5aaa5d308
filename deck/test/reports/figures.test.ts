/*
 * Pins down the helpers beneath the reports: time windows, number formats, changes, an order's
 * channel and the day's tally. Each is called directly with fixed input, so the tests share no
 * state. Windows are half-open, the end of one being the start of the next, and their days are
 * those of the given UTC offset.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { EventEnvelope } from "@plenvaro/contracts";
import { battleReport } from "../../src/reports/battle-report.ts";
import { orderChannel } from "../../src/reports/order-channel.ts";
import { deltaOf, formatReportValue } from "../../src/reports/report-values.ts";
import { reportWindows, weeksBack } from "../../src/reports/report-windows.ts";
import { daysAgo, NOW } from "../blocks/contexts.ts";

/**
 * A missing window prints as 1970 and so fails the comparison instead of throwing a RangeError.
 */
const iso = (at: number | undefined) => new Date(at ?? 0).toISOString();

test("a range is whole local days up to yesterday", () => {
  // This is 01:00 on 1 April at UTC+8, so yesterday is 31 March, which ends at 16:00 UTC.
  const { current, previous, daily, previousDaily } = reportWindows("7d", "2024-03-31T17:00:00Z", 480);
  assert.deepEqual([previous.from, previous.to, current.from, current.to].map(iso), [
    "2024-03-17T16:00:00.000Z",
    "2024-03-24T16:00:00.000Z",
    "2024-03-24T16:00:00.000Z",
    "2024-03-31T16:00:00.000Z",
  ]);
  assert.deepEqual([daily.length, daily[0]?.from, daily[6]?.to], [7, current.from, current.to]);
  assert.deepEqual([previousDaily[0]?.from, previousDaily[6]?.to], [previous.from, previous.to]);
});

test("weeks begin on the local Monday, and the running one ends with yesterday", () => {
  // It is 23:00 on Sunday, local time, so the running week holds the six days from Monday to
  // Saturday.
  const sunday = weeksBack({ now: "2026-03-15T15:00:00Z", tz_offset_minutes: 480 }, 4);
  assert.equal(sunday.length, 4);
  assert.deepEqual([sunday[3]?.from, sunday[3]?.to].map(iso), ["2026-03-08T16:00:00.000Z", "2026-03-14T16:00:00.000Z"]);
  // An hour later it is Monday, 00:00. The new week has no whole day yet and is left out, so 3
  // weeks come back where 4 were asked for.
  const monday = weeksBack({ now: "2026-03-15T16:00:00Z", tz_offset_minutes: 480 }, 4);
  assert.deepEqual([monday.length, iso(monday[2]?.to)], [3, "2026-03-15T16:00:00.000Z"]);
});

test("values are written in their shortest form", () => {
  // The unrounded number decides the form: 9,999.6 is written in full although it rounds to
  // 10,000, while 12,340 becomes 12.3k. A small negative must not end up as "-0".
  const cases: [...Parameters<typeof formatReportValue>, string][] = [
    [2_000_000, "count", undefined, "2m"],
    [9_999.6, "count", undefined, "10,000"],
    [1_234, "count", undefined, "1,234"],
    [-0.2, "count", undefined, "0"],
    [-25_000, "currency", undefined, "$-25k"],
    [1_240_000, "currency", "EUR", "€1.2m"],
    [12_340, "currency", "CNY", "12.3k CNY"],
    [12.3456, "percent", undefined, "12.35%"],
    [1.25, "hours", undefined, "1.3 小时"],
    [3.04, "position", undefined, "3"],
    [2.456, "decimal", undefined, "2.46"],
  ];
  for (const [value, format, currency, text] of cases) assert.equal(formatReportValue(value, format, currency), text);
});

test("rates and positions change by points, all else by per cent", () => {
  assert.deepEqual(deltaOf(4, 3, "count"), { delta: 33.3, delta_unit: "pct" });
  assert.deepEqual(deltaOf(2.456, 0, "percent"), { delta: 2.46, delta_unit: "pt" });
  assert.deepEqual(deltaOf(3, 4.26, "position"), { delta: -1.3, delta_unit: "pt" });
  // A change in per cent would divide by the previous 0, so there is none. A change in points is a
  // difference and can start from 0.
  assert.equal(deltaOf(4, 0, "currency"), undefined);
  assert.equal(deltaOf(4, undefined, "percent"), undefined);
});

test("an order's channel is told by its link's tags, then by its referrer", () => {
  // Hosts are matched as names, not as substrings: notchatgpt.com isn't chatgpt.com, and
  // target.com merely contains t.co. Mail hosts have to be told apart before the search engine on
  // the same domain. Text after # is no tag, and a landing page alone means direct, while two
  // empty addresses give undefined.
  const cases = [
    ["/p?gclid=1", "https://www.google.com/", "paid"],
    ["https://shop.example/?utm_medium=Paid_Social#top", "", "paid"],
    ["/?utm_medium=cpc2&utm_source=Spring-Newsletter", "", "email"],
    ["/?ref=1", "https://gemini.google.com/app", "ai"],
    ["/", "https://www.perplexity.ai", "ai"],
    ["/", "https://notchatgpt.com", "other"],
    ["/", "https://mail.google.com/", "email"],
    ["/", "android-app://com.google.android.gm/", "email"],
    ["/", "www.google.co.uk", "search"],
    ["/", "https://t.co/abc", "social"],
    ["/", "https://www.target.com/google", "other"],
    ["/", "not an address", "other"],
    ["/#?gclid=1", "", "direct"],
    ["", "", undefined],
  ] as const;
  for (const [landing_site, referring_site, channel] of cases) {
    assert.equal(orderChannel({ landing_site, referring_site }), channel, `${landing_site} ${referring_site}`);
  }
});

test("the day's tally counts a run as the agent's own only when it asked nobody", () => {
  const event = (type: string, members: object = {}) =>
    ({ type, at: NOW, actor: { kind: "agent", id: "a" }, correlation: {}, ...members }) as EventEnvelope;
  // The run "alone" and the one without a run_id make 2, as "asked" led to an approval. At UTC+8,
  // 0.5 days ago is still today and 0.51 is yesterday. Only a person's decision counts as handled.
  const events = [
    event("run.completed", { correlation: { run_id: "asked" } }),
    event("run.completed", { correlation: { run_id: "alone" } }),
    event("run.completed"),
    event("run.completed", { at: daysAgo(0.51) }),
    event("run.completed", { at: "never" }),
    event("approval.created", { actor: { kind: "agent", id: "a", run_id: "asked" } }),
    event("approval.created"),
    event("approval.decided", { actor: { kind: "person", id: "p" }, at: daysAgo(0.5) }),
    event("approval.decided", { actor: { kind: "system", id: "s" } }),
    event("approval.auto_approved"),
  ];
  assert.deepEqual(battleReport(events, { now: NOW, tz_offset_minutes: 480 }), {
    date: "2026-03-15",
    ai_handled: 2,
    handled: 1,
    auto_sent: 1,
    intercepted: 2,
  });
  // An unreadable time falls back to the epoch's date rather than throwing.
  assert.equal(battleReport(events, { now: "never", tz_offset_minutes: 0 }).date, "1970-01-01");
});
