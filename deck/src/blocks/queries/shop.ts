/*
 * Declares the queries that a shop's orders can answer. The scalars and the trend turn orders into
 * points dated by when they were placed, and hand these to the shared helpers together with the
 * windows. The two tables filter and sort the orders themselves, then shape their rows in
 * orderTable. Absent orders read as an empty list throughout.
 */
import { type Point, pointsOf, quotientFrom, ratioFrom, scalarFrom } from "../figures.ts";
import { numberColumn, type TablePayload, textColumn } from "../payloads.ts";
import type { DeckOrder, QueryContext } from "../query-context.ts";
import { inWindow } from "../windows.ts";
import { dailySeries, MAX_ROWS, newestFirst, query, type QueryDef } from "./query.ts";

const placedAt = ({ created_at }: DeckOrder) => created_at;

function orderPoints({ orders = [] }: QueryContext, valueOf?: (order: DeckOrder) => number): Point[] {
  return pointsOf(orders, placedAt, valueOf);
}

/**
 * The full order total: refunds are not taken off, so an order of 100 with 30 refunded still adds
 * 100.
 */
function sales(ctx: QueryContext): Point[] {
  return orderPoints(ctx, ({ total_price }) => total_price);
}

/** A shop has one currency, which every order names. */
export function shopCurrency({ orders, base_currency }: QueryContext): string {
  return orders?.[0]?.currency ?? base_currency;
}

function awaitsShipping({ financial_status, fulfillment_status }: DeckOrder): boolean {
  // A partly refunded order may still have goods to send. An absent fulfillment status counts as
  // waiting too.
  const isPaid = financial_status === "paid" || financial_status === "partially_refunded";
  return isPaid && fulfillment_status !== "fulfilled" && fulfillment_status !== "restocked";
}

/**
 * Keeps the first MAX_ROWS as they come, so callers must sort beforehand.
 */
function orderTable(orders: readonly DeckOrder[], currency: string): TablePayload {
  return {
    columns: [
      textColumn("name", "订单"),
      textColumn("created_at", "下单时间"),
      numberColumn("total_price", "金额", "money"),
    ],
    rows: orders
      .slice(0, MAX_ROWS)
      .map(({ id, name = id, created_at, total_price }) => ({ id, name, created_at, total_price, currency })),
  };
}

export const SHOP_QUERIES: readonly QueryDef[] = [
  query("sales.total", "shop", "scalar", (ctx, windows) => scalarFrom(sales(ctx), windows, shopCurrency(ctx))),
  query("orders.count", "shop", "scalar", (ctx, windows) => scalarFrom(orderPoints(ctx), windows)),
  query("orders.average_value", "shop", "scalar", (ctx, windows) =>
    quotientFrom(sales(ctx), orderPoints(ctx), windows, shopCurrency(ctx)),
  ),
  query("orders.refund_rate", "shop", "scalar", (ctx, windows) => {
    // A refund counts on the day of its order, so both sides of the ratio cover the same orders.
    const refunded = orderPoints(ctx, ({ refunded_amount = 0 }) => refunded_amount);
    return ratioFrom(refunded, sales(ctx), windows);
  }),
  query("sales.trend", "shop", "series", (ctx, windows) => ({
    ...dailySeries(ctx, windows, [{ key: "sales", label: "销售额", points: sales(ctx) }]),
    currency: shopCurrency(ctx),
  })),
  query("orders.recent", "shop", "table", (ctx, { current }) => {
    const placed = (ctx.orders ?? []).filter((order) => inWindow(Date.parse(placedAt(order)), current));
    return orderTable(newestFirst(placed, placedAt), shopCurrency(ctx));
  }),
  // Whatever the range: the order that has waited longest is the one that matters.
  query("orders.unshipped", "shop", "table", (ctx) => {
    const waiting = (ctx.orders ?? []).filter(awaitsShipping);
    // Reversed before the cut in orderTable, so a long list loses its newest orders, not its
    // oldest.
    return orderTable(newestFirst(waiting, placedAt).reverse(), shopCurrency(ctx));
  }),
];
