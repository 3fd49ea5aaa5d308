/*
 * Builds the data a world starts with: orders, products and mail, and empty lists for discounts,
 * labels, segments and WhatsApp messages. Times are counted back from `now`, so an order has the
 * same age whenever the state is built. The nested objects are made anew on each call, because
 * actions change the state in place. Records point to one another by id, as threads and messages
 * do in both directions, so an id has to be changed on both sides.
 */
import { DAY_MS } from "@plenvaro/contracts/durations";
import { SUPPORT_ADDRESS } from "./mail.ts";
import type { StandInAddress, StandInState } from "./state.ts";

/**
 * Shared by orders 1001 and 1004, which each spread it into an object of their own, so that no
 * state holds this constant itself.
 */
const ANNS_ADDRESS: StandInAddress = {
  name: "Ann Lee",
  address1: "12 Mill Road",
  city: "Portland",
  country: "US",
  zip: "97201",
  province: "OR",
};

/**
 * A small shop with a few customers. Order 1001 came some days ago, 1002 is still to be sent, 1003 came long ago, and a
 * part of 1004 has been refunded.
 */
export function defaultState(now: string): StandInState {
  // With `now` at noon UTC, 3 gives noon UTC three days earlier. A `now` that can't be parsed
  // makes `toISOString` throw a RangeError, so no state is built from it.
  const daysAgo = (days: number): string => new Date(Date.parse(now) - days * DAY_MS).toISOString();
  // Spread first in each order, so that fields written after it win: 1004 replaces the status and
  // sets 20 as refunded. It holds plain values only, so the orders share no object through it.
  const order = { currency: "USD", financial_status: "paid", refunded_amount: 0, record_version: "1" };
  // The figures have to agree, since the order actions reckon with them. The lines of 1004 come to
  // 129 + 20 = 149, which leaves 129 to refund. Order 1001 has two lines and a fulfillment of two
  // items, so nothing more can be shipped, while 1002 and 1004 have none and still accept a new
  // address. Threads stand oldest first, because `gmail.list_threads` reverses them.
  return {
    orders: [
      {
        ...order,
        id: "1001",
        name: "#1001",
        email: "ann.lee@example.com",
        total_price: 59,
        line_items: [
          { title: "Linen apron", quantity: 1, price: 39 },
          { title: "Tea towel", quantity: 1, price: 20 },
        ],
        fulfillments: [
          {
            id: "ful_1001",
            order_id: "1001",
            carrier: "UPS",
            tracking_number: "1Z1001",
            items: 2,
            created_at: daysAgo(8),
          },
        ],
        fulfillment_status: "fulfilled",
        created_at: daysAgo(10),
        delivered_at: daysAgo(5),
        shipping_address: { ...ANNS_ADDRESS },
      },
      {
        ...order,
        id: "1002",
        name: "#1002",
        email: "ben.ortiz@example.com",
        total_price: 129,
        line_items: [{ title: "Walnut board", quantity: 1, price: 129 }],
        fulfillment_status: "unfulfilled",
        created_at: daysAgo(1),
        shipping_address: {
          name: "Ben Ortiz",
          address1: "4 Harbour Street",
          city: "Boston",
          country: "US",
          zip: "02110",
          province: "MA",
        },
      },
      {
        ...order,
        id: "1003",
        name: "#1003",
        email: "clara.stein@example.com",
        total_price: 39,
        line_items: [{ title: "Linen apron", quantity: 1, price: 39 }],
        fulfillments: [
          {
            id: "ful_1003",
            order_id: "1003",
            carrier: "DHL",
            tracking_number: "DHL1003",
            items: 1,
            created_at: daysAgo(95),
          },
        ],
        fulfillment_status: "fulfilled",
        created_at: daysAgo(97),
        delivered_at: daysAgo(90),
        shipping_address: {
          name: "Clara Stein",
          address1: "Lindenweg 7",
          city: "Hamburg",
          country: "DE",
          zip: "20095",
        },
      },
      {
        ...order,
        id: "1004",
        name: "#1004",
        email: "ann.lee@example.com",
        financial_status: "partially_refunded",
        total_price: 149,
        refunded_amount: 20,
        line_items: [
          { title: "Walnut board", quantity: 1, price: 129 },
          { title: "Tea towel", quantity: 1, price: 20 },
        ],
        fulfillment_status: "unfulfilled",
        created_at: daysAgo(2),
        shipping_address: { ...ANNS_ADDRESS },
      },
    ],
    products: [
      { id: "2001", title: "Linen apron", price: 39, status: "active", record_version: "1" },
      { id: "2002", title: "Walnut board", price: 129, status: "active", record_version: "1" },
      { id: "2003", title: "Tea towel", price: 20, status: "active", record_version: "1" },
      { id: "2004", title: "Oak tray", price: 79, status: "draft", record_version: "1" },
    ],
    discounts: [],
    threads: [
      { id: "thr_hello", subject: "Thank you", participants: ["clara.stein@example.com"], message_ids: ["msg_hello"] },
      { id: "thr_board", subject: "Board size", participants: ["ben.ortiz@example.com"], message_ids: ["msg_board"] },
    ],
    messages: [
      {
        id: "msg_hello",
        thread_id: "thr_hello",
        direction: "inbound",
        from: "clara.stein@example.com",
        to: [SUPPORT_ADDRESS],
        subject: "Thank you",
        body: "The apron is lovely. Thank you!\n\nClara",
        at: daysAgo(3),
      },
      {
        id: "msg_board",
        thread_id: "thr_board",
        direction: "inbound",
        from: "ben.ortiz@example.com",
        to: [SUPPORT_ADDRESS],
        subject: "Board size",
        body: "Hi, how long is the walnut board?\n\nBen",
        at: daysAgo(2),
      },
    ],
    labels: [],
    segments: [],
    whatsapp: [],
  };
}
