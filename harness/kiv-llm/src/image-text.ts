/*
 * Words the texts that accompany or replace images in a request, and swaps image blocks for them.
 * Every wording shares one identity phrase, and those that can point to a local copy share its
 * description. The swapping functions merely choose the blocks; the rewrite helpers hand back the
 * very same list when none matches.
 */
import { replaceWithText, rewriteContent } from "./block-rewrite.ts";
import type { ContentBlock, ImageBlock, ImageDimensions, ImageReference } from "./content-block.ts";
import { shortDigest } from "./file-handle.ts";
import type { ModelMessage } from "./message.ts";

/** Where the execution environment can read a read-only normalized copy of an image. */
export interface ImageAccess {
  readonly readonlyPath: string;
}

const EXTENSIONS: Readonly<Record<string, string>> = {
  "image/png": ".png",
  "image/jpeg": ".jpg",
  "image/webp": ".webp",
  "image/gif": ".gif",
};

/** The text right before an image that is sent. `version` is the copy that the model gets to see. */
export function requestImageHandleText(image: ImageReference, version: ImageDimensions, access?: ImageAccess): string {
  // Gives two sizes: an image stored at 2000x1000 and sent at 1000x500 has the first in its
  // identity and the second as preview.
  const preview = `Image ${identityOf(image)}; request preview ${version.width}x${version.height}px.`;
  const copy =
    access === undefined
      ? " It may be resized or re-encoded; source dimensions, format, and byte size may differ."
      : normalizedCopyText(image, access);
  return preview + copy;
}

/** The text in place of an image that is no longer sent. */
export function offloadedImageText(image: ImageReference, access?: ImageAccess): string {
  const copy =
    access === undefined
      ? " No local normalized image path is available; ask the user to attach it again if needed."
      : normalizedCopyText(image, access);
  return `[image omitted to fit request image limits; ${identityOf(image)}.${copy}]`;
}

/** The text in place of an image that the model can't see. */
export function textOnlyImageText(image: ImageReference): string {
  return `[image ${identityOf(image)} was attached, but the current model accepts text only. Report that limitation if its contents are needed; do not claim to have seen it.]`;
}

export function replaceOffloadedImages(
  blocks: readonly ContentBlock[],
  placeholder: (block: ImageBlock) => string,
): readonly ContentBlock[] {
  // The placeholder runs twice for the first offloaded block, once to find it and once to map it,
  // so it must return the same text both times.
  return replaceWithText(blocks, (block) =>
    block.type === "image" && block.offloaded === true ? placeholder(block) : undefined,
  );
}

export function replaceImagesForTextModel(blocks: readonly ContentBlock[]): readonly ContentBlock[] {
  // Offloaded images are replaced as well, since the flag is not consulted.
  return replaceWithText(blocks, (block) => (block.type === "image" ? textOnlyImageText(block.attachment) : undefined));
}

export function projectImagesForTextModel(messages: readonly ModelMessage[]): readonly ModelMessage[] {
  return rewriteContent(messages, replaceImagesForTextModel);
}

function identityOf({ attachmentId, name, mediaType, width, height }: ImageReference): string {
  // Quoting escapes quotes and line breaks in the name, so it can't break out of the phrase.
  const label = name === undefined ? "" : `${JSON.stringify(name)} `;
  return `${label}(${mediaType}, ${width}x${height}px, sha256:${shortDigest(attachmentId)})`;
}

function normalizedCopyText({ width, height, mediaType }: ImageReference, { readonlyPath }: ImageAccess): string {
  // A media type outside the table, such as image/avif, yields "ending in the extension of its
  // format".
  const extension = EXTENSIONS[mediaType] ?? "the extension of its format";
  return ` Normalized copy (read-only; may be resized or re-encoded): ${JSON.stringify(readonlyPath)} (${width}x${height}px, ${mediaType}). Source dimensions, format, and byte size may differ. Copy to a writable path ending in ${extension} before editing.`;
}
