import { StandInError } from "../../stand-in-error.ts";

/** What lies outside the house in a demo: one shop, its mailbox, its mailing list and its WhatsApp number. */
export interface StandInState {
  orders: StandInOrder[];
  products: StandInProduct[];
  discounts: { id: string; code: string; percentage: number; created_at: string }[];
  threads: StandInThread[];
  messages: StandInMessage[];
  /** The mailbox's own labels, beside those that every mailbox has. */
  labels: { id: string; name: string }[];
  /** One for each pair. */
  segments: { segment: string; email: string; added_at: string }[];
  whatsapp: StandInWhatsapp[];
}

/** Amounts are in units of the currency, not in cents. */
export interface StandInOrder {
  id: string;
  /** As the customer knows it: "#1001". */
  name: string;
  email: string;
  currency: string;
  financial_status: string;
  total_price: number;
  refunded_amount: number;
  line_items: { title: string; quantity: number; price: number }[];
  fulfillments?: StandInFulfillment[];
  fulfillment_status: string;
  created_at: string;
  delivered_at?: string;
  shipping_address: StandInAddress;
  record_version: string;
}

export interface StandInAddress {
  name: string;
  address1: string;
  city: string;
  country: string;
  zip: string;
  province?: string;
}

export interface StandInFulfillment {
  id: string;
  order_id: string;
  carrier: string;
  tracking_number: string;
  /** How many of the order's line items it holds. */
  items: number;
  created_at: string;
}

export interface StandInProduct {
  id: string;
  title: string;
  price: number;
  status: string;
  record_version: string;
}

export interface StandInThread {
  id: string;
  subject: string;
  participants: string[];
  message_ids: string[];
}

export interface StandInMessage {
  id: string;
  thread_id: string;
  direction: "inbound" | "outbound";
  from: string;
  to: string[];
  subject: string;
  body: string;
  at: string;
  /** Where the sender gave it one. */
  message_id?: string;
  /** Once they have been changed. */
  label_ids?: string[];
}

export interface StandInWhatsapp {
  id: string;
  to: string;
  body: string;
  template?: string;
  template_used: boolean;
  at: string;
}

export function orderOf({ orders }: StandInState, id: string): StandInOrder {
  const order = orders.find((each) => each.id === id);
  if (!order) throw new StandInError("not_found", `订单不存在：${id}`, { order_id: id });
  return order;
}

export function productOf({ products }: StandInState, id: string): StandInProduct {
  const product = products.find((each) => each.id === id);
  if (!product) throw new StandInError("not_found", `商品不存在：${id}`, { product_id: id });
  return product;
}

export function threadOf({ threads }: StandInState, id: string): StandInThread {
  const thread = threads.find((each) => each.id === id);
  if (!thread) throw new StandInError("not_found", `线程不存在：${id}`, { thread_id: id });
  return thread;
}

/** After each change of a record. */
export function bumpVersion(record: { record_version: string }): string {
  record.record_version = String(Number(record.record_version) + 1);
  return record.record_version;
}
