import { blobPlaceOf } from "./blob-place.ts";
import type { BlobStore, BlobStoreOptions } from "./blob-store.ts";
import { LocalBlobStore } from "./local-blob-store.ts";
import { S3BlobStore } from "./s3-blob-store.ts";

export interface OpenBlobStoreOptions extends BlobStoreOptions {
  /** A bucket, as https://host/bucket/folder?region=name. The folder and the region can be left out. */
  url?: string | undefined;
  env?: NodeJS.ProcessEnv;
}

/** The store that the settings name: a bucket, or else a directory. */
export function openBlobStore({ url, env = process.env, ...options }: OpenBlobStoreOptions): BlobStore {
  const place = blobPlaceOf(env, url);
  return "directory" in place
    ? new LocalBlobStore({ ...options, ...place })
    : new S3BlobStore({ ...options, ...place });
}
