import { ApiError } from "./api-error.ts";
import type { RouteContext, RouteParameter } from "./route.ts";

const ISO_TIME = /^\d{4}-\d{2}-\d{2}(?:T\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(?:Z|[+-]\d{2}:\d{2}))?$/;

/** Declares a route's query parameters, given their descriptions by name. */
export function queryParams(descriptions: Record<string, string>): RouteParameter[] {
  return Object.entries(descriptions).map(([name, description]) => ({ name, in: "query", description }));
}

/** Trimmed. A blank value counts as absent. */
export function queryText(context: RouteContext, name: string): string | undefined {
  return context.req.query(name)?.trim() || undefined;
}

export function queryChoice<const Choice extends string>(
  context: RouteContext,
  name: string,
  choices: readonly Choice[],
): Choice | undefined {
  const text = queryText(context, name);
  if (text === undefined) return undefined;
  const choice = choices.find((candidate) => candidate === text);
  if (choice === undefined) throw new ApiError("invalid_input", `${name} 只能是 ${choices.join(" / ")}`);
  return choice;
}

/** Values separated by commas. */
export function queryList(context: RouteContext, name: string): string[] | undefined {
  const values = (queryText(context, name) ?? "").split(",").flatMap((value) => value.trim() || []);
  return values.length > 0 ? values : undefined;
}

/** In UTC with milliseconds, as times are stored, so that it can be compared with them as text. */
export function queryTime(context: RouteContext, name: string): string | undefined {
  const text = queryText(context, name);
  if (text === undefined) return undefined;
  if (!ISO_TIME.test(text) || Number.isNaN(Date.parse(text))) {
    throw new ApiError("invalid_input", `${name} 要写成 ISO 时间，例如 2026-01-31T08:00:00Z`);
  }
  return new Date(text).toISOString();
}

/** `limit`, capped. What is no whole number above zero counts as absent. */
export function queryLimit(context: RouteContext, most: number): number | undefined {
  const limit = Number(queryText(context, "limit"));
  return Number.isInteger(limit) && limit > 0 ? Math.min(limit, most) : undefined;
}

/** Values separated by commas, each of them one of `allowed`. */
export function listQuery<const Choice extends string>(
  context: RouteContext,
  name: string,
  allowed: readonly Choice[],
): Choice[] | undefined {
  return queryList(context, name)?.map((value) => {
    const choice = allowed.find((candidate) => candidate === value);
    if (choice !== undefined) return choice;
    throw new ApiError("invalid_input", `${name} 只能是 ${allowed.join(" / ")}`, { details: { value } });
  });
}

/** The place that a cursor stands for, which has so many numbers. */
export function placeOf<Place extends number[]>(
  cursor: string | undefined,
  length: Place["length"],
): Place | undefined {
  const place = cursor?.split("_").map(Number);
  if (place && (place.length !== length || !place.every(Number.isSafeInteger))) {
    throw new ApiError("invalid_input", "cursor 不对");
  }
  return place as Place | undefined;
}
