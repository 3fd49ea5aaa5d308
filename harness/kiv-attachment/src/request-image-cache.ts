import { readFile } from "node:fs/promises";
import type { ImageDimensions, ImageRequestTarget } from "@quorvane-ai/kiv-llm";
import { writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import { SharedRequest } from "@quorvane-ai/kiv-util-values";
import { AttachmentError, writeFailure } from "./attachment-error.ts";
import type { CompressionLimiter } from "./compression-limiter.ts";
import { detectImage, probeImage } from "./detect-image.ts";
import { type EncodedImage, reencode } from "./encode-image.ts";
import { isCompatibleAlpha, isFaithful } from "./normalize-image.ts";
import { assertRequestTarget, type RequestImageVersion, variantIdOf } from "./request-image.ts";
import { requestImagePath } from "./store-layout.ts";
import type { StoredImage } from "./stored-image.ts";

interface RequestCopy extends EncodedImage {
  readonly hasAlpha: boolean;
}

/** The copies that models get. They are kept on disk, and can be removed there at any time. */
export class RequestImageCache {
  private readonly root: string;
  private readonly limiter: CompressionLimiter;
  private readonly inFlight = new Map<string, SharedRequest<RequestCopy>>();
  /** Variants whose file is known to decode. A crash of the system may have cut those of an earlier run. */
  private readonly proven = new Set<string>();

  constructor(root: string, limiter: CompressionLimiter) {
    this.root = root;
    this.limiter = limiter;
  }

  async read(stored: StoredImage, target: ImageRequestTarget, signal?: AbortSignal): Promise<RequestImageVersion> {
    assertRequestTarget(target);
    const variantId = variantIdOf(stored.ref, target);
    const { data, mediaType, width, height, hasAlpha } = await this.share(variantId, stored, target).wait(signal);
    return {
      variantId,
      attachment: stored.ref,
      data,
      mediaType,
      bytes: data.length,
      width,
      height,
      depth: "uchar",
      space: "srgb",
      hasAlpha,
    };
  }

  private share(variantId: string, stored: StoredImage, target: ImageRequestTarget): SharedRequest<RequestCopy> {
    const running = this.inFlight.get(variantId);
    if (running !== undefined && !running.isAbandoned) return running;
    const request = new SharedRequest(async (signal) => {
      try {
        return await this.copyFor(variantId, stored, target, signal);
      } finally {
        if (this.inFlight.get(variantId) === request) this.inFlight.delete(variantId);
      }
    });
    this.inFlight.set(variantId, request);
    return request;
  }

  private async copyFor(
    variantId: string,
    { ref, data }: StoredImage,
    target: ImageRequestTarget,
    signal: AbortSignal,
  ): Promise<RequestCopy> {
    const { hasAlpha } = await probeImage(data);
    if (target.width >= ref.width && target.height >= ref.height && data.length <= target.maxBytes) {
      return { data, mediaType: ref.mediaType, width: ref.width, height: ref.height, hasAlpha };
    }
    const cached = await this.readCached(variantId, target, hasAlpha, signal);
    if (cached !== undefined) return cached;

    // An image that is too heavy for a larger target isn't blown up on the way.
    const size = { width: Math.min(target.width, ref.width), height: Math.min(target.height, ref.height) };
    const copy = await this.limiter.run(() => encodeCopy(data, size, hasAlpha, target.maxBytes), signal);
    signal.throwIfAborted();
    await writeFileAtomic(requestImagePath(this.root, variantId), copy.data, { mode: 0o600, dirMode: 0o700 }).catch(
      (error: unknown) => {
        throw writeFailure(error);
      },
    );
    this.proven.add(variantId);
    return copy;
  }

  /** Nothing, when there is no usable file: the copy is made again then. */
  private async readCached(
    variantId: string,
    target: ImageRequestTarget,
    sourceHasAlpha: boolean,
    signal: AbortSignal,
  ): Promise<RequestCopy | undefined> {
    try {
      const data = await readFile(requestImagePath(this.root, variantId), { signal });
      const detect = this.proven.has(variantId) ? probeImage : detectImage;
      const { mediaType, width, height, depth, space, hasAlpha } = await detect(data);
      const isUsable =
        depth === "uchar" &&
        space === "srgb" &&
        width <= target.width &&
        height <= target.height &&
        isCompatibleAlpha(hasAlpha, sourceHasAlpha);
      if (!isUsable) return undefined;
      this.proven.add(variantId);
      return { data, mediaType, width, height, hasAlpha };
    } catch {
      signal.throwIfAborted();
      return undefined;
    }
  }
}

async function encodeCopy(
  data: Uint8Array,
  size: ImageDimensions,
  hasAlpha: boolean,
  maxBytes: number,
): Promise<RequestCopy> {
  const copy = await reencode(data, size, hasAlpha, maxBytes);
  const detected = await detectImage(copy.data);
  if (!isFaithful(copy, detected, hasAlpha)) {
    throw new AttachmentError(
      "Encoded model-request image does not match its verified 8-bit sRGB metadata.",
      "ATTACHMENT_WRITE_FAILED",
    );
  }
  return { ...copy, hasAlpha: detected.hasAlpha };
}
