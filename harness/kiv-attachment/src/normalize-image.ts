/*
 * Decides whether an uploaded image can be stored as it is, and encodes it anew when it can't. An
 * image that already has the normal form and keeps to the policy goes through with its own bytes.
 * Any other gets a size worked out first, is encoded at that size, and is then detected again, so
 * that the encoder's claims are compared with its real output. The checks for faithfulness and
 * alpha also serve the copies made for model requests.
 */
import type { ImageDimensions } from "@quorvane-ai/kiv-llm";
import { AttachmentError } from "./attachment-error.ts";
import { type DetectedImage, detectImage } from "./detect-image.ts";
import { type EncodedImage, reencode } from "./encode-image.ts";
import { requestImageDimensions } from "./image-size.ts";

/** What stored images are brought down to. */
export interface NormalizationPolicy {
  readonly maxBytes: number;
  readonly maxPixels: number;
  readonly maxDimension: number;
}

/** The one form in which images are stored: a single frame in eight-bit sRGB, without metadata, within the policy. */
export async function normalizeImage(
  data: Uint8Array,
  detected: DetectedImage,
  policy: NormalizationPolicy,
): Promise<EncodedImage> {
  const { mediaType, width, height, hasAlpha } = detected;
  if (canPassThroughNormalization(detected, data.length, policy)) return { data, mediaType, width, height };
  try {
    const encoded = await reencode(data, initialDimensions(detected, policy), hasAlpha, policy.maxBytes);
    await verifyNormalizedImage(encoded, hasAlpha);
    return encoded;
  } catch (cause) {
    // A failed verification already has its code and message. Other errors are wrapped, with the
    // source format in the message and the error as the cause.
    if (cause instanceof AttachmentError) throw cause;
    const message = `The ${formOf(detected)} could not be converted to the normalized 8-bit sRGB form.`;
    throw new AttachmentError(message, "ATTACHMENT_WRITE_FAILED", { cause });
  }
}

async function verifyNormalizedImage(image: EncodedImage, expectedAlpha: boolean): Promise<void> {
  if (isFaithful(image, await detectImage(image.data), expectedAlpha)) return;
  throw new AttachmentError(
    "Image normalization did not produce a single-frame 8-bit sRGB image with matching metadata.",
    "ATTACHMENT_WRITE_FAILED",
  );
}

export function canPassThroughNormalization(
  detected: DetectedImage,
  byteLength: number,
  policy: NormalizationPolicy,
): boolean {
  const { mediaType, width, height } = detected;
  // A GIF is encoded anew even when it holds a single frame. The limits are inclusive: an image of
  // exactly maxBytes passes.
  return (
    mediaType !== "image/gif" &&
    isNormalForm(detected) &&
    byteLength <= policy.maxBytes &&
    width * height <= policy.maxPixels &&
    Math.max(width, height) <= policy.maxDimension
  );
}

export function initialDimensions({ width, height }: ImageDimensions, policy: NormalizationPolicy): ImageDimensions {
  const fitted = requestImageDimensions(width, height, policy.maxPixels);
  const longer = Math.max(fitted.width, fitted.height);
  if (longer <= policy.maxDimension) return fitted;
  // One factor for both sides: 4000 x 1000 under a maxDimension of 2000 gives 2000 x 500. Rounding
  // down keeps the pixel limit intact, and the minimum of 1 stops a very thin image from losing a
  // side.
  const scaled = (side: number): number => Math.max(1, Math.floor((side * policy.maxDimension) / longer));
  return { width: scaled(fitted.width), height: scaled(fitted.height) };
}

/** Whether what an encoding decodes to is what its encoder claims. */
export function isFaithful(encoded: EncodedImage, detected: DetectedImage, sourceHasAlpha: boolean): boolean {
  return (
    isNormalForm(detected) &&
    detected.mediaType === encoded.mediaType &&
    detected.width === encoded.width &&
    detected.height === encoded.height &&
    isCompatibleAlpha(detected.hasAlpha, sourceHasAlpha)
  );
}

/** Encoders leave out an alpha channel that hides nothing, as that of most screenshots. */
export function isCompatibleAlpha(hasAlpha: boolean, sourceHasAlpha: boolean): boolean {
  // One pairing fails: alpha in the result of an opaque source.
  return sourceHasAlpha || !hasAlpha;
}

function isNormalForm({ animated, carriesMetadata, depth, space }: DetectedImage): boolean {
  return !animated && !carriesMetadata && depth === "uchar" && space === "srgb";
}

function formOf({ mediaType, depth }: DetectedImage): string {
  const format = mediaType.slice("image/".length).toUpperCase();
  return format === "PNG" && depth === "ushort" ? "16-bit PNG" : `${depth} ${format}`;
}
