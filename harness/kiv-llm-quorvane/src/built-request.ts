/*
 * Builds the request for one model call out of the call's options, the connection and the services
 * of the harness. Images are prepared first, then given a source, either inline data or an
 * uploaded file, and only then is the conversation written, since it needs both. The body made
 * from it finally passes through the request extensions. Files are collected on the way, so that
 * the caller can tell which images a request refers to by file id.
 */
import type { AttachmentStore } from "@quorvane-ai/kiv-attachment";
import { type CallOptions, errorChain, type ImageBlock, requestImageHandleText } from "@quorvane-ai/kiv-llm";
import { FILE_EXPIRY } from "./api-terms.ts";
import type { QuorvaneConnection } from "./connection.ts";
import { conversationOf } from "./conversation.ts";
import type { SentFile } from "./file-rejection.ts";
import type { QuorvaneFileStore } from "./file-store.ts";
import type { ResolveImageAccess } from "./image-pricing.ts";
import { modelInfo } from "./model-info.ts";
import { requestBody } from "./request-body.ts";
import { type ExtendedRequest, type PrepareExtension, prepareRequestExtensions } from "./request-extensions.ts";
import { assertImagesFit, type PreparedImages, prepareFileIds, prepareImages, versionOf } from "./request-images.ts";
import type { WireImageSource } from "./wire-block.ts";

/** What the harness has to offer while a request is built. */
export interface CallServices {
  /**
   * May be undefined, and is handed to prepareImages as it is.
   */
  readonly attachments: Pick<AttachmentStore, "readImageRequest"> | undefined;
  readonly imageAccess: ResolveImageAccess;
  readonly files: QuorvaneFileStore;
  readonly prepareExtension: PrepareExtension;
  readonly debug: (message: string) => void;
  readonly warn: (message: string) => void;
}

export interface BuiltRequest extends ExtendedRequest {
  /** The images that went out as files. */
  readonly files: readonly SentFile[];
}

/** Reading and uploading images can take a while: `activity` is called after each step. */
export async function buildRequest(
  options: CallOptions,
  connection: QuorvaneConnection,
  services: CallServices,
  signal: AbortSignal,
  activity: () => void,
): Promise<BuiltRequest> {
  const { attachments, imageAccess, debug, warn } = services;
  const { provider, model } = options;
  const images = await prepareImages(options.messages, connection, model, attachments, imageAccess, signal);
  activity();
  // Filled by the callback while imageSources is awaited, in the order in which the files become
  // available. It stays empty when images travel as base64.
  const files: SentFile[] = [];
  const sourceOf = await imageSources(images, connection, services.files, signal, (file) => {
    files.push(file);
    activity();
  });
  // Takes the messages from prepareImages and not those of the options, because the versions and
  // sources were made for them. Each image becomes two blocks: a text with its handle, then the
  // image itself.
  const conversation = conversationOf(
    { ...options, messages: images.messages },
    (block) => [
      {
        type: "text",
        text: requestImageHandleText(
          block.attachment,
          versionOf(images.versions, block),
          imageAccess(block.attachment),
        ),
      },
      { type: "image", source: sourceOf(block) },
    ],
    (message, error) => debug(`answer ${message.id} goes out without its signatures: ${error.message}`),
  );
  // The call's own limit wins, then the model's default, then the connection's. With none in the
  // call, 8000 for the model and 4000 for the connection, 8000 is sent.
  const maxTokens = options.maxTokens ?? modelInfo(connection, provider, model).defaultMaxTokens;
  const request = await prepareRequestExtensions(
    requestBody(options, conversation, maxTokens ?? connection.maxTokens),
    options,
    services.prepareExtension,
    (fields, error) => warn(`the request goes out without ${fields.join(", ")}: ${errorChain(error)}`),
    (error) => warn(`a request extension failed after its request was accepted: ${errorChain(error)}`),
  );
  return { ...request, files };
}

/** How each image travels: as the id of an uploaded file, or within the request. */
async function imageSources(
  { messages, versions }: PreparedImages,
  connection: QuorvaneConnection,
  store: QuorvaneFileStore,
  signal: AbortSignal,
  onFile: (file: SentFile) => void,
): Promise<(block: ImageBlock) => WireImageSource> {
  if (connection.imageRepresentation === "base64") {
    // Checked before any image is encoded. Encoding waits until conversationOf asks for a block's
    // source, and makes four characters out of every three bytes.
    assertImagesFit(messages, versions, connection, "base64");
    return (block) => {
      const { mediaType, data } = versionOf(versions, block);
      return { type: "base64", media_type: mediaType, data: Buffer.from(data).toString("base64") };
    };
  }
  // A file is reported only once the store has returned its id, so a failed upload never shows up
  // among the sent files.
  const ids = await prepareFileIds(messages, versions, {
    resolve: async (version, location) => {
      const fileId = await store.resolve(version, connection, FILE_EXPIRY, signal);
      onFile({ fileId, version, location });
      return fileId;
    },
  });
  // Ids are looked up by attachment, so blocks that show the same attachment refer to the same
  // file.
  return ({ attachment }) => ({ type: "file", file_id: ids.get(attachment.attachmentId) ?? "" });
}
