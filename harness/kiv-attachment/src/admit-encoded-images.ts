import type { ImageReference } from "@quorvane-ai/kiv-llm";
import type { AttachmentStore } from "./attachment-store.ts";
import { decodeCanonicalBase64 } from "./canonical-base64.ts";

export interface EncodedImageUpload {
  readonly mediaType: string;
  /** Base64. */
  readonly data: string;
  readonly name?: string | undefined;
}

/** Stores the images of one message as they come from clients, or none of them if one is refused. */
export async function admitEncodedImages(
  store: Pick<AttachmentStore, "saveImages">,
  images: readonly EncodedImageUpload[],
): Promise<ImageReference[]> {
  return store.saveImages(
    images.map((image) => ({ ...image, data: decodeCanonicalBase64(image.data, "reject", "INVALID_IMAGE_BASE64") })),
  );
}
