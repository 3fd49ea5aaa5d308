import type { FileReference, ImageReference, ImageRequestTarget } from "@quorvane-ai/kiv-llm";
import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { type Context, Service } from "@quorvane-ai/trellon";
import { AttachmentError } from "./attachment-error.ts";
import { decodeCanonicalBase64 } from "./canonical-base64.ts";
import { CompressionLimiter } from "./compression-limiter.ts";
import { IMAGE_MEDIA_TYPES } from "./detect-image.ts";
import { assertAcceptedType, assertImageBatch, type ImageLimits, type ImageUpload } from "./image-limits.ts";
import type { ByteChunks } from "./immutable-object.ts";
import type { NormalizationPolicy } from "./normalize-image.ts";
import { type PreparedImage, prepareImageFile } from "./prepare-image.ts";
import { RequestImageCache } from "./request-image-cache.ts";
import type { RequestImageVersion } from "./request-image.ts";
import { attachmentRootOf, fileAliasPath, imageObjectPath } from "./store-layout.ts";
import { readFileStreamVerbatim, saveFileStreamVerbatim } from "./stored-file.ts";
import { commitPreparedImageFile, readImageFile, type StoredImage } from "./stored-image.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    attachments: AttachmentStore;
  }
}

const MEBIBYTE = 1024 * 1024;
/** WebP can't hold a longer side. */
const MAX_STORED_DIMENSION = 16_383;

const positive = (): Schema<number> => Schema.natural().min(1);

/**
 * The images and files of all sessions. Each is stored once under the digest of its bytes, never changed, and checked
 * whenever it is read. Sessions hold references.
 */
export class AttachmentStore extends Service {
  static readonly Config = Schema.object({
    home: Schema.string().description("The directory that holds the attachments; by default the harness home."),
    imageLimits: Schema.object({
      mediaTypes: Schema.array(Schema.union(IMAGE_MEDIA_TYPES).required()).default([...IMAGE_MEDIA_TYPES]),
      maxImagesPerMessage: positive().default(20),
      maxMessageImageBytes: positive().default(64 * MEBIBYTE),
      maxImageBytes: positive().default(20 * MEBIBYTE),
      maxImagePixels: positive().default(64_000_000),
      maxImageDimension: positive().default(32_768),
    })
      .default({})
      .description("What uploaded images may be."),
    storedImages: Schema.object({
      maxBytes: positive().default(10 * MEBIBYTE),
      maxPixels: positive().default(16_777_216),
      maxDimension: positive().max(MAX_STORED_DIMENSION).default(8192),
    })
      .default({})
      .description("What larger images are brought down to before they are stored."),
    compressionConcurrency: positive().default(2).description("How many images are compressed at once."),
  }).default({});

  readonly imageLimits: ImageLimits;
  private readonly policy: NormalizationPolicy;
  private readonly root: string;
  private readonly limiter: CompressionLimiter;
  private readonly requestImages: RequestImageCache;

  constructor(ctx: Context, config: Resolved<typeof AttachmentStore.Config>) {
    super(ctx, "attachments");
    this.imageLimits = config.imageLimits;
    this.policy = config.storedImages;
    this.root = attachmentRootOf(config.home ?? resolveKivHome());
    this.limiter = new CompressionLimiter(config.compressionConcurrency);
    this.requestImages = new RequestImageCache(this.root, this.limiter);
  }

  isAttachmentError(error: unknown): error is AttachmentError {
    return error instanceof AttachmentError;
  }

  validateImageBatch(images: readonly ImageUpload[]): void {
    assertImageBatch(this.imageLimits, images);
  }

  async saveImage(image: ImageUpload): Promise<ImageReference> {
    assertAcceptedType(this.imageLimits, image.mediaType);
    return commitPreparedImageFile(this.root, await this.prepare(image));
  }

  /** Stores the images of one message, or none of them if one is refused. The references keep the order. */
  async saveImages(images: readonly ImageUpload[]): Promise<ImageReference[]> {
    this.validateImageBatch(images);
    const refs: ImageReference[] = [];
    for (const prepared of await allOf(images.map((image) => this.prepare(image)))) {
      refs.push(await commitPreparedImageFile(this.root, prepared));
    }
    return refs;
  }

  readImage(ref: ImageReference, signal?: AbortSignal): Promise<StoredImage> {
    return readImageFile(this.root, ref, signal);
  }

  /** The image within a model's limits: as it is stored, if it keeps to them, else a smaller copy. */
  async readImageRequest(
    ref: ImageReference,
    target: ImageRequestTarget,
    signal?: AbortSignal,
  ): Promise<RequestImageVersion> {
    return this.requestImages.read(await this.readImage(ref, signal), target, signal);
  }

  /** Where tools of this host can read the normalised image. */
  imagePath(ref: ImageReference): string {
    return imageObjectPath(this.root, ref);
  }

  async admitEncodedFile(file: { readonly data: string; readonly name?: string | undefined }): Promise<FileReference> {
    return this.saveFileStream({
      data: [decodeCanonicalBase64(file.data, "accept", "INVALID_FILE_BASE64")],
      name: file.name,
    });
  }

  saveFileStream(file: {
    readonly data: ByteChunks;
    readonly name?: string | undefined;
    readonly signal?: AbortSignal | undefined;
  }): Promise<FileReference> {
    return saveFileStreamVerbatim(this.root, file.data, file.name, file.signal);
  }

  /** Only the end of the stream proves its bytes: a damaged file fails there. */
  readFileStream(ref: FileReference, signal?: AbortSignal): AsyncGenerator<Uint8Array, void, undefined> {
    return readFileStreamVerbatim(this.root, ref, signal);
  }

  /** Where tools of this host can read the file, under its own name. */
  filePath(ref: FileReference): string {
    return fileAliasPath(this.root, ref);
  }

  private prepare(image: ImageUpload): Promise<PreparedImage> {
    return this.limiter.run(() => prepareImageFile(image, this.imageLimits, this.policy));
  }
}

/** Waits for all of them even when one fails, so that nothing goes on behind the caller's back. */
async function allOf<T>(tasks: readonly Promise<T>[]): Promise<T[]> {
  await Promise.allSettled(tasks);
  return Promise.all(tasks);
}
