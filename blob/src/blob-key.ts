import { BlobError } from "./blob-error.ts";

export const BLOB_PREFIX = "blob://";

const MAX_LENGTH = 1024;
const SEGMENT = /^(?!\.{1,2}$)[A-Za-z0-9._=@+~-]+$/;

/** Gives the key back: segments of ASCII letters, digits and some signs, with slashes between them. */
export function assertKey(key: unknown): string {
  if (typeof key !== "string" || key === "" || key.length > MAX_LENGTH) {
    throw new BlobError("blob key must be 1..1024 chars", "invalid_input");
  }
  if (key.split("/").every((segment) => SEGMENT.test(segment))) return key;
  throw new BlobError(`illegal blob key: ${key}`, "invalid_input");
}

/** How other records refer to a blob. */
export function blobUri(key: string): string {
  return BLOB_PREFIX + key;
}

/** The key in a blob's address. */
export function blobKey(uri: string): string {
  if (uri.startsWith(BLOB_PREFIX)) return assertKey(uri.slice(BLOB_PREFIX.length));
  throw new BlobError(`not the address of a blob: ${uri}`, "invalid_input");
}
