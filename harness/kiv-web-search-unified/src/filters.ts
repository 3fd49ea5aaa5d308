import { isRecord } from "@quorvane-ai/kiv-util-values";

const RECENCIES = ["day", "week", "month", "year"] as const;

/** Narrows a search. A backend that knows no such filter ignores it. */
export interface Filters {
  readonly recency?: (typeof RECENCIES)[number];
  readonly lang?: string;
  readonly region?: string;
}

/** Drops what no backend could use. The order of the members is fixed, because they go into the cache's key. */
export function normalizeFilters(written: unknown): Filters {
  if (!isRecord(written)) return {};
  const recency = RECENCIES.find((known) => known === written.recency);
  const [lang, region] = [written.lang, written.region].map((text) => (typeof text === "string" ? text.trim() : ""));
  return { ...(recency && { recency }), ...(lang && { lang }), ...(region && { region }) };
}
