/*
 * Works out from the settings where blobs are kept: in a bucket with its login, or in a directory.
 * A bucket address comes first, and the directory settings are read only when there is none. It
 * touches neither disk nor network, and settings that are missing or malformed end in an
 * `invalid_input` error.
 */
import { join } from "node:path";
import { BlobError } from "./blob-error.ts";
import { assertKey } from "./blob-key.ts";
import type { S3Credentials } from "./request-signing.ts";

export const BLOB_URL_ENV = "PLENVARO_BLOB_URL";
export const BLOB_ACCESS_KEY_ID_ENV = "PLENVARO_BLOB_ACCESS_KEY_ID";
export const BLOB_SECRET_ACCESS_KEY_ENV = "PLENVARO_BLOB_SECRET_ACCESS_KEY";
export const BLOB_SESSION_TOKEN_ENV = "PLENVARO_BLOB_SESSION_TOKEN";
export const BLOB_DIR_ENV = "PLENVARO_BLOB_DIR";
export const DATA_DIR_ENV = "PLENVARO_DATA_DIR";

interface Bucket {
  endpoint: string;
  bucket: string;
  prefix: string;
  region: string | undefined;
}

/**
 * The two forms share no field, so `"directory" in place` is enough to tell them apart.
 */
export type BlobPlace = { directory: string } | (Bucket & { credentials: S3Credentials });

/** Where the settings put the blobs: in a bucket, or else in a directory. `url` takes the place of theirs. */
export function blobPlaceOf(env: NodeJS.ProcessEnv, url?: string): BlobPlace {
  // With `||`, an empty `url` counts as not given, and an empty variable as not set.
  const bucketUrl = url || env[BLOB_URL_ENV];
  if (!bucketUrl) return { directory: directoryOf(env) };
  const accessKeyId = env[BLOB_ACCESS_KEY_ID_ENV];
  const secretAccessKey = env[BLOB_SECRET_ACCESS_KEY_ENV];
  if (!accessKeyId || !secretAccessKey) {
    throw new BlobError(`A bucket needs ${BLOB_ACCESS_KEY_ID_ENV} and ${BLOB_SECRET_ACCESS_KEY_ENV}.`, "invalid_input");
  }
  const credentials = { accessKeyId, secretAccessKey, sessionToken: env[BLOB_SESSION_TOKEN_ENV] || undefined };
  return { ...bucketOf(bucketUrl), credentials };
}

function bucketOf(bucketUrl: string): Bucket {
  const url = URL.parse(bucketUrl);
  const [bucket, ...folders] = url?.pathname.split("/").filter(Boolean) ?? [];
  if (!url || !bucket || !/^https?:$/.test(url.protocol)) {
    // The address isn't repeated: somebody may have put a password in it.
    throw new BlobError("The address of a bucket looks like https://host/bucket?region=name.", "invalid_input");
  }
  const region = url.searchParams.get("region") ?? undefined;
  const prefix = folders.length > 0 ? assertKey(folders.join("/")) : "";
  // `origin` holds only scheme, host and port, so a user name or password in the address goes no
  // further.
  return { endpoint: url.origin, bucket, prefix, region };
}

function directoryOf(env: NodeJS.ProcessEnv): string {
  const directory = env[BLOB_DIR_ENV];
  if (directory) return directory;
  const dataDirectory = env[DATA_DIR_ENV];
  if (dataDirectory) return join(dataDirectory, "blobs");
  throw new BlobError(`Blobs need a place: set ${BLOB_DIR_ENV} or ${DATA_DIR_ENV}.`, "invalid_input");
}
