/*
 * Commits prepared images to the store and reads them back, comparing the bytes with their
 * reference both times. The digest in the attachment id gives the object its path, so a reference
 * is enough to find a file and to check what it holds.
 */
import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import type { ImageReference } from "@quorvane-ai/kiv-llm";
import { AttachmentError, readFailure } from "./attachment-error.ts";
import { probeImage } from "./detect-image.ts";
import { publishImmutableObject } from "./immutable-object.ts";
import type { PreparedImage } from "./prepare-image.ts";
import { digestOf, imageObjectPath } from "./store-layout.ts";

export interface StoredImage {
  readonly ref: ImageReference;
  readonly data: Uint8Array;
}

export async function commitPreparedImageFile(root: string, { ref, data }: PreparedImage): Promise<ImageReference> {
  // Building the path also checks the reference, so a malformed one is refused before anything is
  // hashed or written.
  const target = imageObjectPath(root, ref);
  if (sha256(data) !== digestOf(ref) || data.length !== ref.bytes) {
    throw new AttachmentError("Prepared attachment bytes do not match their reference.", "ATTACHMENT_CORRUPT");
  }
  await publishImmutableObject(root, target, data, digestOf(ref));
  return ref;
}

/** Gives the bytes only if they are those that were stored, and are what the reference says. */
export async function readImageFile(root: string, ref: ImageReference, signal?: AbortSignal): Promise<StoredImage> {
  signal?.throwIfAborted();
  const data = await readFile(imageObjectPath(root, ref), { signal }).catch((error: unknown) => {
    // An abort rejects the read as well. The signal's own reason goes out then, and not a read
    // failure.
    signal?.throwIfAborted();
    throw readFailure(error, "image");
  });
  signal?.throwIfAborted();
  if (sha256(data) !== digestOf(ref)) {
    throw new AttachmentError("Stored attachment failed integrity verification.", "ATTACHMENT_CORRUPT");
  }
  const { mediaType, width, height } = await probeImage(data);
  signal?.throwIfAborted();
  // The digest covers the bytes alone. A reference with the right digest can still claim a wrong
  // width, type or length, which is caught here.
  const isDescribed =
    mediaType === ref.mediaType && data.length === ref.bytes && width === ref.width && height === ref.height;
  if (!isDescribed) {
    throw new AttachmentError("Stored attachment metadata does not match its reference.", "ATTACHMENT_CORRUPT");
  }
  return { ref, data };
}

function sha256(data: Uint8Array): string {
  return createHash("sha256").update(data).digest("hex");
}
