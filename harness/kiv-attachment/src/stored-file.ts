import { createHash } from "node:crypto";
import { type FileHandle, open } from "node:fs/promises";
import type { FileReference } from "@quorvane-ai/kiv-llm";
import { AttachmentError, readFailure } from "./attachment-error.ts";
import { fileLeafName } from "./file-leaf-name.ts";
import { type ByteChunks, publishImmutableAlias, publishImmutableObjectStream } from "./immutable-object.ts";
import { digestOf, fileAliasPath, fileObjectPath } from "./store-layout.ts";

const READ_CHUNK_BYTES = 65_536;

/** Keeps a file byte for byte, without ever holding it whole. */
export async function saveFileStreamVerbatim(
  root: string,
  data: ByteChunks,
  name?: string,
  signal?: AbortSignal,
): Promise<FileReference> {
  const objectPath = (sha256: string): string => fileObjectPath(root, sha256);
  const { sha256, bytes } = await publishImmutableObjectStream(root, data, objectPath, signal);
  const ref: FileReference = { attachmentId: `sha256:${sha256}`, name: fileLeafName(name), bytes };
  signal?.throwIfAborted();
  await publishImmutableAlias(root, objectPath(sha256), fileAliasPath(root, ref), sha256);
  signal?.throwIfAborted();
  return ref;
}

/** Only at its end is it known whether the bytes were those that had been stored: until then they are not to be trusted. */
export async function* readFileStreamVerbatim(
  root: string,
  ref: FileReference,
  signal?: AbortSignal,
): AsyncGenerator<Uint8Array, void, undefined> {
  signal?.throwIfAborted();
  const path = fileAliasPath(root, ref);
  const file = await open(path, "r").catch(refuse);
  try {
    const hash = createHash("sha256");
    let bytes = 0;
    for (;;) {
      signal?.throwIfAborted();
      const chunk = await nextChunk(file);
      if (chunk.length === 0) break;
      signal?.throwIfAborted();
      hash.update(chunk);
      bytes += chunk.length;
      yield chunk;
    }
    if (bytes !== ref.bytes || hash.digest("hex") !== digestOf(ref)) {
      throw new AttachmentError("Stored file attachment failed integrity verification.", "ATTACHMENT_CORRUPT");
    }
  } finally {
    await file.close();
  }
}

/** A buffer for each chunk: the consumer may keep it. */
async function nextChunk(file: FileHandle): Promise<Uint8Array> {
  const buffer = Buffer.allocUnsafeSlow(READ_CHUNK_BYTES);
  const { bytesRead } = await file.read(buffer).catch(refuse);
  return buffer.subarray(0, bytesRead);
}

function refuse(error: unknown): never {
  throw readFailure(error, "file");
}
