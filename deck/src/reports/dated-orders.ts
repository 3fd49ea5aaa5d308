import type { DeckOrder, QueryContext } from "../blocks/query-context.ts";
import { dayIndex, perContext } from "./day-index.ts";
import { sumOf } from "./report-values.ts";

/** An order, with what every figure would otherwise work out again. */
export interface DatedOrder {
  order: DeckOrder;
  /** NaN for an unreadable time, which is in no window and before no other. */
  at: number;
  /** The buyer's address, trimmed and in lower case. Empty where the order has none. */
  customer: string;
}

const datedOrders = perContext(({ orders = [] }) =>
  orders.map((order) => ({
    order,
    at: Date.parse(order.created_at),
    customer: customerOf(order),
  })),
);

/** Nearly every address is in this form already, and copying them all would be the dearest step of a report. */
function customerOf({ email = "" }: DeckOrder): string {
  return /^[a-z\d@._+-]*$/.test(email) ? email : email.trim().toLowerCase();
}

export const ordersWithin = dayIndex(datedOrders, ({ at }) => at);

/** When each customer first ordered, by their address. */
export const firstOrderAt = perContext((context): ReadonlyMap<string, number> => {
  const first = new Map<string, number>();
  for (const { customer, at } of datedOrders(context)) {
    if (customer !== "" && at < (first.get(customer) ?? Infinity)) first.set(customer, at);
  }
  return first;
});

/** Counts first orders and later ones. An order without an address is neither. */
export function ordersByCustomer(context: QueryContext, orders: readonly DatedOrder[]) {
  const firstAt = firstOrderAt(context);
  const counts = { first: 0, repeat: 0, unknown: 0 };
  for (const { customer, at } of orders) {
    if (customer === "") counts.unknown += 1;
    else if (firstAt.get(customer) === at) counts.first += 1;
    else counts.repeat += 1;
  }
  return counts;
}

export function salesOf(orders: readonly DatedOrder[]): number {
  return sumOf(orders, ({ order }) => order.total_price);
}
