/*
 * Builds the shop's order blocks: orders by channel, first against repeat purchases, and orders by
 * week. Bars count orders and carry the sales amount as a note. The first two cover the current
 * window, the third whole weeks derived from the range's length.
 */
import { shopCurrency } from "../../blocks/queries/shop.ts";
import type { QueryContext } from "../../blocks/query-context.ts";
import { barList, empty, ok, splitOf, type BarList, type BlockResult, type Split } from "../block-result.ts";
import { ordersByCustomer, ordersWithin, salesOf } from "../dated-orders.ts";
import { ORDER_CHANNEL_LABELS, orderChannel } from "../order-channel.ts";
import { wholeNumber, withCurrency } from "../report-values.ts";
import { monthAndDay, weeksBack, type ReportWindows } from "../report-windows.ts";

const NO_ORDERS = empty("这一段没有订单");

export function orderChannels(context: QueryContext, { current }: ReportWindows): BlockResult<BarList> {
  // Looks at all orders, not just the window's, to tell a shop that gives no sources from a period
  // without any. Absent orders end here too.
  if (!context.orders?.some((order) => orderChannel(order) !== undefined)) {
    return empty("店铺后台给的订单没带进店来源，分不出从哪来");
  }
  const byChannel = Map.groupBy(ordersWithin(context, current), ({ order }) => orderChannel(order));
  const bars = [...byChannel].flatMap(([channel, orders]) => {
    // Orders without a channel are dropped, so the bars may add up to less than the period's
    // orders.
    if (channel === undefined) return [];
    const note = withCurrency(wholeNumber(salesOf(orders)), shopCurrency(context));
    return { label: ORDER_CHANNEL_LABELS[channel], value: orders.length, note, ...(channel === "ai" && { tag: "AI" }) };
  });
  if (bars.length === 0) return empty("这一段没有带来源的订单");
  bars.sort((a, b) => b.value - a.value);
  return ok(barList(bars, "count"));
}

export function newAgainstReturning(context: QueryContext, { current }: ReportWindows): BlockResult<Split> {
  const orders = ordersWithin(context, current);
  if (orders.length === 0) return NO_ORDERS;
  const { first, repeat, unknown } = ordersByCustomer(context, orders);
  // With every order unknown, both named parts would be a misleading zero.
  if (unknown === orders.length) return empty("这一段的订单没带客户邮箱，分不出新老客");
  const parts: Split["parts"] = [
    { key: "new", label: "新客的第一单", value: first, tone: "neutral" },
    { key: "returning", label: "老客再来买", value: repeat, tone: "good" },
  ];
  // Keeps the total honest: 4 first, 3 repeat and 3 unknown orders show three parts and a total of
  // 10.
  if (unknown > 0) parts.push({ key: "unknown", label: "没留邮箱", value: unknown, tone: "neutral" });
  return ok(splitOf(parts));
}

/**
 * A 30-day range gives 5 + 1 = 6 bars, and a 7-day one gives 2.
 */
export function ordersByWeek(context: QueryContext, { days }: ReportWindows): BlockResult<BarList> {
  // The running week comes on top of those that the range covers.
  const bars = weeksBack(context, Math.ceil(days / 7) + 1).map((week) => {
    const orders = ordersWithin(context, week);
    // `to` is exclusive, so `- 1` names the week's last day instead of the next week's first.
    const [first, last] = [week.from, week.to - 1].map((at) => monthAndDay(at, context.tz_offset_minutes));
    const note = withCurrency(wholeNumber(salesOf(orders)), shopCurrency(context));
    return { label: `${first} 至 ${last}`, value: orders.length, note };
  });
  // A week without orders keeps its bar at 0; the block is empty when all of them are.
  return bars.some(({ value }) => value > 0) ? ok(barList(bars, "count")) : NO_ORDERS;
}
