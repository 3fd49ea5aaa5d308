/*
 * Narrows a shared blob store to one brand by putting the workspace id before each key on the way
 * in and taking it off on the way out.
 */
import { assertKey, blobUri, type BlobStore } from "@plenvaro/blob";

/** One brand's blobs. Its keys and addresses don't name the brand, so they stay true when the brand moves. */
export type BrandBlobs = Pick<BlobStore, "put" | "get" | "head" | "list">;

export function brandBlobs(blobs: BlobStore, workspace_id: string): BrandBlobs {
  // The slash ends the id, so listing "b1/" doesn't take in the blobs of "b10".
  const prefix = `${workspace_id}/`;
  const stored = (key: string): string => prefix + assertKey(key);
  const named = (key: string) => ({ key, uri: blobUri(key) });
  return {
    // `named` is spread last, so the caller's key and address replace the stored ones.
    put: async (key, body, meta) => ({ ...(await blobs.put(stored(key), body, meta)), ...named(key) }),
    async get(key) {
      const blob = await blobs.get(stored(key));
      return blob && { ...blob, stat: { ...blob.stat, ...named(key) } };
    },
    async head(key) {
      const stat = await blobs.head(stored(key));
      return stat && { ...stat, ...named(key) };
    },
    async list(start) {
      const entries = await blobs.list(prefix + start);
      // With the prefix "b1/", "b1/logo.png" becomes "logo.png", which `get` accepts again.
      return entries.map(({ key, size }) => ({ key: key.slice(prefix.length), size }));
    },
  };
}
