import { createHash } from "node:crypto";
import type { ImageReference, ImageRequestTarget } from "@quorvane-ai/kiv-llm";
import { AttachmentError } from "./attachment-error.ts";
import { detectImage } from "./detect-image.ts";
import { type EncodedImage, IMAGE_ENCODING_QUALITIES, reencode } from "./encode-image.ts";
import { isFaithful } from "./normalize-image.ts";
import type { StoredImage } from "./stored-image.ts";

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

export interface RequestCopy extends EncodedImage {
  readonly hasAlpha: boolean;
}

/** Encodes a stored image anew for a target that it doesn't keep to. */
export async function createRequestImage(
  { ref, data }: StoredImage,
  target: ImageRequestTarget,
  hasAlpha: boolean,
): Promise<RequestCopy> {
  // An image that is too heavy for a larger target isn't blown up on the way.
  const size = { width: Math.min(target.width, ref.width), height: Math.min(target.height, ref.height) };
  return verifyRequestImage(await reencode(data, size, hasAlpha, target.maxBytes), hasAlpha);
}

async function verifyRequestImage(image: EncodedImage, expectedAlpha: boolean): Promise<RequestCopy> {
  const detected = await detectImage(image.data);
  if (isFaithful(image, detected, expectedAlpha)) return { ...image, hasAlpha: detected.hasAlpha };
  throw new AttachmentError(
    "Encoded model-request image does not match its verified 8-bit sRGB metadata.",
    "ATTACHMENT_WRITE_FAILED",
  );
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
