import type { BlobStat, BlobStore } from "@plenvaro/blob";
import { assertKey, blobUri } from "@plenvaro/blob/key";
import type { Backends } from "../../storage/backends/backends.ts";

/**
 * One brand's blobs. Its keys and addresses don't name the brand, so they stay true when the brand moves. One that is
 * put with a `subject_ref` is sealed with that subject's key, and goes when the subject is erased.
 */
export type BrandBlobs = Pick<BlobStore, "put" | "get" | "head" | "list" | "delete">;

export function brandBlobs(backends: () => Promise<Backends>, workspace_id: string): BrandBlobs {
  const prefix = `${workspace_id}/`;
  const stored = (key: string): string => prefix + assertKey(key);
  const named = (key: string) => ({ key, uri: blobUri(key) });
  const own = ({ subject_ref, ...stat }: BlobStat, key: string): BlobStat => ({
    ...stat,
    ...named(key),
    ...(subject_ref !== undefined && { subject_ref: subject_ref.slice(prefix.length) }),
  });
  return {
    async put(key, body, meta = {}) {
      const subject_ref = meta.subject_ref && storedSubjectOf(workspace_id, meta.subject_ref);
      const put = await (await backends()).write(({ blobs }) => blobs.put(stored(key), body, { ...meta, subject_ref }));
      return { ...put, ...named(key) };
    },
    async get(key) {
      const blob = await (await backends()).read(({ blobs }) => blobs.get(stored(key)));
      return blob && { ...blob, stat: own(blob.stat, key) };
    },
    async head(key) {
      const stat = await (await backends()).read(({ blobs }) => blobs.head(stored(key)));
      return stat && own(stat, key);
    },
    async list(start) {
      const entries = await (await backends()).read(({ blobs }) => blobs.list(prefix + start));
      return entries.map(({ key, size }) => ({ key: key.slice(prefix.length), size }));
    },
    delete: async (key) => (await backends()).write(({ blobs }) => blobs.delete(stored(key))),
  };
}

/** The same customer is another subject in each brand, and the same one however their address is spelled. */
export function storedSubjectOf(workspace_id: string, subject: string): string {
  return `${workspace_id}/${subject.trim().toLowerCase()}`;
}
