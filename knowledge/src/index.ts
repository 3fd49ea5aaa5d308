export {
  type AutoMemory,
  type AutoMemoryOutcome,
  createAutoMemory,
  type DistillRequest,
  type MemoryDistiller,
  type SkipReason,
} from "./auto-memory/auto-memory.ts";
export { cleanText } from "./auto-memory/wording.ts";
export { type AutoMemoryCandidate, memoryCandidates } from "./auto-memory/candidates.ts";
export { rememberInstructions, type RememberItem, splitRememberTags } from "./auto-memory/remember-tags.ts";
export { screenMemoryText } from "./auto-memory/screen.ts";
export {
  AUTO_MEMORY_SETTINGS_FORM,
  type AutoMemorySettings,
  createAutoMemorySettings,
} from "./auto-memory/settings.ts";
export { AUTO_MEMORY_SAME, normalizeMemoryText } from "./auto-memory/wording.ts";
export { KnowledgeError } from "./knowledge-error.ts";
export type { PromotedRule } from "./memory/layer-copies.ts";
export { MEMORY_LAYER_MAX_BYTES, MemoryLayerBudgetError } from "./memory/layer-budget.ts";
export {
  createMemoryBook,
  type JournalRecord,
  MEMORY_LAYERS_FORM,
  type Provenance as MemoryProvenance,
  type MemoryBook,
} from "./memory/memory-book.ts";
export type {
  MemoryEntry,
  MemoryItem,
  MemoryLayer,
  MemoryStatus,
  MemoryTier,
  MemoryWriter,
} from "./memory/memory-item.ts";
export { memoryPrompt } from "./memory/memory-prompt.ts";
export { MemoryTable } from "./memory/memory-table.ts";
export type { MemoryCandidate } from "./memory/pick-order.ts";
export { pickForRun } from "./memory/picks.ts";
export { canReadMemory, type MemoryPosition } from "./memory/read-gate.ts";
export {
  createTableMemory,
  type LinkedSkills,
  type MemoryChange,
  type MemoryLedger,
  type TableMemory,
} from "./memory/table-memory.ts";
export { jaccard } from "./ngrams.ts";

export type { KnowledgeHealth } from "./cards/card-health.ts";
export { cardsFromMarkdown, cardToMarkdown } from "./cards/card-markdown.ts";
export type { CardFilter, CardPatch, SqliteKnowledgeStore } from "./cards/card-store.ts";
export {
  type FactCard,
  type FactLayer,
  type FactProposal,
  type FactStatus,
  type FactSubject,
  isCommitmentCard,
  isPolicyCard,
  MAX_STATEMENT_CHARS,
  type Provenance,
  type SalesStage,
  type StagedRecord,
} from "./cards/fact-card.ts";
export type { KnowledgeActor } from "./cards/visibility.ts";
export { cardConflictNote } from "./clashes/conflict-notes.ts";
export {
  PRODUCT_FACT_SUBJECT_TYPE,
  PRODUCT_STATUS_NAMES,
  type ProductFact,
  productFactClash,
  productFactOf,
  sameProductFact,
} from "./clashes/product-facts.ts";
export { downgradeOf, downgradeReason } from "./clashes/state-words.ts";
export { createKnowledge, type Knowledge } from "./create-knowledge.ts";
export { type ComparedEntry, matchAgainstExisting } from "./fingerprints/duplicates.ts";
export { describeFactKeyZh } from "./fingerprints/fact-items.ts";
export {
  currentFingerprint,
  diffFactFingerprints,
  extractFactFingerprint,
  type FactFingerprint,
  mergeFactFingerprints,
} from "./fingerprints/fingerprint.ts";
export { expectationSystemPrompt, parseExpectationReply } from "./intake/expectation.ts";
export type { GapStatus, KnowledgeGap, NewGap } from "./intake/gap-rows.ts";
export { compareGapsByWaiting, type GapWaiter } from "./intake/gap-waiters.ts";
export type { GapAnswer } from "./intake/intake-store.ts";
export type { KnowledgeSource, NewSource } from "./intake/source-rows.ts";
export { type MemorySubject, SqliteMemoryStore } from "./memory/subject-facts.ts";
export type { KnowledgeRecheck } from "./rechecks/recheck-rows.ts";
export type { RecheckVerdict } from "./rechecks/recheck-store.ts";
export { contentHash, planSourceSync, type SourceSyncPlan } from "./rechecks/source-sync.ts";
export type { KnowledgeHit } from "./retrieval/hits.ts";
export type { SearchRequest } from "./retrieval/retrieval.ts";
export type { KnowledgeEvent } from "./store-context.ts";
