/*
 * Defines the shop's metrics as functions over the orders of a window. ofOrders fetches those
 * orders from the day index and passes the context along for figures that need a customer's
 * history. Orders are filed by creation time, so a refund counts in the window of its order, not
 * in that of the day it was paid.
 */
import { shopCurrency } from "../../blocks/queries/shop.ts";
import type { QueryContext } from "../../blocks/query-context.ts";
import type { TimeWindow } from "../../blocks/windows.ts";
import { ordersByCustomer, ordersWithin, salesOf, type DatedOrder } from "../dated-orders.ts";
import { orderChannel } from "../order-channel.ts";
import { percentOf, ratioOf, sumOf } from "../report-values.ts";
import { metricsOf } from "./metric.ts";

/**
 * A window without orders reaches `figure` as an empty list, so sums and counts need no check of
 * their own, and rates leave the zero divisor to ratioOf and percentOf.
 */
function ofOrders(figure: (orders: readonly DatedOrder[], context: QueryContext) => number | undefined) {
  return (context: QueryContext, window: TimeWindow) => figure(ordersWithin(context, window), context);
}

const fromMail = ({ order }: DatedOrder) => orderChannel(order) === "email";

/**
 * The metrics marked `lifetime` compare an order with the customer's first one in the context.
 * Without the older orders, a returning customer's earliest order in view would pass for a first.
 */
export const SHOP_METRICS = metricsOf("shop", {
  sales: { label: "销售额", format: "currency", currency: shopCurrency, valueIn: ofOrders(salesOf) },
  orders: { label: "订单数", format: "count", valueIn: ofOrders((orders) => orders.length) },
  order_value: {
    label: "客单价",
    format: "currency",
    currency: shopCurrency,
    valueIn: ofOrders((orders) => ratioOf(salesOf(orders), orders.length)),
  },
  refund_rate: {
    label: "退款率",
    format: "percent",
    valueIn: ofOrders((orders) =>
      percentOf(
        sumOf(orders, ({ order }) => order.refunded_amount),
        salesOf(orders),
      ),
    ),
  },
  new_customers: {
    label: "新客数",
    format: "count",
    lifetime: true,
    valueIn: ofOrders((orders, context) => ordersByCustomer(context, orders).first),
  },
  repeat_rate: {
    label: "老客订单占比",
    format: "percent",
    lifetime: true,
    valueIn: ofOrders((orders, context) => {
      const { first, repeat } = ordersByCustomer(context, orders);
      // Orders without an address are left out of the divisor: 6 first, 2 repeat and 2 unknown
      // orders give 2 of 8, not 2 of 10.
      return percentOf(repeat, first + repeat);
    }),
  },
  email_sales: {
    label: "邮件带来的销售额",
    format: "currency",
    currency: shopCurrency,
    valueIn: ofOrders((orders) => salesOf(orders.filter(fromMail))),
  },
  email_orders: {
    label: "邮件带来的订单",
    format: "count",
    valueIn: ofOrders((orders) => orders.filter(fromMail).length),
  },
});
