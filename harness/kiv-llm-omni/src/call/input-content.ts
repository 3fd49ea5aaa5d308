/*
 * Prepares the images of a history and answers a function that converts message content into the
 * client's input blocks. The images are read ahead, so the conversion itself runs without waiting.
 * An image goes out as a text that describes it followed by its data, and an offloaded one is
 * replaced by text.
 */
import type { AttachmentStore } from "@quorvane-ai/kiv-attachment";
import {
  type ContentBlock,
  type ImageAccess,
  type ImageReference,
  type ImageRequestTarget,
  type ModelMessage,
  offloadedImageText,
  replaceOffloadedImages,
  requestImageHandleText,
} from "@quorvane-ai/kiv-llm";
import type { InputBlock } from "@quorvane-ai/kiv-llm-client";
import { unsupportedContent } from "./failure.ts";

/** Where the images of a request come from, and at what size they go. */
export interface RequestImages {
  readonly attachments: Pick<AttachmentStore, "readImageRequest" | "imagePath"> | undefined;
  readonly targetOf: (image: ImageReference) => ImageRequestTarget;
  readonly signal?: AbortSignal;
}

/** Turns the content of a user or tool message into the client's. */
export type ConvertInput = (content: readonly ContentBlock[]) => InputBlock[];

/** Reads each image that the history still shows, once, so that its messages can be converted without waiting. */
export async function prepareInput(history: readonly ModelMessage[], images: RequestImages): Promise<ConvertInput> {
  // Keyed by attachment id, so an image shown in three messages is read once. Offloaded images
  // aren't read at all.
  const shown = new Map<string, ImageReference>();
  for (const block of history.flatMap(({ content }) => content)) {
    if (block.type === "image" && !block.offloaded) shown.set(block.attachment.attachmentId, block.attachment);
  }
  // The reads run side by side, and one that fails rejects the whole preparation.
  const versions = new Map(
    await Promise.all([...shown].map(async ([id, image]) => [id, await readVersion(image, images)] as const)),
  );
  const accessTo = (image: ImageReference): ImageAccess | undefined =>
    images.attachments && { readonlyPath: images.attachments.imagePath(image) };

  const inputBlocks = (block: ContentBlock): InputBlock[] => {
    if (block.type === "text") return block.text === "" ? [] : [{ type: "text", text: block.text }];
    const version = block.type === "image" ? versions.get(block.attachment.attachmentId) : undefined;
    // Blocks that are neither text nor an image that was read add nothing to the input.
    if (block.type !== "image" || version === undefined) return [];
    const text = requestImageHandleText(block.attachment, version, accessTo(block.attachment));
    return [
      { type: "text", text },
      { type: "image", mediaType: version.mediaType, data: version.data },
    ];
  };
  return (content) => {
    const sent = replaceOffloadedImages(content, ({ attachment }) =>
      offloadedImageText(attachment, accessTo(attachment)),
    );
    const blocks = sent.flatMap(inputBlocks);
    // Several texts become one, joined without a separator: "a" and "b" go as "ab". As soon as an
    // image is among them, the blocks stay apart and in order.
    const isOnlyText = blocks.length > 1 && blocks.every(({ type }) => type === "text");
    return isOnlyText ? [{ type: "text", text: flattenText(sent) }] : blocks;
  };
}

export function flattenText(content: readonly ContentBlock[]): string {
  return content.map((block) => (block.type === "text" ? block.text : "")).join("");
}

async function readVersion(image: ImageReference, { attachments, targetOf, signal }: RequestImages) {
  // Reached for shown images alone, so a request without them works when there is no attachment
  // service.
  if (attachments === undefined) {
    throw unsupportedContent("omni image conversion requires the durable attachment service");
  }
  const { data, mediaType, width, height } = await attachments.readImageRequest(image, targetOf(image), signal);
  return { data: Buffer.from(data).toString("base64"), mediaType, width, height };
}
