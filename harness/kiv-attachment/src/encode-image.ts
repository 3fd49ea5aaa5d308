import type { ImageDimensions } from "@quorvane-ai/kiv-llm";
import type { Sharp } from "sharp";
import { openImage } from "./image-codec.ts";

/** Tried in this order, for both formats. */
export const IMAGE_ENCODING_QUALITIES = [85, 70, 55, 40] as const;

export interface EncodedImage extends ImageDimensions {
  readonly data: Uint8Array;
  readonly mediaType: string;
}

type Attempt = () => Promise<EncodedImage>;

/**
 * An image at exactly this size, upright, in eight-bit sRGB and without metadata: WebP when it has an alpha channel, JPEG
 * otherwise. `maxBytes` is a target: when no quality meets it, the smallest encoding has to do.
 */
export function reencode(
  bytes: Uint8Array,
  { width, height }: ImageDimensions,
  hasAlpha: boolean,
  maxBytes: number,
): Promise<EncodedImage> {
  const pipeline = openImage(bytes).autoOrient().resize(width, height, { fit: "fill" }).toColourspace("srgb");
  const mediaType = hasAlpha ? "image/webp" : "image/jpeg";
  return encodeFirstWithinLimit(
    IMAGE_ENCODING_QUALITIES.map((quality) => () => encode(pipeline, mediaType, quality)),
    maxBytes,
  );
}

/** Runs the attempts one after another up to the first that fits. The earliest of the smallest when none does. */
export async function encodeFirstWithinLimit(attempts: readonly Attempt[], maxBytes: number): Promise<EncodedImage> {
  let smallest: EncodedImage | undefined;
  for (const attempt of attempts) {
    const encoded = await attempt();
    if (encoded.data.length <= maxBytes) return encoded;
    if (smallest === undefined || encoded.data.length < smallest.data.length) smallest = encoded;
  }
  if (smallest === undefined) throw new TypeError("image encoding requires at least one candidate");
  return smallest;
}

async function encode(pipeline: Sharp, mediaType: "image/webp" | "image/jpeg", quality: number): Promise<EncodedImage> {
  const image = pipeline.clone();
  const encoder = mediaType === "image/webp" ? image.webp({ quality, effort: 0 }) : image.jpeg({ quality });
  const { data, info } = await encoder.toBuffer({ resolveWithObject: true });
  return { data, mediaType, width: info.width, height: info.height };
}
