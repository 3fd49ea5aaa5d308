/*
 * Serves the copy of a stored image that fits a request target, and encodes one only when neither
 * the stored bytes nor a file on disk will do. Equal requests have the same variant id and share
 * one running piece of work, while each caller waits under its own signal. A new copy passes
 * through the limiter and is written to disk before it is handed out. Between requests, memory
 * holds the ids of files found sound, not the images.
 */
import { readFile } from "node:fs/promises";
import type { ImageRequestTarget } from "@quorvane-ai/kiv-llm";
import { writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import { SharedRequest } from "@quorvane-ai/kiv-util-values";
import { writeFailure } from "./attachment-error.ts";
import type { CompressionLimiter } from "./compression-limiter.ts";
import { detectImage, probeImage } from "./detect-image.ts";
import { isCompatibleAlpha } from "./normalize-image.ts";
import {
  assertRequestTarget,
  createRequestImage,
  type RequestCopy,
  type RequestImageVersion,
  variantIdOf,
} from "./request-image.ts";
import { requestImagePath } from "./store-layout.ts";
import type { StoredImage } from "./stored-image.ts";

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
    // An abandoned request can stay in the map until its work settles. A newcomer mustn't join it,
    // so a new request takes its place.
    if (running !== undefined && !running.isAbandoned) return running;
    const request = new SharedRequest(async (signal) => {
      try {
        return await this.readRequestImageFile(variantId, stored, target, signal);
      } finally {
        // An abandoned request may end after its successor was entered. Without this comparison it
        // would remove the successor, and the next equal caller would start the work again.
        if (this.inFlight.get(variantId) === request) this.inFlight.delete(variantId);
      }
    });
    this.inFlight.set(variantId, request);
    return request;
  }

  private async readRequestImageFile(
    variantId: string,
    stored: StoredImage,
    target: ImageRequestTarget,
    signal: AbortSignal,
  ): Promise<RequestCopy> {
    const { ref, data } = stored;
    const { hasAlpha } = await probeImage(data);
    // Both sides and the bytes must fit. A 200 x 100 image goes out as stored for a 400 x 200
    // target, unless it is heavier than maxBytes.
    if (target.width >= ref.width && target.height >= ref.height && data.length <= target.maxBytes) {
      return { data, mediaType: ref.mediaType, width: ref.width, height: ref.height, hasAlpha };
    }
    const cached = await this.readCached(variantId, target, hasAlpha, signal);
    if (cached !== undefined) return cached;

    const copy = await this.limiter.run(() => createRequestImage(stored, target, hasAlpha), signal);
    signal.throwIfAborted();
    await this.writeCached(variantId, copy);
    return copy;
  }

  private async writeCached(variantId: string, { data }: RequestCopy): Promise<void> {
    try {
      await writeFileAtomic(requestImagePath(this.root, variantId), data, { mode: 0o600, dirMode: 0o700 });
    } catch (error) {
      throw writeFailure(error);
    }
    // The copy was decoded when it was verified, so later reads of this file can do with the
    // probe.
    this.proven.add(variantId);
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
      // The sides may be smaller than the target, since a copy is never larger than its source.
      // The byte budget is part of the variant id, and so of the file name.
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
      // An abort makes readFile fail too, and mustn't pass for a missing file. Other failures lead
      // to a new encoding.
      signal.throwIfAborted();
      return undefined;
    }
  }
}
