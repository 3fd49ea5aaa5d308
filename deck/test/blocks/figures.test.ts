/*
 * Pins the time windows that a range stands for, and how dated points are summed and divided over
 * them. `WEEK` is computed once from the fixed `NOW` and serves the later tests, so its bounds are
 * checked before the figures that rest on it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ratioFrom, scalarFrom } from "../../src/blocks/figures.ts";
import { rangeWindows, type TimeWindow } from "../../src/blocks/index.ts";
import { daysAgo, NOW } from "./contexts.ts";

const span = (from: string, to: string): TimeWindow => ({ from: Date.parse(from), to: Date.parse(to) });
const point = (days: number, value: number) => ({ at: Date.parse(daysAgo(days)), value });
const WEEK = rangeWindows("last_7d", NOW, 480);

test("half an hour after local midnight, yesterday is the whole local day before", () => {
  // The second zone has a negative offset with a half hour in it, so neither the sign nor whole
  // hours can be taken for granted.
  for (const [zone, offset] of [
    ["+08:00", 480],
    ["-03:30", -210],
  ] as const) {
    const midnight = (day: string) => `2026-03-${day}T00:00${zone}`;
    const { current, previous, spark } = rangeWindows("yesterday", `2026-03-15T00:30${zone}`, offset);
    assert.deepEqual(current, span(midnight("14"), midnight("15")));
    assert.deepEqual(previous, span(midnight("13"), midnight("14")));
    assert.deepEqual([spark.length, spark[0], spark[6]], [7, span(midnight("08"), midnight("09")), current]);
  }
});

test("the running week is compared with the same hours of the week before", () => {
  assert.deepEqual(WEEK.current, span("2026-03-09T00:00+08:00", NOW));
  // Both windows stop at noon on their last day. The afternoon of 8 March therefore lies in
  // neither.
  assert.deepEqual(WEEK.previous, span("2026-03-02T00:00+08:00", daysAgo(7)));
  assert.deepEqual(WEEK.spark.at(-1), span("2026-03-15T00:00+08:00", NOW));
});

test("a point at midnight counts in one day only, and an undated one in none", () => {
  // The ages are chosen for the edges: 0.5 is midnight on 15 March and belongs to today alone, 8
  // is in the week before, and 6.75 is 18:00 on 8 March, in the gap between the windows, so 999
  // shows up nowhere.
  const points = [point(0.5, 300), point(8, 200), point(6.75, 999), { at: Number.NaN, value: 1 }];
  assert.deepEqual(scalarFrom(points, WEEK, "EUR"), {
    value: 300,
    previous: 200,
    delta_pct: 50,
    spark: [0, 0, 0, 0, 0, 0, 300],
    currency: "EUR",
  });
});

test("a ratio changes relatively, and is 0 without a total", () => {
  const ratio = ratioFrom([point(1, 1), point(8, 1)], [point(1, 3), point(8, 4)], WEEK);
  // The change is taken from the rounded figures: (33.33 - 25) / 25 = 33.32%, where exact thirds
  // would give 33.33.
  assert.deepEqual(ratio, { value: 33.33, previous: 25, delta_pct: 33.32, spark: [0, 0, 0, 0, 0, 33.33, 0] });
  assert.ok(!("delta_pct" in ratioFrom([point(1, 1)], [point(1, 2)], WEEK)));
});
