/*
 * Checks filters for session lists and turns each into a test on a session record.
 * materializeSessionResultFilters takes unknown input and returns fresh, typed filters, and
 * sessionPredicate makes the test for one of them. Whatever doesn't fit throws an invalid filter
 * error.
 */
import { invalidFilter } from "./query-error.ts";
import type { SessionRecord } from "./session-record.ts";

export interface Range {
  readonly from?: number;
  readonly to?: number;
}

/** Several filters hold together; several values of one are alternatives. */
export type SessionResultFilter =
  | { readonly kind: "id"; readonly values: readonly string[] }
  /** Null stands for sessions without one. */
  | { readonly kind: "cwd" | "parent"; readonly values: readonly (string | null)[] }
  /** Milliseconds since the epoch, both ends included. */
  | ({ readonly kind: "created-at" } & Range)
  | { readonly kind: "availability"; readonly values: readonly Availability[] };

/**
 * These words are also the names of the two flags on a session record, which sessionPredicate
 * relies on.
 */
type Availability = "live" | "persisted";

const isText = (value: unknown): value is string => typeof value === "string";
const isTextOrNull = (value: unknown): value is string | null => value === null || isText(value);
const isAvailability = (value: unknown): value is Availability => value === "live" || value === "persisted";

/** Checks a list of filters that came from anywhere, and copies it. */
export function materializeSessionResultFilters(filters: unknown): SessionResultFilter[] {
  if (!Array.isArray(filters)) throw invalidFilter("session filters must be a list");
  return filters.map(materialize);
}

/**
 * Handles one filter, so the caller has to combine several. An empty list of values matches no
 * session.
 */
export function sessionPredicate(filter: SessionResultFilter): (record: SessionRecord) => boolean {
  switch (filter.kind) {
    case "id":
      return ({ header }) => filter.values.includes(header.id);
    case "cwd":
      // A missing cwd is compared as null, so [null, "/work"] finds sessions in /work and those
      // without a cwd.
      return ({ header }) => filter.values.includes(header.cwd ?? null);
    case "parent":
      return ({ header }) => filter.values.includes(header.parentSession ?? null);
    case "created-at": {
      // An end that is missing is open. With neither, every finite time matches.
      const { from = -Infinity, to = Infinity } = validateRange(filter.kind, filter);
      return ({ header }) => from <= header.createdAt && header.createdAt <= to;
    }
    case "availability": {
      // Checked here too, because the values are used as property names of the record. A session
      // that is both live and stored matches either value.
      const values = listOf(filter.kind, filter.values, isAvailability);
      return (record) => values.some((value) => record[value]);
    }
  }
}

/**
 * Equal ends are allowed and mean a single moment. Number.isFinite does not convert, so null and
 * "5" are refused like NaN, and only undefined stands for a missing end.
 */
export function validateRange(name: string, { from, to }: Range): Range {
  if (from !== undefined && !Number.isFinite(from)) throw invalidFilter(`${name}: from must be finite`);
  if (to !== undefined && !Number.isFinite(to)) throw invalidFilter(`${name}: to must be finite`);
  if (from !== undefined && to !== undefined && from > to) {
    throw invalidFilter(`${name}: from must be less than or equal to to`);
  }
  return { ...(from !== undefined && { from }), ...(to !== undefined && { to }) };
}

function materialize(filter: unknown): SessionResultFilter {
  // Null and undefined become an empty object, so they fail below as an unknown kind and not with
  // a TypeError.
  const { kind, values, from, to } = (filter ?? {}) as Record<string, unknown>;
  switch (kind) {
    case "id":
      return { kind, values: listOf(kind, values, isText) };
    case "cwd":
    case "parent":
      return { kind, values: listOf(kind, values, isTextOrNull) };
    case "created-at":
      // The cast proves nothing; validateRange does the checking, and other properties of the
      // input are dropped.
      return { kind, ...validateRange(kind, { from, to } as Range) };
    case "availability":
      return { kind, values: listOf(kind, values, isAvailability) };
    default:
      throw invalidFilter(`there is no session filter ${JSON.stringify(kind)}`);
  }
}

function listOf<Value>(kind: string, values: unknown, holds: (value: unknown) => value is Value): Value[] {
  // A single wrong value refuses the whole list. The copy keeps later changes to the caller's
  // array out of the filter, and an empty list passes.
  if (Array.isArray(values) && values.every(holds)) return [...values];
  throw invalidFilter(`${kind}: these values can't be filtered by: ${JSON.stringify(values)}`);
}
