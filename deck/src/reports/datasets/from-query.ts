import type { TablePayload } from "../../blocks/payloads.ts";
import { runQuery } from "../../blocks/queries/registry.ts";
import type { QueryContext } from "../../blocks/query-context.ts";
import {
  funnelOf,
  NO_SUCH_BLOCK,
  notConnected,
  NOTHING_IN_RANGE,
  ok,
  type BlockResult,
  type Funnel,
  type ReportTable,
} from "../block-result.ts";

const MOST_COLUMNS = 5;
const MOST_ROWS = 8;

/** A table of the dashboards, cut to the size of a report's block. */
export function fromQueryTable(name: string, context: QueryContext): BlockResult<ReportTable> {
  const table = tableOf(name, context);
  if (table.status !== "ok") return table;
  const columns = table.payload.columns.slice(0, MOST_COLUMNS).map(({ key, label, align, format }) => ({
    key,
    label,
    ...(align !== undefined && { align }),
    ...(format === "count" && { format }),
  }));
  const rows = table.payload.rows
    .slice(0, MOST_ROWS)
    .map((row) => Object.fromEntries(columns.map(({ key }) => [key, row[key] ?? null])));
  return ok({ columns, rows });
}

/** The table's first column names the steps, and its first column with a number counts them. */
export function fromQueryFunnel(name: string, context: QueryContext): BlockResult<Funnel> {
  const table = tableOf(name, context);
  if (table.status !== "ok") return table;
  const { columns, rows } = table.payload;
  const [labels] = columns;
  const numbers = columns.find(({ key }) => rows.some((row) => typeof row[key] === "number"));
  if (labels === undefined || numbers === undefined) return NOTHING_IN_RANGE;
  const steps = rows.map(({ [labels.key]: label = "", [numbers.key]: value }) => ({
    label: String(label),
    value: typeof value === "number" ? value : 0,
  }));
  return ok(funnelOf(steps));
}

function tableOf(name: string, context: QueryContext): BlockResult<TablePayload> {
  try {
    const result = runQuery(name, context, "last_7d");
    if (result.status !== "ok") return notConnected(result.source);
    return "columns" in result.data && result.data.rows.length > 0 ? ok(result.data) : NOTHING_IN_RANGE;
  } catch {
    // One block that can't be had must not take the rest of the report with it.
    return NO_SUCH_BLOCK;
  }
}
