export type { BlockDef } from "./views/block.ts";
export { type Component, type PayloadShape, SHAPE_OF, validatePayload } from "./components.ts";
export { assembleView, computeBlock, type ComputedBlock, type ViewSection } from "./dashboard.ts";
export {
  ALL_DATA_SOURCES,
  ALWAYS_CONNECTED,
  type DataSourceId,
  dataSourcesOfService,
  PLANNED_SOURCE_NOTES,
  SOURCE_LABELS,
  SOURCE_REPORT_URLS,
} from "./data-sources.ts";
export { type DashboardDataSource, emptyDataSource } from "./empty-data-source.ts";
export type {
  Cell,
  Column,
  Footer,
  ListPayload,
  Payload,
  Row,
  ScalarPayload,
  SeriesPayload,
  TablePayload,
} from "./payloads.ts";
export { changeKindOf, refundAmount } from "./queries/approvals.ts";
export { retroSummary } from "./queries/kol.ts";
export { queryDef, type QueryResult, runQuery } from "./queries/registry.ts";
export { DESIGN_STATUS_ZH, EXTERNAL_POST_WORDS, MENTION_STATUS_WORDS, word } from "./queries/words.ts";
export { type ContextSections, type DeckOrder, isConnected, type QueryContext } from "./query-context.ts";
export type { AdsDay, AdsPlatform, AdsSection, BreakEven, DeckCampaign } from "./sections/ads.ts";
export type { DesignSection } from "./sections/design.ts";
export type { FunnelBucket, KolRetro, KolSection } from "./sections/kol.ts";
export type { DeckExternalPost, DeckMention, MonitorSummary, PrSection } from "./sections/pr.ts";
export type { Ga4Totals, GscReading, GscRow, SearchSection } from "./sections/search.ts";
export type { SeoSection } from "./sections/seo.ts";
export type { SiteSection } from "./sections/site.ts";
export type { SocialSection } from "./sections/social.ts";
export {
  dataSourcesFromConnections,
  type DataSourceStatus,
  mergeDataSources,
  type ReadLevel,
  type SourceConnection,
  sourceStatus,
  withReadVia,
} from "./source-status.ts";
export {
  type PanelFinding,
  type PanelGap,
  type PanelId,
  type PanelReading,
  readContent,
  readKol,
  readSocial,
  readStore,
  readSupport,
  type SummaryInput,
} from "./summary-readers.ts";
export { TILES, tileSpec, type TileSpec } from "./views/tile-catalogue.ts";
export { type ComputedTile, computeTile, MAX_TILES_PER_POSITION, validateTileSelection } from "./tiles.ts";
export { allBlocks, blockDef, blocksForRole, defaultTilesForRole, sourcesOfRole } from "./views/views.ts";
export {
  DAY,
  type DeckRange,
  inWindow,
  localDate,
  rangeWindows,
  type RangeWindows,
  SPARK_BUCKETS,
  startOfDay,
  type TimeWindow,
} from "./windows.ts";
