/*
 * Turns a filter into one parameterised SELECT over the events table, without running it.
 * Conditions and values are pushed together, so the question marks and the parameters stay in the
 * same order, and the filter's own text never enters the SQL.
 */
import { EVENT_COLUMNS, requireText } from "./event-row.ts";
import { invalidInput } from "./kernel-error.ts";

export interface EventFilter {
  workspace_id: string;
  /** An event id. Only later events are read. */
  since?: string | undefined;
  /** Both bounds belong to the span. */
  since_at?: string | undefined;
  until_at?: string | undefined;
  types?: readonly string[] | undefined;
  run_id?: string | undefined;
  limit?: number | undefined;
}

export interface EventQuery {
  sql: string;
  parameters: (string | number)[];
}

/** Asks for `pageSize` events at most. Nothing when no event can match. */
export function buildReadQuery(filter: EventFilter, pageSize = Infinity): EventQuery | undefined {
  const { workspace_id, since, since_at, until_at, types, run_id, limit } = filter;
  const conditions = ["workspace_id = ?"];
  const parameters: (string | number)[] = [requireText(workspace_id, "workspace_id")];
  // An undefined member adds no condition, while an empty text throws instead of quietly widening
  // the read.
  const require = (condition: string, value: string | undefined, member: string): void => {
    if (value === undefined) return;
    conditions.push(condition);
    parameters.push(requireText(value, member));
  };
  require("id > ?", since, "since");
  require("at >= ?", since_at, "since_at");
  require("at <= ?", until_at, "until_at");
  if (types) {
    conditions.push(`type IN (${types.map(() => "?").join(", ")})`);
    parameters.push(...types.map((type) => requireText(type, "types[]")));
  }
  require("run_id = ?", run_id, "run_id");
  let sql = `SELECT ${EVENT_COLUMNS.join(", ")} FROM events WHERE ${conditions.join(" AND ")} ORDER BY id`;
  if (limit !== undefined && (!Number.isInteger(limit) || limit < 0)) {
    throw invalidInput("limit must be a non-negative integer");
  }
  // The smaller bound wins: a limit of 500 with a pageSize of 200 binds 200. With neither, no
  // LIMIT is added.
  const most = Math.min(limit ?? Infinity, pageSize);
  if (most < Infinity) {
    sql += " LIMIT ?";
    parameters.push(most);
  }
  // An empty list of types matches no event. Deciding this last means that the other members are
  // still checked.
  return types?.length === 0 ? undefined : { sql, parameters };
}
