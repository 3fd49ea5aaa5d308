import { dirname, join, resolve } from "node:path";
import type { FileReference, ImageReference } from "@quorvane-ai/kiv-llm";
import { AttachmentError } from "./attachment-error.ts";
import { IMAGE_MEDIA_TYPES } from "./detect-image.ts";
import { fileLeafName } from "./file-leaf-name.ts";

/** The directory of the attachments in the harness home. Its last part names this layout. */
export function attachmentRootOf(home: string): string {
  return join(resolve(home), "attachments", "v1");
}

/** The home again: what lies above it is taken as safely on disk. */
export function durableHomeOf(root: string): string {
  return dirname(dirname(root));
}

export function stagingDirectoryOf(root: string): string {
  return join(root, "tmp");
}

export function imageObjectPath(root: string, ref: ImageReference): string {
  const isWellFormed =
    IMAGE_MEDIA_TYPES.some((known) => known === ref.mediaType) && isSize(ref.width) && isSize(ref.height);
  if (!isWellFormed) throw malformedReference();
  return join(root, "images", digestOf(ref));
}

export function fileObjectPath(root: string, sha256: string): string {
  return join(root, "files", sha256);
}

/** A hard link to the file object, under the name that people know it by. */
export function fileAliasPath(root: string, ref: FileReference): string {
  // References come from outside too, and a name such as ".." would lead to other files.
  if (ref.name !== fileLeafName(ref.name)) throw malformedReference();
  return join(root, "named-files", digestOf(ref), ref.name);
}

export function requestImagePath(root: string, variantId: string): string {
  return join(root, "request-images", variantId.slice("sha256:".length));
}

export function digestOf({ attachmentId }: { readonly attachmentId: string }): string {
  const digest = /^sha256:([0-9a-f]{64})$/.exec(attachmentId)?.[1];
  if (digest === undefined) throw malformedReference();
  return digest;
}

function isSize(side: number): boolean {
  return Number.isSafeInteger(side) && side > 0;
}

function malformedReference(): AttachmentError {
  return new AttachmentError("Attachment reference is malformed.", "ATTACHMENT_CORRUPT");
}
