import { ADS_METRICS } from "./ads.ts";
import { AUDIENCE_METRICS } from "./audience.ts";
import { DESIGN_METRICS } from "./design.ts";
import type { Metric } from "./metric.ts";
import { QUEUE_METRICS } from "./queue.ts";
import { SEARCH_METRICS } from "./search.ts";
import { SHOP_METRICS } from "./shop.ts";

/** Pinned reports name these keys, so a key is never renamed. */
export const METRIC_BY_KEY: ReadonlyMap<string, Metric> = new Map([
  ...SHOP_METRICS,
  ...QUEUE_METRICS,
  ...SEARCH_METRICS,
  ...ADS_METRICS,
  ...AUDIENCE_METRICS,
  ...DESIGN_METRICS,
]);
