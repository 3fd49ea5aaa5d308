import type { StorageForm } from "@plenvaro/api/routes/upkeep/storage";
import {
  BLOB_ACCESS_KEY_ID_ENV,
  BLOB_SECRET_ACCESS_KEY_ENV,
  openBlobStore,
  type BlobStore,
  type BlobStoreOptions,
} from "@plenvaro/blob";

export const FIELDS = [
  "database_url",
  "blob_endpoint",
  "blob_bucket",
  "blob_region",
  "blob_prefix",
  "blob_access_key_id",
  "blob_secret_access_key",
] as const satisfies (keyof StorageForm)[];

/** Nothing unless the form names both an endpoint and a bucket. */
export function bucketUrlOf({ blob_endpoint, blob_bucket, blob_region, blob_prefix }: StorageForm): string | undefined {
  if (!blob_endpoint || !blob_bucket) return undefined;
  const origin = blob_endpoint.replace(/\/+$/, "");
  const region = blob_region ? `?region=${encodeURIComponent(blob_region)}` : "";
  return `${origin}/${encodeURIComponent(blob_bucket)}/${blob_prefix ?? ""}${region}`;
}

/** With the form's own login only: the server's must not be sent to an address that somebody typed. */
export function openBucket(url: string, form: StorageForm, options: BlobStoreOptions): BlobStore {
  const env = {
    [BLOB_ACCESS_KEY_ID_ENV]: form.blob_access_key_id,
    [BLOB_SECRET_ACCESS_KEY_ENV]: form.blob_secret_access_key,
  };
  return openBlobStore({ ...options, url, env });
}

export function bucketFieldsOf({ database_url: _database, ...bucket }: StorageForm): StorageForm {
  return bucket;
}
