import { createHash } from "node:crypto";
import type { ImageReference, ImageRequestTarget } from "@quorvane-ai/kiv-llm";
import { IMAGE_ENCODING_QUALITIES } from "./encode-image.ts";

/** Goes up whenever the same target is to give another copy. */
const REQUEST_IMAGE_TRANSFORM_VERSION = 1;

/** A stored image as one model is to see it. */
export interface RequestImageVersion {
  /** "sha256:" and a digest that stands for this image at this target. */
  readonly variantId: string;
  readonly attachment: ImageReference;
  readonly data: Uint8Array;
  readonly mediaType: string;
  readonly bytes: number;
  readonly width: number;
  readonly height: number;
  readonly depth: "uchar";
  readonly space: "srgb";
  readonly hasAlpha: boolean;
}

/** Depends on everything that the copy depends on. */
export function variantIdOf({ attachmentId }: ImageReference, target: ImageRequestTarget): string {
  const descriptor = {
    transformVersion: REQUEST_IMAGE_TRANSFORM_VERSION,
    attachmentId,
    targetWidth: target.width,
    targetHeight: target.height,
    encodedByteBudget: target.maxBytes,
    encoding: {
      webpQualities: IMAGE_ENCODING_QUALITIES,
      webpEffort: 0,
      jpegQualities: IMAGE_ENCODING_QUALITIES,
      order: ["alpha:webp", "opaque:jpeg"],
      colourspace: "srgb",
    },
  };
  return `sha256:${createHash("sha256").update(JSON.stringify(descriptor)).digest("hex")}`;
}

export function assertRequestTarget({ width, height, maxBytes }: ImageRequestTarget): void {
  if ([width, height, maxBytes].every((value) => Number.isSafeInteger(value) && value > 0)) return;
  throw new RangeError("the target of a request image needs a positive whole width, height and maxBytes");
}
