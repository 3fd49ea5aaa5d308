export {
  addContentTableProvider,
  builtinContentTable,
  builtinContentTableRows,
  type ContentRow,
  ContentTableError,
  type ContentTableFile,
  contentTableProblem,
  type ContentTableProvider,
  readContentTable,
  type ReadContentTableOptions,
} from "./content-tables.ts";
export { type HelpFrontmatter, splitHelpFrontmatter } from "./help-frontmatter.ts";
export {
  HELP_INDEX_SCHEMA,
  HELP_SITE_URL,
  type HelpIndex,
  type HelpIndexItem,
  parseHelpIndex,
  parseHelpIndexItem,
} from "./help-index.ts";
export { compareHelpVersion, HELP_REQUIRES_NEXT, helpNeedsNewerApp } from "./help-versions.ts";
export {
  canApplyContentUpdates,
  type ContentApplyFacts,
  type ContentSummaryOptions,
  isoWeekOf,
  OFFICIAL_CONTENT_SUMMARY_DAYS,
  OFFICIAL_CONTENT_SUMMARY_MAX_POSITIONS,
  OFFICIAL_CONTENT_SUMMARY_MAX_TITLES,
  type OfficialContentSummary,
  parseContentPositionsQuery,
  type PositionUpdates,
  type SummarizedManifest,
  summarizeOfficialContent,
} from "./official-content.ts";
