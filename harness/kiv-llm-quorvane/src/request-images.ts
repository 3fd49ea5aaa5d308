/*
 * Gets the images of a request ready in a fixed order: offloaded ones become text, the others are
 * checked for support, read once for each attachment, and weighed against the route's budget. The
 * map of versions that results is what the budget check and the file ids draw on, so
 * `prepareImages` has to run before them. Messages and versions belong together: an image without
 * a version makes the later steps throw.
 */
import type { AttachmentStore, RequestImageVersion } from "@quorvane-ai/kiv-attachment";
import {
  type ImageBlock,
  type ImageBudget,
  IMAGE_OFFLOAD_REQUIRED_CODE,
  LlmError,
  type ModelMessage,
  offloadedImageText,
  replaceOffloadedImages,
  requiredImageOffload,
} from "@quorvane-ai/kiv-llm";
import type { QuorvaneConnection } from "./connection.ts";
import type { ResolveImageAccess } from "./image-pricing.ts";
import { resolveRequestImageTarget } from "./image-target.ts";
import { catalogueModel } from "./model-info.ts";

/** The images of a request as they are sent, by attachment id. */
export type ImageVersions = ReadonlyMap<string, RequestImageVersion>;

export interface PreparedImages {
  /** Without the images that are no longer sent. */
  readonly messages: readonly ModelMessage[];
  readonly versions: ImageVersions;
}

/** Where an image stands in the request, counted from 1. */
export interface ImageLocation {
  /**
   * Messages without images count too, but blocks of other kinds don't: the second image of the
   * first message is message 1, image 2, even with text between the images.
   */
  readonly message: number;
  readonly image: number;
}

/** Reads the images of a request at the size that the model gets. */
export async function prepareImages(
  history: readonly ModelMessage[],
  connection: QuorvaneConnection,
  modelId: string,
  attachments: Pick<AttachmentStore, "readImageRequest"> | undefined,
  access: ResolveImageAccess,
  signal: AbortSignal | undefined,
): Promise<PreparedImages> {
  // This comes before the checks, so a history whose images are all offloaded also works with a
  // text-only model and without an attachment service.
  const messages = history.map((message) => withoutOffloadedImages(message, access));
  const withImages = messages.filter((message) => imagesOf(message).length > 0);
  const versions = new Map<string, RequestImageVersion>();
  if (withImages.length === 0) return { messages, versions };

  const model = catalogueModel(connection, modelId);
  // A model that the catalogue doesn't have gives `undefined` here and is refused like one without
  // vision.
  if (model?.inputModalities.includes("image") !== true || attachments === undefined) {
    const message = "Quorvane Messages image input requires a vision model and attachment service";
    throw new LlmError(message, "UNSUPPORTED_CONTENT");
  }
  if (withImages.some(({ role }) => role !== "user" && role !== "tool")) {
    const message = "Quorvane Messages supports images only in user messages and tool results";
    throw new LlmError(message, "UNSUPPORTED_CONTENT");
  }
  for (const { attachment } of withImages.flatMap(imagesOf)) {
    // An attachment that occurs several times is read once, and its places share the version.
    if (versions.has(attachment.attachmentId)) continue;
    const target = resolveRequestImageTarget(model, attachment);
    versions.set(attachment.attachmentId, await attachments.readImageRequest(attachment, target, signal));
  }
  assertImagesFit(messages, versions, connection, "raw");
  return { messages, versions };
}

/** Refuses a request whose images exceed the route's budget, and says how many of the oldest must go. */
export function assertImagesFit(
  messages: readonly ModelMessage[],
  versions: ImageVersions,
  connection: QuorvaneConnection,
  representation: ImageBudget["representation"],
): void {
  // The size is that of the prepared version, not of the stored attachment. It is looked up by
  // block, so a repeated image has a size at each of its places.
  const count = requiredImageOffload(
    messages,
    budgetOf(connection, representation),
    (block) => versionOf(versions, block).bytes,
  );
  if (count === 0) return;
  // The count is also passed as `offloadImages`, so that a caller can act on it without reading
  // the message.
  throw new LlmError(
    `Quorvane Messages ${representation} request images exceed the route budget; ${count} more oldest occurrence(s) must be offloaded.`,
    IMAGE_OFFLOAD_REQUIRED_CODE,
    { offloadImages: count },
  );
}

/** One file id for each image. `files` finds or uploads the file of an image at its place in the request. */
export async function prepareFileIds(
  messages: readonly ModelMessage[],
  versions: ImageVersions,
  files: { resolve(version: RequestImageVersion, location: ImageLocation): Promise<string> },
): Promise<ReadonlyMap<string, string>> {
  const ids = new Map<string, string>();
  for (const [position, message] of messages.entries()) {
    for (const [place, block] of imagesOf(message).entries()) {
      const location = { message: position + 1, image: place + 1 };
      // An attachment that occurs twice is resolved at both places, one after the other, and the
      // later id stays in the map.
      ids.set(block.attachment.attachmentId, await files.resolve(versionOf(versions, block), location));
    }
  }
  return ids;
}

export function versionOf(versions: ImageVersions, { attachment }: ImageBlock): RequestImageVersion {
  const version = versions.get(attachment.attachmentId);
  // A plain `Error`, because this comes from mixing messages and versions of different
  // preparations and not from the provider or the user's input.
  if (version === undefined) throw new Error(`image ${attachment.attachmentId} was not prepared for the request`);
  return version;
}

function budgetOf(connection: QuorvaneConnection, representation: ImageBudget["representation"]): ImageBudget {
  // The two representations differ in their byte limits and byte steps. The limit on the number of
  // images is the same for both.
  const isRaw = representation === "raw";
  return {
    representation,
    maxImages: connection.maxImagesPerRequest,
    countQuantum: connection.imageOffloadCountQuantum,
    maxBytes: isRaw ? connection.maxRequestFilesBytes : connection.maxInlineRequestImageBytes,
    byteQuantum: isRaw ? connection.imageOffloadByteQuantum : connection.inlineImageOffloadByteQuantum,
  };
}

function withoutOffloadedImages(message: ModelMessage, access: ResolveImageAccess): ModelMessage {
  const content = replaceOffloadedImages(message.content, ({ attachment }) =>
    offloadedImageText(attachment, access(attachment)),
  );
  // A message is copied only if its content was replaced; otherwise the caller's own object is
  // passed on.
  return content === message.content ? message : { ...message, content };
}

function imagesOf(message: ModelMessage): ImageBlock[] {
  // Only the top level of the content is searched, so the support check, the places and the file
  // ids all go by these blocks.
  return message.content.filter((block) => block.type === "image");
}
