import { recordOf, textOf } from "../text/lenient.ts";
import { bareHandle, handleKey, isPlaceholderName, profileNameKey } from "./names.ts";

/** The higher, the more trustworthy. */
export const PROFILE_SOURCE_RANK = {
  /** A name that only repeats the account's handle. */
  handle: 0,
  /** A model's guess. */
  model: 1,
  sheet_import: 2,
  data_service: 3,
  /** The account's own public page. */
  page: 4,
  platform_api: 4,
  /** What the creator wrote to us. */
  reply: 5,
  user: 6,
} as const;

export type ProfileSource = keyof typeof PROFILE_SOURCE_RANK;

const RANKS = new Map<string, number>(Object.entries(PROFILE_SOURCE_RANK));

export interface SourcedValue<Value = string> {
  value: Value;
  source: string;
}

export interface ProfileResolution<Value = string> extends SourcedValue<Value> {
  outcome: "replace" | "same" | "keep" | "conflict";
}

/** Which of two values of a field holds. Two that differ and are equally trustworthy are a conflict. */
export function resolveProfileValue<Value>(
  current: SourcedValue<Value> | undefined,
  incoming: SourcedValue<Value>,
  keyOf: (value: Value) => string,
): ProfileResolution<Value> {
  if (!current) return resolution("replace", incoming);
  // Not a number when a source is unknown, and then neither side leads.
  const lead = rankOf(incoming.source) - rankOf(current.source);
  if (keyOf(current.value) === keyOf(incoming.value)) return resolution("same", lead >= 0 ? incoming : current);
  if (lead > 0) return resolution("replace", incoming);
  return resolution(lead < 0 ? "keep" : "conflict", current);
}

/** `legacyFallback` is the source assumed for a stored name that has none. */
export function resolveProfileName(
  current: { value: string; source?: string } | undefined,
  incoming: SourcedValue,
  handle?: string,
  legacyFallback = "model",
): ProfileResolution {
  const judged = (name: unknown, fallback?: string): SourcedValue => {
    const value = textOf(recordOf(name).value);
    return { value, source: effectiveSource("name", value, textOf(recordOf(name).source), handle, fallback) };
  };
  return resolveProfileValue(current && judged(current, legacyFallback), judged(incoming), profileNameKey);
}

/** The source by which a value is ranked. A placeholder for a name is the weakest, wherever it came from. */
export function effectiveSource(
  field: string,
  value: string,
  declared: string | undefined,
  handle?: string,
  legacyFallback = "model",
): string {
  const source = declared || legacyFallback;
  if (field !== "name" || !isPlaceholderName(value, handle)) return source;
  return rankOf(source) >= PROFILE_SOURCE_RANK.page && isOwnSpelling(value, handle) ? source : "handle";
}

/** "GadgetGuy" on the page of gadgetguy is a name that somebody chose, not a copy of the handle. */
function isOwnSpelling(name: string, handle: string | undefined): boolean {
  const key = handleKey(handle);
  return key !== "" && profileNameKey(name) === key && bareHandle(name) !== bareHandle(handle);
}

function rankOf(source: string): number {
  return RANKS.get(source) ?? Number.NaN;
}

function resolution<Value>(
  outcome: ProfileResolution["outcome"],
  holding: SourcedValue<Value>,
): ProfileResolution<Value> {
  return { outcome, value: holding.value, source: holding.source };
}
