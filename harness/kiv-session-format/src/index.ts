export { catalogFact, type CatalogFact, isChildName, nativeCatalogFact } from "./catalog-fact.ts";
export {
  createSessionFormatCatalog,
  type SessionFormatCatalog,
  type SessionFormatCatalogParts,
  type SessionHeaderReading,
  type SessionRestoreOptions,
} from "./catalog.ts";
export type {
  CompactRun,
  SessionFormatCodec,
  SessionFormatDecoder,
  SessionFormatOutput,
  SessionFormatRecovery,
  StoredEvent,
} from "./codec.ts";
export { validateDeliveryAccepted } from "./delivery.ts";
export { SessionFormatEventCollector } from "./event-collector.ts";
export { SessionFormatError, SessionFormatUnsupportedMigrationError } from "./format-error.ts";
export { type SessionFormatHeader, snapshotSessionFormatHeader } from "./format-header.ts";
export { CompiledSessionFormatMigrationStream, type SessionFormatChainEntry } from "./migration-stream.ts";
export {
  defineSessionFormatMigration,
  type SessionFormatMigration,
  type SessionFormatMigrationInput,
  type SessionFormatStage,
} from "./migration.ts";
export { throwUnsupportedRefusal } from "./refusal.ts";
export {
  type ArtifactBuilder,
  CurrentSessionFormatRestore,
  finishDecoder,
  type RestoredSessionArtifact,
  type SessionFormatRestore,
} from "./restore.ts";
export { count, formatVersion, jsonObject, losslessSnapshot, safeInteger } from "./value-checks.ts";
