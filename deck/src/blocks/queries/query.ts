import type { PayloadShape } from "../components.ts";
import type { DataSourceId } from "../data-sources.ts";
import { type Point, sumIn } from "../figures.ts";
import type { ListPayload, ScalarPayload, SeriesPayload, TablePayload } from "../payloads.ts";
import type { QueryContext } from "../query-context.ts";
import { type DeckRange, localDate, type RangeWindows } from "../windows.ts";

/** The rows that a table shows, unless somebody adds them up. */
export const MAX_ROWS = 20;

interface PayloadOf {
  scalar: ScalarPayload;
  table: TablePayload;
  series: SeriesPayload;
  list: ListPayload;
}

export interface QueryDef<Shape extends PayloadShape = PayloadShape> {
  name: string;
  source: DataSourceId;
  /** Another source, whose feature hands in the rows. The right to see them stays that of `source`. */
  rows_from?: DataSourceId;
  returns: Shape;
  /** For figures that a connected source may still lack, where a 0 would mislead. */
  available?: (ctx: QueryContext) => boolean;
  /** Never throws for missing data. */
  run: (ctx: QueryContext, windows: RangeWindows, range: DeckRange) => PayloadOf[Shape];
}

export function query<Shape extends PayloadShape>(
  name: string,
  source: DataSourceId,
  returns: Shape,
  run: QueryDef<Shape>["run"],
): QueryDef {
  return { name, source, returns, run };
}

/** One line for each list of points, over the days of the spark. */
export function dailySeries(
  ctx: QueryContext,
  { spark }: RangeWindows,
  lines: readonly { key: string; label: string; points: readonly Point[] }[],
): SeriesPayload {
  return {
    x: spark.map(({ from }) => localDate(from, ctx.tz_offset_minutes)),
    series: lines.map(({ key, label, points }) => ({ key, label, values: spark.map((day) => sumIn(points, day)) })),
  };
}

/** Compares instants, not texts: platforms write their times with different offsets. */
export function newestFirst<T>(records: readonly T[], timeOf: (record: T) => string): T[] {
  return records
    .map((record) => ({ record, at: Date.parse(timeOf(record)) || 0 }))
    .sort((a, b) => b.at - a.at)
    .map(({ record }) => record);
}

export function dayCell(time: string | undefined): string {
  return time?.slice(0, 10) ?? "";
}

/** Every page of a table is on the same site, so its path says all. */
export function pathCell(address: string): string {
  return URL.parse(address)?.pathname ?? address;
}
