/*
 * Works through the stock planning formulas with small numbers: sales velocity, reorder point,
 * days of cover, age bands and lead time. Missing knowledge gives undefined, whereas a value that
 * can't be a quantity throws a RangeError. The junk test relies on that split and lets only those
 * refusals pass.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  agedInventoryBand,
  daysOfCover,
  inStockVelocity,
  planningLeadTime,
  reorderPoint,
} from "@plenvaro/contracts/inventory";
import { assertSurvivesJunk } from "../junk.ts";

/** Days in a row, handed over in the wrong order. */
function sales(units: number[], stock: Record<number, boolean> = {}) {
  // in_stock is added only for the days named in stock, so the others stay unrecorded. The date
  // has room for a single digit, which limits a list to nine days.
  return units
    .map((sold, n) => ({ date: `2026-03-0${n + 1}`, units: sold, ...(n in stock && { in_stock: stock[n] === true }) }))
    .toReversed();
}

test("velocity leaves out stock-outs, recorded or not", () => {
  const excluded_dates = ["2026-03-02", "2026-03-03", "2026-03-04"];
  // The three zeros in a row count as a stock-out, which leaves 5 and 7. A deviation of 1 means
  // dividing by the number of days, not by one less.
  assert.deepEqual(inStockVelocity(sales([5, 0, 0, 0, 7])), {
    avg_daily_units: 6,
    std_daily_units: 1,
    days_used: 2,
    excluded_dates,
  });
  // Two zeros are too few for a stock-out, so the average is 12 / 4 = 3.
  assert.equal(inStockVelocity(sales([5, 0, 0, 7]))?.avg_daily_units, 3);
  // The third day is recorded as in stock and splits the zeros into two runs of two, so all five
  // days count.
  assert.equal(inStockVelocity(sales([0, 0, 0, 0, 0], { 2: true }))?.days_used, 5);
  // A streak length of 0 turns the guess off, but a recorded stock-out is still left out even
  // though 9 units were sold that day.
  assert.equal(inStockVelocity(sales([0, 0, 0, 9], { 3: false }), { zero_streak_as_stockout: 0 })?.days_used, 3);
  // Both records have the same date, and the one without stock rules out the whole day, which
  // leaves nothing to average.
  assert.equal(inStockVelocity([...sales([4]), ...sales([0], { 0: false })]), undefined);
});

test("reorder point, cover, age and lead time", () => {
  // 2.5 × 20 + 7 = 57.
  assert.equal(reorderPoint({ avg_daily_units: 2.5, lead_time_days: 20, safety_stock: 7 }), 57);
  assert.equal(daysOfCover({ fulfillable: 30, inbound: 10, avg_daily_units: 4 }), 10);
  // Without sales the stock would last forever, so there is no number to give.
  assert.equal(daysOfCover({ fulfillable: 30, avg_daily_units: 0 }), undefined);
  assert.deepEqual([180, 181, 270, 271].map(agedInventoryBand), ["none", "surcharge", "surcharge", "surcharge_high"]);
  // One delivery took 30 days, yet the result stays at 23, so the slowest one doesn't set the
  // plan.
  assert.equal(planningLeadTime([30, 12, 14, 15, 16, 18], 5), 23);
});

test("what is no quantity is refused", () => {
  // The calls are wrapped so that they throw inside the assertion. The negative inbound comes with
  // zero sales, which shows that the arguments are checked before the early undefined for no
  // sales.
  for (const [plan, message] of [
    [() => inStockVelocity(sales([1, Number.NaN])), "销量不是非负数：2026-03-02"],
    [() => reorderPoint({ avg_daily_units: 1, lead_time_days: Infinity, safety_stock: 0 }), "补货点的参数要是非负数"],
    [() => daysOfCover({ fulfillable: 1, inbound: -1, avg_daily_units: 0 }), "可售天数的参数要是非负数"],
    [() => agedInventoryBand(-1), "库龄要是非负数"],
    [() => planningLeadTime([]), "至少要一次实际 Lead Time"],
    [() => planningLeadTime([-1, 1, 1, 1, 1, 1]), "Lead Time 要是非负数"],
  ] as const) {
    assert.throws(plan, { name: "RangeError", message });
  }
});

test("junk meets only those refusals", async () => {
  for (const plan of [agedInventoryBand, daysOfCover, inStockVelocity, planningLeadTime, reorderPoint]) {
    // Parameters of type never fit the signature of each planning function, so one wrapper serves
    // them all.
    const refusing = (first: never, second: never) => {
      try {
        plan(first, second);
      } catch (error) {
        // Checks the message as well as the class, because the language throws RangeErrors of its
        // own, for instance for an invalid date, and those must still fail the test.
        if (!(error instanceof RangeError && /非负数|至少要一次/.test(error.message))) throw error;
      }
    };
    await assertSurvivesJunk({ [plan.name]: refusing }, [
      "date",
      "units",
      "in_stock",
      "fulfillable",
      "avg_daily_units",
    ]);
  }
});
