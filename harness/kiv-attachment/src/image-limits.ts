import { AttachmentError } from "./attachment-error.ts";

/** What uploads may be. Clients get to see these limits. */
export interface ImageLimits {
  readonly mediaTypes: readonly string[];
  readonly maxImagesPerMessage: number;
  /** Of all images of one message together, as uploaded. */
  readonly maxMessageImageBytes: number;
  readonly maxImageBytes: number;
  readonly maxImagePixels: number;
  /** The longest side of one image, in pixels. */
  readonly maxImageDimension: number;
}

export interface ImageUpload {
  readonly data: Uint8Array;
  readonly mediaType: string;
  readonly name?: string | undefined;
}

/** Checks what one message carries: the number of its images and their bytes together. */
export function assertMessageImages(limits: ImageLimits, count: number, bytes: number): void {
  if (count > limits.maxImagesPerMessage) {
    throw new AttachmentError("Image batch exceeds the configured image-count limit.", "TOO_MANY_IMAGES");
  }
  if (bytes > limits.maxMessageImageBytes) {
    throw new AttachmentError("Image batch exceeds the configured aggregate image-byte limit.", "IMAGES_TOO_LARGE");
  }
}

export function assertImageBatch(limits: ImageLimits, images: readonly ImageUpload[]): void {
  const bytes = images.reduce((sum, image) => sum + image.data.length, 0);
  assertMessageImages(limits, images.length, bytes);
  for (const { mediaType } of images) assertAcceptedType(limits, mediaType);
}

export function assertAcceptedType(limits: ImageLimits, mediaType: string): void {
  if (limits.mediaTypes.includes(mediaType)) return;
  throw new AttachmentError(`Image type ${mediaType} is not accepted by this deployment.`, "UNSUPPORTED_IMAGE_TYPE");
}
