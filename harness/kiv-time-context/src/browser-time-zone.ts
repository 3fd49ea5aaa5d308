/*
 * Finds out which time zone the browsers behind a request's messages reported, and words the
 * result for the model. `deriveBrowserTimeZoneContext` collects the zones, passes each through
 * `browserTimeZone` and sorts the outcome into one zone, several or none.
 * `renderBrowserTimeZoneContext` turns that into a sentence.
 */
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import { canonicalizeTimeZone } from "@quorvane-ai/kiv-schedule-time/time-zone";

export type BrowserTimeZoneContext =
  | { readonly kind: "resolved"; readonly timeZone: string }
  | { readonly kind: "mixed"; readonly timeZones: readonly string[] }
  | { readonly kind: "missing" };

/** Whoever takes a prompt from a browser records the canonical name. Any other is a fault, and never reaches a model. */
export function browserTimeZone(value: string): string {
  const result = canonicalizeTimeZone(value);
  const quoted = JSON.stringify(value);
  // An accepted zone in another spelling, such as `europe/berlin`, isn't corrected but falls
  // through to the error below.
  if (result.kind === "accepted" && result.timeZone === value) return value;
  if (result.kind === "accepted" || result.reason === "not_canonical_shape") {
    throw new TypeError(`browser time zone must be canonical: ${quoted}`);
  }
  if (result.reason === "unsupported") {
    throw new TypeError(`browser time zone is unsupported: ${quoted}`, { cause: result.cause });
  }
  throw new TypeError(`browser time zone must be canonical UTC or IANA Area/Location: ${quoted}`);
}

/**
 * Messages that carry no zone don't count: one with `Asia/Shanghai` and one without still give
 * `resolved`. A zone that isn't canonical throws.
 */
export function deriveBrowserTimeZoneContext(messages: readonly UserMessage[]): BrowserTimeZoneContext {
  const reported = messages.map(({ source }) => source["clientTimeZone"]).filter((zone) => typeof zone === "string");
  // Sorted, so the same zones give the same text in whatever order the messages came.
  const timeZones = [...new Set(reported)].map(browserTimeZone).sort();
  const [timeZone] = timeZones;
  if (timeZone === undefined) return { kind: "missing" };
  return timeZones.length === 1 ? { kind: "resolved", timeZone } : { kind: "mixed", timeZones };
}

export function renderBrowserTimeZoneContext(context: BrowserTimeZoneContext): string {
  if (context.kind === "resolved") {
    return `Browser time zone for this request: ${context.timeZone}. Interpret otherwise-unqualified dates and times in this zone.`;
  }
  const zones = context.kind === "mixed" ? `mixed ${JSON.stringify(context.timeZones)}` : "unavailable";
  return `Browser time zone for this request: ${zones}. Ask the user to clarify otherwise-unqualified dates and times.`;
}
