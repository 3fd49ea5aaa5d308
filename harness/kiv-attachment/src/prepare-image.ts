/*
 * Turns an upload into bytes and a reference that describe each other, without writing to disk.
 * The upload is checked first and normalised next, and the digest is taken from the normalised
 * bytes, so the reference speaks of what will be stored and not of what was sent.
 */
import { createHash } from "node:crypto";
import type { ImageReference } from "@quorvane-ai/kiv-llm";
import { AttachmentError } from "./attachment-error.ts";
import { type DetectedImage, detectImage } from "./detect-image.ts";
import { fileLeafName } from "./file-leaf-name.ts";
import type { ImageLimits, ImageUpload } from "./image-limits.ts";
import { type NormalizationPolicy, normalizeImage } from "./normalize-image.ts";

/** An image ready to be stored. */
export interface PreparedImage {
  readonly ref: ImageReference;
  readonly data: Uint8Array;
}

/** Checks and normalises an upload. Equal normalised images have one identity, whatever their uploads looked like. */
export async function prepareImageFile(
  upload: ImageUpload,
  limits: ImageLimits,
  policy: NormalizationPolicy,
): Promise<PreparedImage> {
  // Comes before detection, so that an upload over the limit is refused without being decoded.
  if (upload.data.length > limits.maxImageBytes) {
    throw new AttachmentError("Image exceeds the configured byte limit.", "IMAGE_TOO_LARGE");
  }
  const detected = await inspectMetadata(upload, limits);
  const { data, mediaType, width, height } = await normalizeImage(upload.data, detected, policy);
  // A 4000 x 3000 upload that shrinks to 2000 x 1500 keeps its first size in originalDimensions.
  // One that is encoded anew at the same size gets no such field.
  const isScaled = width !== detected.width || height !== detected.height;
  const ref: ImageReference = {
    attachmentId: `sha256:${createHash("sha256").update(data).digest("hex")}`,
    mediaType,
    width,
    height,
    bytes: data.length,
    ...(upload.name && { name: fileLeafName(upload.name) }),
    ...(isScaled && { originalDimensions: { width: detected.width, height: detected.height } }),
  };
  return { ref, data };
}

async function inspectMetadata({ data, mediaType }: ImageUpload, limits: ImageLimits): Promise<DetectedImage> {
  if (data.length === 0) throw new AttachmentError("Image is empty.", "INVALID_IMAGE");
  const detected = await detectImage(data, {
    maxPixels: limits.maxImagePixels,
    maxDimension: limits.maxImageDimension,
  });
  // The detected type goes into later decisions, so a wrong declaration is refused here and not
  // corrected.
  if (detected.mediaType !== mediaType) {
    throw new AttachmentError("Declared image type does not match its bytes.", "IMAGE_TYPE_MISMATCH");
  }
  return detected;
}
