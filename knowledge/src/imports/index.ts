// How uploads, sheets, documents and packs become fact cards. Models and the network are the caller's.
export { type Adopter, comparedEntry, createAdopter, existingRows } from "./adoption.ts";
export { extractBatches, type ExtractionBatch, splitBatch } from "./extraction/batches.ts";
export {
  conflictPrompt,
  conflictSlices,
  groupByProduct,
  type ImportConflict,
  parseConflicts,
} from "./extraction/conflicts.ts";
export {
  dedupeFacts,
  extractionPrompt,
  importedCard,
  listIn,
  parseFacts,
  type SourcedFact,
} from "./extraction/facts.ts";
export { type ImageSaver, planImportImages, saveImportImages } from "./extraction/images.ts";
export { existingFaqOf, FAQ_SUBJECT_TYPE, faqCard, type FaqPlan, planFaqImport } from "./faq/cards.ts";
export { analyseSheets, editedSheets } from "./faq/mappings.ts";
export { type FaqAnalysis, type FaqMapping, type FaqRow, rowsOf } from "./faq/rows.ts";
export { parseStages, stagesPrompt } from "./faq/stages.ts";
export {
  batchSummary,
  emptyBatch,
  type ImportBatch,
  type ImportRequest,
  knownImportLinks,
  listBatches,
  loadBatch,
  type Retry,
  type RetryChoice,
  retryUnread,
  saveBatch,
} from "./import-batches.ts";
export { docChangedCardText, importMatterTitle, rindleFallbackNote, slowText, sourceLabel } from "./labels.ts";
export { completeLink, isFeishuLink, isLink, type LinkCompletion } from "./links.ts";
export {
  type ChatAttachment,
  chatAttachmentMaterial,
  type ImportMaterial,
  materialHash,
  materialMarkdown,
  type MaterialSection,
  pageTextSections,
  type ReadOutcome,
  sheetCuts,
  sheetSections,
  type Unreadable,
} from "./material.ts";
export { importKnowledgePack, type PackImport, type PackInput } from "./packs/import-pack.ts";
export { packFileOf } from "./packs/pack-cards.ts";
export { tidyKnowledge, type TidyResult, tidySummary } from "./tidy.ts";
export { checkUpload, contentTypeOf, UPLOAD_MAX_BYTES, uploadExtensionOf } from "./upload-checks.ts";
