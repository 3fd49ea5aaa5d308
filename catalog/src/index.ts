export { compareProductLines, compareRangeGroups, compareStoreRanges, matchOrgObjects } from "./org/compare.ts";
export {
  findOrgDuplicatePairs,
  findOrgSimilar,
  type OrgDuplicatePair,
  type OrgSimilarHit,
  orgUniqueKey,
} from "./org/duplicates.ts";
export {
  type BestMatch,
  comparison,
  type JoinChoice,
  type JoinComparison,
  joinSummary,
  type JoinVerdict,
  optionsFor,
  pickBest,
  suggestionFor,
} from "./org/join-comparison.ts";
export { type MergeInput, mergeOrgPair, type MergeResult, type MergeStore } from "./org/merge.ts";
export { normalizeName } from "./org/names.ts";
export {
  type OrgMatch,
  type OrgObject,
  type OrgObjectKind,
  type ProductLineObject,
  type RangeGroupObject,
  type StorePlatform,
  type StoreRangeObject,
} from "./org/objects.ts";
export { ruleCriteria, ruleText, unionRule } from "./org/rules.ts";
export {
  deriveStoreRanges,
  normalizeExternalId,
  normalizeShopifyDomain,
  platformOfRange,
  storeRangeKey,
  type StoreRangeRow,
} from "./org/store-ranges.ts";
