import { join } from "node:path";
import { BlobError } from "./blob-error.ts";
import type { BlobStore, BlobStoreOptions } from "./blob-store.ts";
import { LocalBlobStore } from "./local-blob-store.ts";
import { S3BlobStore } from "./s3-blob-store.ts";

export const BLOB_URL_ENV = "PLENVARO_BLOB_URL";
export const BLOB_ACCESS_KEY_ID_ENV = "PLENVARO_BLOB_ACCESS_KEY_ID";
export const BLOB_SECRET_ACCESS_KEY_ENV = "PLENVARO_BLOB_SECRET_ACCESS_KEY";
export const BLOB_SESSION_TOKEN_ENV = "PLENVARO_BLOB_SESSION_TOKEN";
export const BLOB_DIR_ENV = "PLENVARO_BLOB_DIR";
export const DATA_DIR_ENV = "PLENVARO_DATA_DIR";

export interface OpenBlobStoreOptions extends BlobStoreOptions {
  /** A bucket, as https://host/bucket/folder?region=name. The folder and the region can be left out. */
  url?: string | undefined;
  env?: NodeJS.ProcessEnv;
}

/** The store that the settings name: a bucket, or else a directory. */
export function openBlobStore({ url, env = process.env, ...options }: OpenBlobStoreOptions): BlobStore {
  const bucketUrl = url || env[BLOB_URL_ENV];
  if (!bucketUrl) return new LocalBlobStore({ ...options, directory: directoryOf(env) });
  const accessKeyId = env[BLOB_ACCESS_KEY_ID_ENV];
  const secretAccessKey = env[BLOB_SECRET_ACCESS_KEY_ENV];
  if (!accessKeyId || !secretAccessKey) {
    throw new BlobError(`A bucket needs ${BLOB_ACCESS_KEY_ID_ENV} and ${BLOB_SECRET_ACCESS_KEY_ENV}.`, "invalid_input");
  }
  const credentials = { accessKeyId, secretAccessKey, sessionToken: env[BLOB_SESSION_TOKEN_ENV] || undefined };
  return new S3BlobStore({ ...options, ...bucketOf(bucketUrl), credentials });
}

function bucketOf(bucketUrl: string): { endpoint: string; bucket: string; prefix: string; region: string | undefined } {
  const url = URL.parse(bucketUrl);
  const [bucket, ...folders] = url?.pathname.split("/").filter(Boolean) ?? [];
  if (!url || !bucket || !/^https?:$/.test(url.protocol)) {
    // The address isn't repeated: somebody may have put a password in it.
    throw new BlobError("The address of a bucket looks like https://host/bucket?region=name.", "invalid_input");
  }
  const region = url.searchParams.get("region") ?? undefined;
  return { endpoint: url.origin, bucket, prefix: folders.join("/"), region };
}

function directoryOf(env: NodeJS.ProcessEnv): string {
  const directory = env[BLOB_DIR_ENV];
  if (directory) return directory;
  const dataDirectory = env[DATA_DIR_ENV];
  if (dataDirectory) return join(dataDirectory, "blobs");
  throw new BlobError(`Blobs need a place: set ${BLOB_DIR_ENV} or ${DATA_DIR_ENV}.`, "invalid_input");
}
