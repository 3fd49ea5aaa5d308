import type { RecordRef } from "@plenvaro/contracts";
import type { DataSourceId } from "./data-sources.ts";
import type { DeckOrder } from "./query-context.ts";
import { dataSourcesFromConnections, type DataSourceStatus } from "./source-status.ts";

/** What a brand's dashboards start from, before the features add their sections. */
export interface DashboardDataSource {
  tz_offset_minutes: number;
  base_currency: string;
  orders(): readonly DeckOrder[];
  sources(): DataSourceStatus[];
  /** The name that people know a record by. */
  label(ref: RecordRef): string | undefined;
}

/** Listed even while nothing feeds them, so that the desk can offer to connect them. */
const OFFERED_SOURCES: readonly DataSourceId[] = [
  "shop",
  "approvals",
  "ga4",
  "gsc",
  "ads",
  "csat",
  "email_marketing",
  "tracking",
  "reviews",
];

/** A brand that has nothing but its cards. */
export function emptyDataSource(tz_offset_minutes = 480, base_currency = "USD"): DashboardDataSource {
  return {
    tz_offset_minutes,
    base_currency,
    orders: () => [],
    sources: () => dataSourcesFromConnections([], { sources: OFFERED_SOURCES }),
    label: () => undefined,
  };
}
