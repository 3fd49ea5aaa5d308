/*
 * Picks orders and other records out of tool results whose shape is unknown. ordersIn gives full
 * views and inferRefs only type and id, but both use the same test for an order. They look at the
 * result itself and at its direct lists, so records nested deeper go unnoticed, and entries
 * without a string id are dropped silently.
 */
import type { RecordRef } from "@plenvaro/contracts";
import { isRecord } from "@quorvane-ai/kiv-util-values";

export interface OrderView {
  ref: RecordRef;
  id: string;
  name: string;
  currency: string;
  total_price: number;
  refunded_amount: number;
  financial_status: string;
  fulfillment_status: string;
  email?: string;
  delivered_at?: string;
  customer_name?: string;
  record_version?: string;
}

/** An order as a shop's tool gave it, with defaults for what is missing or of the wrong type. */
export function orderView(source: unknown, fallback?: RecordRef): OrderView | undefined {
  if (!isRecord(source)) return undefined;
  // A numeric id counts as missing, so the fallback's id is used, and without one there is no
  // view.
  const id = textOr(source.id, fallback?.id);
  if (id === undefined) return undefined;
  const { email, delivered_at, record_version, shipping_address } = source;
  const customer_name = isRecord(shipping_address) ? shipping_address.name : undefined;
  // Defaults hide what was missing: a total_price given as the string "19.90" becomes 0, just like
  // an absent one. The optional fields have no key at all unless they are strings.
  return {
    ref: { type: "order", id },
    id,
    name: textOr(source.name, id),
    currency: textOr(source.currency, "USD"),
    total_price: typeof source.total_price === "number" ? source.total_price : 0,
    refunded_amount: typeof source.refunded_amount === "number" ? source.refunded_amount : 0,
    financial_status: textOr(source.financial_status, "unknown"),
    fulfillment_status: textOr(source.fulfillment_status, "unknown"),
    ...(typeof email === "string" && { email }),
    ...(typeof delivered_at === "string" && { delivered_at }),
    ...(typeof customer_name === "string" && { customer_name }),
    ...(typeof record_version === "string" && { record_version }),
  };
}

/** The records that a tool's result shows in full. They are the run's provenance. */
export function inferRefs(data: unknown): RecordRef[] {
  if (!isRecord(data)) return [];
  // Hits without a string statement give no reference.
  const facts = recordsIn(data.hits).filter(({ statement }) => typeof statement === "string");
  // An order that also has a price and a title is listed as an order only, never as a product too.
  return [
    ...(isOrder(data) ? refsTo("order", [data]) : []),
    ...(!isOrder(data) && "price" in data && "title" in data ? refsTo("product", [data]) : []),
    ...refsTo("order", recordsIn(data.orders)),
    ...refsTo("fact_card", facts),
  ];
}

/** The orders that a tool's result holds: itself, or those that it lists. */
export function ordersIn(data: unknown): OrderView[] {
  if (!isRecord(data)) return [];
  // An order without a usable id has no view, and the empty list in its place makes flatMap drop
  // it.
  return [...(isOrder(data) ? [data] : []), ...recordsIn(data.orders)].flatMap((order) => orderView(order) ?? []);
}

function isOrder(data: Record<string, unknown>): boolean {
  // The key alone decides, so an order whose financial_status is null still counts.
  return "financial_status" in data || "line_items" in data;
}

function refsTo(type: string, records: Record<string, unknown>[]): RecordRef[] {
  return records.flatMap(({ id }) => (typeof id === "string" ? [{ type, id }] : []));
}

function recordsIn(list: unknown): Record<string, unknown>[] {
  // Anything but an array, also a missing field, gives an empty list, so callers need no check of
  // their own.
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

function textOr<Fallback>(value: unknown, fallback: Fallback): string | Fallback {
  return typeof value === "string" ? value : fallback;
}
