export {
  type AutoMemory,
  type AutoMemoryOutcome,
  createAutoMemory,
  type DistillRequest,
  type MemoryDistiller,
  type SkipReason,
} from "./auto-memory/auto-memory.ts";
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
export { MEMORY_LAYER_MAX_BYTES, MemoryLayerBudgetError } from "./memory/layer-budget.ts";
export { createMemoryBook, type JournalRecord, MEMORY_LAYERS_FORM, type MemoryBook } from "./memory/memory-book.ts";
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
