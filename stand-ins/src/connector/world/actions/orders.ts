/*
 * Lists, refunds, ships and readdresses the orders in `state`. The writing actions find the order,
 * check the input against its present figures and only then change it in place, so a refused call
 * leaves the order as it was. Each change ends in `bumpVersion`, whose result goes back as
 * `record_version`. Listing gives deep copies, so callers can't reach the stored orders through
 * it.
 */
import { StandInError } from "../../../stand-in-error.ts";
import { type ActionInput, reading, type StandInAction, writing } from "../action.ts";
import { objectIn, optionalNumber, optionalText, requiredNumber, requiredText } from "../inputs.ts";
import { bumpVersion, orderOf, type StandInAddress } from "../state.ts";

/** Amounts are binary fractions, so that 0.3 - 0.2 falls just short of 0.1. */
const TOLERANCE = 1e-9;

export const ORDER_ACTIONS: readonly StandInAction[] = [
  reading("shopify.list_orders", (input, { state }) => {
    // A field given on its own wins over the same term in `query`, which serves as the fallback
    // for `email` and `financial_status`.
    const terms = searchTerms(optionalText(input, "query") ?? "");
    const email = optionalText(input, "email") ?? terms.email;
    const status = optionalText(input, "financial_status") ?? terms.financial_status;
    // `first` goes before `limit`, and 50 holds when neither is given. A negative number gives an
    // empty list.
    const most = optionalNumber(input, "first") ?? optionalNumber(input, "limit") ?? 50;
    const orders = state.orders
      .filter((order) => email === undefined || order.email === email)
      .filter((order) => status === undefined || order.financial_status === status)
      .slice(0, Math.max(0, most));
    return { orders: structuredClone(orders), count: orders.length };
  }),

  writing("shopify.refund_order", (input, { state, nextId, now }) => {
    const order = orderOf(state, requiredText(input, "order_id"));
    const amount = requiredNumber(input, "amount");
    const reason = optionalText(input, "reason") ?? null;
    if (amount <= 0) throw new StandInError("invalid_input", "退款金额必须为正");
    // A total of 149 with 20 refunded leaves 129.
    const remaining = inCents(order.total_price - order.refunded_amount);
    // The tolerance lets through an amount that is too large by a rounding error alone: 0.1 + 0.2
    // is slightly more than 0.3, yet is accepted when 0.3 remains.
    if (amount > remaining + TOLERANCE) {
      throw new StandInError("invalid_input", `退款金额超过可退余额 ${remaining}`, { amount, remaining });
    }
    // With 20 of 149 refunded, another 50 gives 70 and "partially_refunded", while 129 gives 149
    // and "refunded".
    order.refunded_amount = inCents(order.refunded_amount + amount);
    const isWhole = order.refunded_amount >= order.total_price - TOLERANCE;
    order.financial_status = isWhole ? "refunded" : "partially_refunded";
    return {
      refund_id: nextId("rfnd"),
      order_id: order.id,
      amount,
      reason,
      refunded_amount: order.refunded_amount,
      financial_status: order.financial_status,
      record_version: bumpVersion(order),
      created_at: now,
    };
  }),

  writing("shopify.create_fulfillment", (input, { state, nextId, now }) => {
    const order = orderOf(state, requiredText(input, "order_id"));
    const carrier = requiredText(input, "carrier");
    const tracking_number = requiredText(input, "tracking_number");
    // Items are counted in order lines, not in quantities: an order of two lines takes two items
    // in all. Without `items`, the whole order is meant.
    const items = optionalNumber(input, "items") ?? order.line_items.length;
    const earlier = order.fulfillments ?? [];
    // Looked up before the item checks, so that a repeated call gets the earlier fulfillment back
    // instead of failing for too many items. Only the tracking number is compared, and only within
    // this order.
    const same = earlier.find((fulfillment) => fulfillment.tracking_number === tracking_number);
    if (same) return { ...same, deduplicated: true };

    if (items <= 0) throw new StandInError("invalid_input", "发货件数必须为正", { order_id: order.id, items });
    const shipped = earlier.reduce((sum, fulfillment) => sum + fulfillment.items, 0);
    // With two lines and one item shipped, one more passes and completes the order; two more are
    // refused, as 1 + 2 exceeds 2.
    if (shipped + items > order.line_items.length) {
      const details = { order_id: order.id, shipped, items };
      throw new StandInError("invalid_input", "这张单要发的件数超过订单本身", details);
    }
    const made = { id: nextId("ful"), order_id: order.id, carrier, tracking_number, items, created_at: now };
    // Assigned, not pushed, because `earlier` may be a new empty array that the order does not
    // hold.
    order.fulfillments = [...earlier, made];
    // A part shipment leaves the status alone, so an unfulfilled order stays open to a change of
    // address.
    if (shipped + items >= order.line_items.length) order.fulfillment_status = "fulfilled";
    return { ...made, fulfillment_status: order.fulfillment_status, record_version: bumpVersion(order) };
  }),

  writing("shopify.change_order_address", (input, { state }) => {
    const order = orderOf(state, requiredText(input, "order_id"));
    const before = order.shipping_address;
    const after = addressWith(before, objectIn(input, "address"));
    if (order.fulfillment_status !== "unfulfilled") {
      throw new StandInError("conflict", "已发货订单不能改地址", { order_id: order.id });
    }
    order.shipping_address = after;
    // `before` can go out as it is, since the order has just let go of that object. `after` is
    // copied because the order now holds it.
    return { order_id: order.id, before, after: { ...after }, record_version: bumpVersion(order) };
  }),
];

/** The terms of a shop's search text that count here. Their values may stand in quotes. */
function searchTerms(query: string): { email?: string; financial_status?: string } {
  const terms = query.matchAll(/(?<!\S)(email|financial_status):(?:"([^"]*)"|(\S+))/g);
  return Object.fromEntries(Array.from(terms, ([, name, quoted, bare]) => [name, quoted ?? bare]));
}

function addressWith(old: StandInAddress, given: ActionInput): StandInAddress {
  // Fields not given keep their old value. `province` is left out altogether when neither side has
  // one, so that no key with an undefined value appears.
  const province = optionalText(given, "province") ?? old.province;
  return {
    name: optionalText(given, "name") ?? old.name,
    address1: optionalText(given, "address1") ?? old.address1,
    city: optionalText(given, "city") ?? old.city,
    country: optionalText(given, "country") ?? old.country,
    zip: optionalText(given, "zip") ?? old.zip,
    ...(province !== undefined && { province }),
  };
}

function inCents(amount: number): number {
  // 0.3 - 0.2 gives 0.09999999999999998, which this turns into 0.1.
  return Math.round(amount * 100) / 100;
}
