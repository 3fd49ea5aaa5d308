import type { Metadata } from "sharp";
import { AttachmentError } from "./attachment-error.ts";
import { openImage } from "./image-codec.ts";

export const IMAGE_MEDIA_TYPES = ["image/png", "image/jpeg", "image/webp", "image/gif"] as const;

export type ImageMediaType = (typeof IMAGE_MEDIA_TYPES)[number];

/** What an image says of itself. */
export interface DetectedImage {
  readonly mediaType: ImageMediaType;
  /** As the image is shown: a photo taken with a turned camera counts upright. */
  readonly width: number;
  readonly height: number;
  readonly animated: boolean;
  readonly carriesMetadata: boolean;
  /** "uchar" is eight bits a channel. */
  readonly depth: string;
  readonly space: string;
  readonly hasAlpha: boolean;
}

export interface DetectionLimits {
  readonly maxPixels?: number;
  readonly maxDimension?: number;
}

/** Reads the header alone. */
export async function probeImage(bytes: Uint8Array): Promise<DetectedImage> {
  if (bytes.length === 0) throw invalidImage();
  const header = await openImage(bytes).metadata().catch(refuse);
  const mediaType = IMAGE_MEDIA_TYPES.find((known) => known === header.mediaType);
  if (mediaType === undefined) throw invalidImage();
  return {
    mediaType,
    width: header.autoOrient.width,
    height: header.autoOrient.height,
    animated: (header.pages ?? 1) > 1,
    carriesMetadata: carriesMetadata(header),
    depth: header.depth,
    space: header.space,
    hasAlpha: header.hasAlpha,
  };
}

/** Proves that every pixel can be decoded. What is too large is refused before that. */
export async function detectImage(bytes: Uint8Array, limits: DetectionLimits = {}): Promise<DetectedImage> {
  const { maxPixels = Infinity, maxDimension = Infinity } = limits;
  const detected = await probeImage(bytes);
  if (detected.width * detected.height > maxPixels) {
    throw new AttachmentError("Image exceeds the configured decoded-pixel limit.", "IMAGE_TOO_MANY_PIXELS");
  }
  if (Math.max(detected.width, detected.height) > maxDimension) {
    throw new AttachmentError("Image exceeds the configured per-side pixel limit.", "IMAGE_DIMENSION_TOO_LARGE");
  }
  // All pixels are decoded for one channel too, and it takes a fraction of the memory.
  await openImage(bytes).extractChannel(0).raw().toBuffer().catch(refuse);
  return detected;
}

/** Where a picture was taken, by whom, with what: nothing of that is to be stored. A colour profile changes the colours. */
function carriesMetadata(header: Metadata): boolean {
  const { exif, icc, iptc, xmp, tifftagPhotoshop, comments, gainMap } = header;
  return [exif, icc, iptc, xmp, tifftagPhotoshop, comments, gainMap].some((part) => part !== undefined);
}

function refuse(cause: unknown): never {
  throw invalidImage(cause);
}

function invalidImage(cause?: unknown): AttachmentError {
  return new AttachmentError("Unsupported or malformed image data.", "INVALID_IMAGE", cause ? { cause } : undefined);
}
