export { type CatalogIndex, type CatalogSource, createCatalog } from "./catalog-index.ts";
export type { CatalogEntry, CatalogNote } from "./entry.ts";
export { MemoryCatalogStore, SqliteCatalogStore } from "./note-store.ts";
export { dice, type ReportDescription, samePeriod, similarSeries } from "./report-series.ts";
export {
  type DuplicatePair,
  findDuplicates,
  findSimilar,
  matchesText,
  score,
  type SimilarHit,
  type SimilarQuery,
} from "./similarity.ts";
