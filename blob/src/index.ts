export * from "./blob-error.ts";
export * from "./blob-key.ts";
export type { BlobMeta, BlobStat } from "./blob-metadata.ts";
export * from "./blob-store.ts";
export * from "./envelope.ts";
export * from "./local-blob-store.ts";
export * from "./open-blob-store.ts";
export * from "./request-signing.ts";
export * from "./s3-blob-store.ts";
