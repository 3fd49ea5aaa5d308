export { KEYLESS_SEARCH_BACKENDS } from "./backends/index.ts";
export { Config, type UnifiedSearchSettings } from "./config.ts";
export { healthObservations } from "./health.ts";
export type { HistoryEntry } from "./history.ts";
export { apply, inject, name, type UnifiedSearchHost } from "./plugin.ts";
export type { UnifiedSearchProvider } from "./provider.ts";
export { checkRequestTrust } from "./request-trust.ts";
