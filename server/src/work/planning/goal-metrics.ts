/*
 * Turns orders and waiting cards into the value of a goal. A table maps the name of a metric to
 * what one order adds to it, and the runner sums that over the goal's period.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import type { Goal, GoalMeasure } from "@plenvaro/work";

export interface OrderFacts {
  created_at: string;
  total_price: number;
  refunded_amount: number;
}

/**
 * Orders are picked by when they were created, so a later refund lowers the sales of the order's
 * period, not of the period of the refund.
 */
const ORDER_METRICS = new Map<string, { isMoney: boolean; of(order: OrderFacts): number }>([
  ["sales.total", { isMoney: true, of: (order) => order.total_price - order.refunded_amount }],
  ["refunds.total", { isMoney: true, of: (order) => order.refunded_amount }],
  ["orders.count", { isMoney: false, of: () => 1 }],
]);

export function needsOrders({ metric }: Goal): boolean {
  return ORDER_METRICS.has(metric.query);
}

/** Measures a goal over its own period. Without a source of orders there is no value, which is not the value 0. */
export function periodQueryRunner(
  orders: readonly OrderFacts[] | undefined,
  waitingCards: () => readonly Pick<ApprovalItem, "created_at">[],
  base_currency: string | undefined,
): GoalMeasure {
  return ({ metric, period }) => {
    const [start, end] = [Date.parse(period.start), Date.parse(period.end)];
    // The start belongs to the period and the end doesn't, so an order on the border of two
    // adjoining periods counts once.
    const isInPeriod = ({ created_at }: { created_at: string }) =>
      Date.parse(created_at) >= start && Date.parse(created_at) < end;
    // Needs no orders, so it is answered before their absence is tested.
    if (metric.query === "approvals.pending_replies") return { value: waitingCards().filter(isInPeriod).length };
    const measured = ORDER_METRICS.get(metric.query);
    if (!measured || !orders) return undefined;
    const sum = orders.filter(isInPeriod).reduce((total, order) => total + measured.of(order), 0);
    // Rounding to two decimals removes what floating-point sums leave behind: 0.1 + 0.2 becomes
    // 0.3.
    return measured.isMoney ? { value: Math.round(sum * 100) / 100, currency: base_currency } : { value: sum };
  };
}
