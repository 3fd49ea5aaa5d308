import { createHash } from "node:crypto";
import type { RequestImageVersion } from "@quorvane-ai/kiv-attachment";
import { errorChain, LlmError } from "@quorvane-ai/kiv-llm";
import { SharedRequest } from "@quorvane-ai/kiv-util-values";
import type { QuorvaneConnection } from "./connection.ts";
import { deleteFile, listFiles, QuorvaneFilesError, uploadFile } from "./files-api.ts";
import type { ParsedFile } from "./file-object.ts";
import { isStorageFull } from "./file-rejection.ts";
import { UploadIndexFile } from "./upload-index-file.ts";

/** How long an uploaded file may be counted on. */
export interface ExpiryPolicy {
  readonly lifetimeSeconds: number;
  /** A file that has less of its life left is uploaded again. */
  readonly refreshMarginSeconds: number;
}

/** The harness never deletes a file without this prefix: it belongs to somebody else. */
const OWNED_FILE_PREFIX = "kiv-image-";
const PAGE_SIZE = 1000;
/** How many old files make room for a new one. */
const RECLAIM_COUNT = 50;

/** The images that were uploaded to the provider. Each is uploaded once and used until it nears its end. */
export class QuorvaneFileStore {
  private readonly index: UploadIndexFile;
  private readonly uploads = new Map<string, SharedRequest<string>>();

  constructor(indexPath: string, warn: (message: string) => void) {
    this.index = new UploadIndexFile(indexPath, warn);
  }

  /** The id of the image's file, which is uploaded if need be. */
  async resolve(
    version: RequestImageVersion,
    connection: QuorvaneConnection,
    policy: ExpiryPolicy,
    signal?: AbortSignal,
  ): Promise<string> {
    const scope = scopeOf(connection);
    const known = await this.reusable(scope, version, policy);
    if (known !== undefined) return known;
    // An upload that nobody waits for would have nobody to end it either.
    signal?.throwIfAborted();
    const key = `${scope} ${version.variantId}`;
    let upload = this.uploads.get(key);
    if (upload === undefined || upload.isAbandoned) {
      upload = new SharedRequest(async (shared) => {
        try {
          return await this.upload(scope, version, connection, policy, shared);
        } finally {
          if (this.uploads.get(key) === upload) this.uploads.delete(key);
        }
      });
      this.uploads.set(key, upload);
    }
    return upload.wait(signal);
  }

  /**
   * Deletes the file of an image and forgets it. Answers whether there was one. With `lostId` nothing happens when the
   * image has another file by now: requests that run at the same time lose the same file, and the first replaces it.
   */
  async release(
    version: RequestImageVersion,
    connection: QuorvaneConnection,
    policy: ExpiryPolicy,
    signal?: AbortSignal,
    lostId?: string,
  ): Promise<boolean> {
    const scope = scopeOf(connection);
    const fileId = await this.reusable(scope, version, policy);
    if (fileId === undefined || (lostId !== undefined && fileId !== lostId)) return false;
    await deleteFile(connection, fileId, signal);
    await this.index.change((index) => index.without(scope, new Set([fileId])));
    return true;
  }

  /** Deletes the oldest files that the harness has uploaded, and answers how many. */
  async reclaimOldestOwned(connection: QuorvaneConnection, count: number, signal?: AbortSignal): Promise<number> {
    const oldest = await oldestOwned(connection, count, signal);
    const deleted = new Set<string>();
    try {
      for (const { id } of oldest) {
        await deleteFile(connection, id, signal);
        deleted.add(id);
      }
    } finally {
      if (deleted.size > 0) await this.index.change((index) => index.without(scopeOf(connection), deleted));
    }
    return oldest.length;
  }

  private async reusable(
    scope: string,
    { variantId }: RequestImageVersion,
    { refreshMarginSeconds }: ExpiryPolicy,
  ): Promise<string | undefined> {
    const index = await this.index.read();
    return index.get(scope, variantId, Date.now(), refreshMarginSeconds * 1000)?.fileId;
  }

  private async upload(
    scope: string,
    version: RequestImageVersion,
    connection: QuorvaneConnection,
    policy: ExpiryPolicy,
    signal: AbortSignal,
  ): Promise<string> {
    const { variantId, attachment } = version;
    const file = await this.uploadMakingRoom(version, connection, signal).catch((error: unknown) => {
      throw uploadFailure(error, signal);
    });
    const { id: fileId, bytes, createdAt } = file;
    const expiresAt = createdAt + policy.lifetimeSeconds;
    const record = { scope, attachmentId: attachment.attachmentId, variantId, fileId, bytes, createdAt, expiresAt };
    await this.index.change((index) => index.with(record, Date.now()));
    return fileId;
  }

  private async uploadMakingRoom(
    { variantId, data, mediaType }: RequestImageVersion,
    connection: QuorvaneConnection,
    signal: AbortSignal,
  ): Promise<ParsedFile> {
    const name = `${OWNED_FILE_PREFIX}${variantId.slice("sha256:".length)}.${mediaType.slice("image/".length)}`;
    const file = new File([Uint8Array.from(data)], name, { type: mediaType });
    try {
      return await uploadFile(connection, file, signal);
    } catch (error) {
      if (!(error instanceof QuorvaneFilesError) || !isStorageFull(error.detail)) throw error;
      if ((await this.reclaimOldestOwned(connection, RECLAIM_COUNT, signal)) === 0) throw error;
      return uploadFile(connection, file, signal);
    }
  }
}

/** Another endpoint or another credential doesn't know the files of this one. */
function scopeOf({ baseURL, credential }: QuorvaneConnection): string {
  return createHash("sha256")
    .update(JSON.stringify([baseURL, credential]))
    .digest("hex");
}

async function oldestOwned(
  connection: QuorvaneConnection,
  count: number,
  signal: AbortSignal | undefined,
): Promise<ParsedFile[]> {
  let oldest: ParsedFile[] = [];
  let cursor: string | undefined;
  for (;;) {
    const { data, hasMore, lastId } = await listFiles(connection, cursor, PAGE_SIZE, signal);
    const owned = data.filter((file) => file.filename.startsWith(OWNED_FILE_PREFIX));
    oldest = [...oldest, ...owned].sort((a, b) => a.createdAt - b.createdAt).slice(0, count);
    if (!hasMore || lastId === undefined || lastId === cursor) return oldest;
    cursor = lastId;
  }
}

function uploadFailure(error: unknown, signal: AbortSignal): unknown {
  if (signal.aborted || error instanceof LlmError) return error;
  return new LlmError(`Quorvane image upload failed: ${errorChain(error)}`, "TRANSPORT", { cause: error });
}
