import { CONTENT_MANIFEST_FILE, CONTENT_SIGNATURE_FILE } from "@plenvaro/skills/content";
import { fetchAddress } from "../download.ts";
import type { PackSource } from "../packs.ts";

export interface FeedSource {
  /** What the manifest and its signature lie below. */
  root: string;
  /** What stands before a blob's SHA-256. */
  blobPrefix: string;
}

const CODE_HOST = "https://github.com/";
const FETCH_TIMEOUT_MS = 20_000;

/** The primary one, then the mirror. `mirrorRepo` is "owner/repository", or that repository's address elsewhere. */
export function contentFeedSources(channel: string, base: string, mirrorRepo?: string): FeedSource[] {
  const root = `${base.replace(/\/+$/, "")}/${channel}`;
  const primary: FeedSource = { root, blobPrefix: `${root}/blobs/` };
  if (!mirrorRepo) return [primary];
  const release = new URL(`${mirrorRepo}/releases/download/content-${channel}`, CODE_HOST).href;
  return [primary, { root: release, blobPrefix: `${release}/blob-` }];
}

export function packSourceOf({ root, blobPrefix }: FeedSource, signal: AbortSignal): PackSource {
  const get = (url: string): Promise<Buffer> =>
    fetchAddress(url, { signal: AbortSignal.any([signal, AbortSignal.timeout(FETCH_TIMEOUT_MS)]) });
  return {
    manifest: () => get(`${root}/${CONTENT_MANIFEST_FILE}`),
    signature: () => get(`${root}/${CONTENT_SIGNATURE_FILE}`),
    blob: ({ sha256 }) => get(blobPrefix + sha256),
  };
}
