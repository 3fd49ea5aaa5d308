/*
 * Checks which tiles a position has picked, and computes a tile for display. Computing looks up
 * nothing but the tile's own query: the result becomes either a figure with its direction, or a
 * placeholder that says the source is not connected.
 */
import { DeckError } from "../deck-error.ts";
import type { DataSourceId } from "./data-sources.ts";
import type { ScalarPayload } from "./payloads.ts";
import { runQuery } from "./queries/registry.ts";
import type { QueryContext } from "./query-context.ts";
import { tileSpec, type TileSpec } from "./views/tile-catalogue.ts";
import type { DeckRange } from "./windows.ts";

export const MAX_TILES_PER_POSITION = 6;

/**
 * `status` tells the two shapes apart. Both have a `spark`, so it can be read without checking
 * first.
 */
export type ComputedTile = Omit<TileSpec, "query"> & { source: DataSourceId; range: DeckRange } & (
    | ({ status: "ok"; direction: "up" | "down" | "flat" } & ScalarPayload)
    | { status: "not_connected"; spark: [] }
  );

/** The selection without its repeats. One that is too long, or names an unknown tile, is refused as a whole. */
export function validateTileSelection(ids: readonly string[]): string[] {
  const max = MAX_TILES_PER_POSITION;
  const got = ids.length;
  // Repeats count towards the limit: seven ids are refused even if two of them are the same.
  if (got > max) {
    throw new DeckError("TOO_MANY_TILES", `首页每个岗位最多 ${max} 个数字块（收到 ${got} 个）`, { max, got });
  }
  return [...new Set(ids.map((id) => tileSpec(id).id))];
}

export function computeTile({ id, label, format, query }: TileSpec, ctx: QueryContext, range: DeckRange): ComputedTile {
  const result = runQuery(query, ctx, range);
  const tile = { id, label, format, source: result.source, range };
  if (result.status !== "ok") return { ...tile, status: "not_connected", spark: [] };
  // A tile has room for a single figure only, so a query that answers with a table or series stops
  // here.
  if (!("value" in result.data)) throw new DeckError("PAYLOAD_INVALID", `数字块 ${id} 的查询不是标量：${query}`);
  const { value, previous } = result.data;
  const direction = value > previous ? "up" : value < previous ? "down" : "flat";
  return { ...tile, status: "ok", ...result.data, direction };
}
