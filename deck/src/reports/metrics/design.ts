/*
 * Measures design requests in two ways. Deliveries and their turnaround are taken from an index by
 * delivery day, while the open ones are a level, found by testing all requests against the end of
 * the window.
 */
import type { QueryContext } from "../../blocks/query-context.ts";
import type { DeckDesignRequest } from "../../blocks/sections/design.ts";
import { dayIndex, parseTime } from "../day-index.ts";
import { ratioOf, sumOf } from "../report-values.ts";
import { metricsOf } from "./metric.ts";

const HOUR = 3_600_000;

const requestsOf = ({ design }: QueryContext) => design?.requests ?? [];
/**
 * A request without a delivery time gets NaN and is in no window, so the turnaround below has a
 * delivery time for each request it sums.
 */
const deliveredWithin = dayIndex(requestsOf, ({ delivered_at }) => parseTime(delivered_at));

/**
 * Works out the past from the timestamps: a request delivered the morning after `at` was still
 * open then, though its status now says otherwise. `at` is the exclusive end of a window, so one
 * created at that instant isn't open yet, and one delivered at it still is. Without a delivery
 * time, the status decides.
 */
function isOpenAt({ status, created_at, delivered_at }: DeckDesignRequest, at: number): boolean {
  if (status === "cancelled" || Date.parse(created_at) >= at) return false;
  return delivered_at === undefined ? status !== "delivered" : Date.parse(delivered_at) >= at;
}

export const DESIGN_METRICS = metricsOf("design", {
  designs_delivered: {
    label: "交付的设计",
    format: "count",
    valueIn: (context, window) => deliveredWithin(context, window).length,
  },
  designs_open: {
    label: "还没交的设计",
    format: "count",
    stock: true,
    valueIn: (context, { to }) => requestsOf(context).filter((request) => isOpenAt(request, to)).length,
  },
  design_turnaround: {
    label: "平均交付用时",
    format: "hours",
    valueIn(context, window) {
      const delivered = deliveredWithin(context, window);
      const took = sumOf(delivered, ({ created_at, delivered_at }) => parseTime(delivered_at) - Date.parse(created_at));
      // Requests that took 6 and 18 hours give 24 / 2 = 12.
      return ratioOf(took / HOUR, delivered.length);
    },
  },
});
