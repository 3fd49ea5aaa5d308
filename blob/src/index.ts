export { BlobError, type BlobErrorCode } from "./blob-error.ts";
export { assertKey, BLOB_PREFIX, blobKey, blobUri } from "./blob-key.ts";
export type { BlobMeta, BlobStat } from "./blob-metadata.ts";
export {
  type BlobEntry,
  BlobStore,
  type BlobStoreDescription,
  type BlobStoreOptions,
  type PresignOptions,
  type StoredBlob,
} from "./blob-store.ts";
export { isSealed, open, type RawCipher, seal } from "./envelope.ts";
export { LocalBlobStore, type LocalBlobStoreOptions } from "./local-blob-store.ts";
export {
  BLOB_ACCESS_KEY_ID_ENV,
  BLOB_DIR_ENV,
  BLOB_SECRET_ACCESS_KEY_ENV,
  BLOB_SESSION_TOKEN_ENV,
  BLOB_URL_ENV,
  DATA_DIR_ENV,
} from "./blob-place.ts";
export { openBlobStore, type OpenBlobStoreOptions } from "./open-blob-store.ts";
export {
  percentEncode,
  presignUrl,
  type PresignUrlOptions,
  type S3Credentials,
  signRequest,
  type SignRequestOptions,
} from "./request-signing.ts";
export { S3BlobStore, type S3BlobStoreOptions } from "./s3-blob-store.ts";
