import { DAY, sourceStatus, type DeckOrder } from "@plenvaro/deck/blocks";
import { defineFeature } from "../../src/assembly/feature.ts";
import { START_TIME } from "../../src/testing/index.ts";

/** A connected shop with these orders, in every brand. `asked` holds the role of each position that it was read for. */
export function shopWith(orders: readonly DeckOrder[]) {
  const asked: string[] = [];
  const feature = defineFeature({
    name: "test-orders",
    dashboard: {
      sources: ["shop"],
      read(_module, { assignment, since }) {
        asked.push(assignment.role_id);
        return { sources: [sourceStatus("shop", true)], orders: orders.filter((order) => order.created_at >= since) };
      },
      labels: { order: { source: "shop", nameOf: (_module, id) => orders.find((order) => order.id === id)?.name } },
    },
  });
  return { feature, asked };
}

export function orderOf(id: string, daysAgo: number, total_price: number, rest: Partial<DeckOrder> = {}): DeckOrder {
  const created_at = new Date(Date.parse(START_TIME) - daysAgo * DAY).toISOString();
  return { id, name: `#${id}`, created_at, total_price, financial_status: "paid", ...rest };
}

/** Sales of 300 in the last seven days, against 200 in the seven before. */
export const RISING_SALES = [orderOf("1001", 8, 200), orderOf("1002", 3, 120), orderOf("1003", 1, 180)];
