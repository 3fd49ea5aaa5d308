/*
 * Builds the fixtures that the block tests share, all dated from one fixed `NOW` so that no result
 * depends on the clock. `order` and `card` make records of a given age, `context` puts them into a
 * query context, and `scalarOf` and `tableOf` run a query on it and return its payload with the
 * type narrowed.
 */
import assert from "node:assert/strict";
import type { ApprovalItem } from "@plenvaro/contracts";
import {
  ALL_DATA_SOURCES,
  DAY,
  type DeckOrder,
  type QueryContext,
  runQuery,
  type ScalarPayload,
  sourceStatus,
  type TablePayload,
} from "../../src/blocks/index.ts";

/** Noon in the brand's zone, UTC+8. */
export const NOW = "2026-03-15T04:00:00.000Z";

export function daysAgo(days: number): string {
  // Fractions work too: 0.5 is exactly local midnight, since `NOW` is local noon.
  return new Date(Date.parse(NOW) - days * DAY).toISOString();
}

/** Every source is connected, and none has data. */
export function context(members: Partial<QueryContext> = {}): QueryContext {
  // Passing `sources` in `members` replaces this whole list; nothing is merged.
  const sources = ALL_DATA_SOURCES.map((id) => sourceStatus(id, true));
  return {
    role_id: "common.owner",
    now: NOW,
    tz_offset_minutes: 480,
    base_currency: "USD",
    sources,
    approvals: [],
    ...members,
  };
}

export function order(days: number, total_price: number, members: Partial<DeckOrder> = {}): DeckOrder {
  // The id comes from the age, so two orders of the same age share an id unless `members` sets
  // another.
  return { id: `order-${days}`, created_at: daysAgo(days), total_price, ...members };
}

/** Holds only the members that the queries read. */
export function card(days: number, members: Partial<ApprovalItem> = {}): ApprovalItem {
  const at = daysAgo(days);
  return {
    id: `card-${days}`,
    kind: "outbound_draft",
    state: "pending",
    title: `card ${days}`,
    payload: {},
    links: { children: [] },
    created_at: at,
    updated_at: at,
    ...members,
  } as ApprovalItem;
}

export function scalarOf(query: string, members: Partial<QueryContext>): ScalarPayload {
  const result = runQuery(query, context(members), "last_7d");
  // Fails with the query's name when the status isn't "ok", so a test that expects "not_connected"
  // has to call `runQuery` itself.
  assert.ok(result.status === "ok" && "value" in result.data, query);
  return result.data;
}

export function tableOf(query: string, members: Partial<QueryContext>): TablePayload {
  const result = runQuery(query, context(members), "last_7d");
  assert.ok(result.status === "ok" && "columns" in result.data, query);
  return result.data;
}
