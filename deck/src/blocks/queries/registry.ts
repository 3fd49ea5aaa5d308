/*
 * Gathers the query lists of the sibling modules into one lookup by name and runs a query on
 * demand. `runQuery` finds the definition, checks that its source can answer, and only then works
 * out the windows and calls `run`.
 */
import { DeckError } from "../../deck-error.ts";
import type { DataSourceId } from "../data-sources.ts";
import type { Payload } from "../payloads.ts";
import { isConnected, type QueryContext } from "../query-context.ts";
import { type DeckRange, rangeWindows } from "../windows.ts";
import { ADS_QUERIES } from "./ads.ts";
import { APPROVAL_QUERIES } from "./approvals.ts";
import { DESIGN_QUERIES } from "./design.ts";
import { KOL_QUERIES } from "./kol.ts";
import { LANE_QUERIES } from "./lanes.ts";
import { PR_QUERIES } from "./pr.ts";
import type { QueryDef } from "./query.ts";
import { SEARCH_QUERIES } from "./search.ts";
import { SHOP_QUERIES } from "./shop.ts";
import { SHOP_APP_QUERIES } from "./shop-apps.ts";
import { SITE_QUERIES } from "./site.ts";
import { SOCIAL_QUERIES } from "./social.ts";

/**
 * Names must be unique across the modules: a `Map` keeps the last entry for a key, so a duplicate
 * would silently replace the earlier query.
 */
const QUERY_BY_NAME = new Map(
  [
    ADS_QUERIES,
    APPROVAL_QUERIES,
    DESIGN_QUERIES,
    KOL_QUERIES,
    LANE_QUERIES,
    PR_QUERIES,
    SEARCH_QUERIES,
    SHOP_QUERIES,
    SHOP_APP_QUERIES,
    SITE_QUERIES,
    SOCIAL_QUERIES,
  ]
    .flat()
    .map((definition) => [definition.name, definition]),
);

export type QueryResult =
  | { status: "ok"; source: DataSourceId; data: Payload }
  | { status: "not_connected"; source: DataSourceId };

/**
 * An unknown name is an error of the caller and throws, unlike a missing source, which is an
 * ordinary result.
 */
export function queryDef(name: string): QueryDef {
  const definition = QUERY_BY_NAME.get(name);
  if (!definition) throw new DeckError("UNKNOWN_QUERY", `没有这个查询：${name}`, { name });
  return definition;
}

export function runQuery(name: string, ctx: QueryContext, range: DeckRange): QueryResult {
  const { source, available, run } = queryDef(name);
  // Compares with false because most definitions have no `available`; the undefined that this
  // gives must let the query run. The check goes by `source`, not `rows_from`.
  if (!isConnected(ctx, source) || available?.(ctx) === false) return { status: "not_connected", source };
  return { status: "ok", source, data: run(ctx, rangeWindows(range, ctx.now, ctx.tz_offset_minutes), range) };
}
