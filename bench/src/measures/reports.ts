/*
 * Compares the computing of the 90-day sales report with one plain pass over the same orders.
 * `salesReport` builds the orders once, and both sides read that array. The floor parses each date
 * and adds up the prices, which is about the least that a report over these orders has to do.
 */
import { DAY, sourceStatus, type DeckOrder, type QueryContext } from "@plenvaro/deck/blocks";
import { computeReport, DEFAULT_REPORTS } from "@plenvaro/deck/reports";
import type { Measure, Race } from "../measure.ts";

const ORDERS = 50_000;
const CUSTOMERS = 30_000;
const NOW = "2026-03-02T02:00:00.000Z";

const REFERRERS = ["https://www.google.com/", "https://l.instagram.com/", "https://chatgpt.com/", ""];
const LANDINGS = ["/", "/products/mug", "/products/mug?utm_source=google&utm_medium=cpc", "/?utm_medium=email"];

/** Spread evenly over the report's 90 days and the 90 that they are compared with. */
function orderOf(index: number): DeckOrder {
  // Order 0 falls on `NOW`, order 25,000 lies 90 days before it, and the last one just under 180
  // days. The referrer moves on only after four orders, so each landing page meets each referrer
  // within 16 orders. From order 30,000 on, customers come back.
  return {
    id: `order_${index}`,
    created_at: new Date(Date.parse(NOW) - (index / ORDERS) * 180 * DAY).toISOString(),
    total_price: 20 + (index % 80),
    email: `customer${index % CUSTOMERS}@example.com`,
    landing_site: LANDINGS[index % LANDINGS.length],
    referring_site: REFERRERS[Math.floor(index / LANDINGS.length) % REFERRERS.length],
  };
}

function salesReport(): Race {
  const spec = DEFAULT_REPORTS.find(({ id }) => id === "shop-sales");
  if (spec === undefined) throw new Error("There is no sales report.");
  const orders = Array.from({ length: ORDERS }, (_, index) => orderOf(index));
  const context: QueryContext = {
    role_id: "dtc.store",
    now: NOW,
    tz_offset_minutes: 480,
    base_currency: "USD",
    sources: [sourceStatus("shop", true)],
    approvals: [],
    orders,
  };
  return {
    floor() {
      let sales = 0;
      // The condition holds for all of these orders. It is there to make the loop parse each date.
      for (const { created_at, total_price } of orders) if (Date.parse(created_at) > 0) sales += total_price;
      return sales;
    },
    work() {
      // Each request has a new context, so nothing of the round before may be left.
      const { blocks } = computeReport(spec, { ...context }, "90d");
      // A block that failed might be quick to compute, so a round with one doesn't count.
      if (blocks.some(({ status }) => status !== "ok")) throw new Error("A block has no figures.");
    },
  };
}

export const measures: Measure[] = [
  { name: "a report of 90 days over 50,000 orders, against parsing and summing them", limit: 10, prepare: salesReport },
];
