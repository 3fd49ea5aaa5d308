export type { FsActor, FsObservation } from "./events.ts";
export type { FileSystem, FsByteRange, FsPathOptions, FsResolveOptions } from "./file-system.ts";
export { FS_ERROR_CODES, FsError, type FsErrorCode } from "./fs-error.ts";
export { applyLiteralEdit, withLfEndings } from "./literal-edit.ts";
export type {
  FsDeleteResult,
  FsEditResult,
  FsLiteralEdit,
  FsVersionExpectation,
  FsWriteExpectation,
  FsWriteResult,
} from "./mutation.ts";
export {
  type FsDirectoryEntry,
  type FsEntryInfo,
  type FsEntryType,
  type FsTarget,
  FsTargetKey,
  FsVersion,
} from "./target.ts";
