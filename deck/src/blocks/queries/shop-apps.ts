/*
 * Reports on what the shop's add-on apps bring in: satisfaction answers, mailings, parcels in
 * trouble and poor reviews. The two rates hand `ratioFrom` a pair of point lists dated alike,
 * while the two tables ignore the windows and show the newest rows. Each source defaults to an
 * empty list, so missing data gives an empty result.
 */
import { pointsOf, ratioFrom } from "../figures.ts";
import { numberColumn, textColumn } from "../payloads.ts";
import { dayCell, MAX_ROWS, newestFirst, query, type QueryDef } from "./query.ts";

/**
 * Inclusive: 3 stars still count as bad. The filter runs before the cut to `MAX_ROWS`, so recent
 * good reviews can't crowd out bad ones.
 */
const BEST_BAD_RATING = 3;

export const SHOP_APP_QUERIES: readonly QueryDef[] = [
  query("csat.rate", "csat", "scalar", ({ csat = [] }, windows) => {
    // Each answer weighs the same, and the satisfied ones are also part of the total.
    const satisfied = csat.filter((answer) => answer.satisfied);
    return ratioFrom(
      pointsOf(satisfied, ({ at }) => at),
      pointsOf(csat, ({ at }) => at),
      windows,
    );
  }),
  query("email_marketing.click_rate", "email_marketing", "scalar", ({ email_marketing = [] }, windows) => {
    // Each mailing weighs by its own count, not as one: 900 delivered and 30 clicked give points
    // of 900 and 30. Both sit at the sending time, so clicks that came later still belong to the
    // window of their mailing.
    const points = (key: "clicked" | "delivered") =>
      pointsOf(
        email_marketing,
        ({ sent_at }) => sent_at,
        (mailing) => mailing[key],
      );
    return ratioFrom(points("clicked"), points("delivered"), windows);
  }),
  query("tracking.problems", "tracking", "table", ({ tracking = [] }) => ({
    columns: [
      textColumn("order_name", "订单"),
      textColumn("carrier", "承运商"),
      textColumn("problem", "出了什么事"),
      textColumn("since", "从哪天起"),
    ],
    rows: newestFirst(tracking, ({ since }) => since)
      .slice(0, MAX_ROWS)
      .map(({ order_name, carrier, problem, since }) => ({ order_name, carrier, problem, since: dayCell(since) })),
  })),
  query("reviews.bad", "reviews", "table", ({ reviews = [] }) => ({
    columns: [
      textColumn("product", "商品"),
      numberColumn("rating", "星级"),
      textColumn("text", "评价"),
      textColumn("at", "日期"),
    ],
    rows: newestFirst(reviews, ({ at }) => at)
      .filter(({ rating }) => rating <= BEST_BAD_RATING)
      .slice(0, MAX_ROWS)
      .map(({ product, rating, text, at }) => ({ product, rating, text, at: dayCell(at) })),
  })),
];
