export { compareAppVersion } from "./app-version.ts";
export { type KeyState, openContentBytes, sealContentBytes } from "./blobs.ts";
export { ContentStore, type ContentStoreOptions } from "./content-store.ts";
export {
  CONTENT_MANIFEST_FILE,
  CONTENT_SIGNATURE_FILE,
  type ContentItem,
  type ContentManifest,
  type ManifestExpectation,
  type TrustedKey,
  verifyContentManifest,
  verifyContentSignature,
} from "./manifest.ts";
export { ContentPackError, type ContentPackReason } from "./pack-error.ts";
export {
  type ContentFile,
  contentPathProblem,
  readContentDir,
  sha256Of,
  verifyContentFileBytes,
  verifyContentItemFiles,
} from "./pack-files.ts";
export { scanContentFiles, scanContentText, type ScanHit } from "./scan.ts";
export type { AppliedVersion, GlobalRecord, ItemRecord, WorkspaceRecord } from "./store-records.ts";
