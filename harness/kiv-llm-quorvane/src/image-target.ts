/*
 * Picks the pixel size and the byte limit for an image in a request. The model's pixel budget sets
 * the size, or the token limit does when there is no budget, and a cap on the longer side
 * overrides both.
 */
import { longEdgeDimensions, requestImageDimensions } from "@quorvane-ai/kiv-attachment";
import type { ImageDimensions, ImageRequestTarget } from "@quorvane-ai/kiv-llm";
import type { CatalogueModel } from "./catalogue.ts";
import { quorvaneRequestImageDimensions } from "./image-tokens.ts";

/** Enough to recognise what an image shows. */
const DEFAULT_LOW_DETAIL_IMAGE_PIXEL_BUDGET = 512 * 512;
/** The API takes no longer side. */
const REQUEST_IMAGE_MAX_DIMENSION = 4096;
/**
 * 5 MiB, or 5,242,880 bytes, for models that set no limit of their own.
 */
const DEFAULT_MAX_BYTES = 5 * 1024 ** 2;

/** The size at which a model gets an image. */
export function resolveRequestImageTarget(
  model: Pick<CatalogueModel, "imagePixelBudget" | "maxRequestImageBytes">,
  source: ImageDimensions,
): ImageRequestTarget {
  const { width, height } = source;
  const { imagePixelBudget, maxRequestImageBytes = DEFAULT_MAX_BYTES } = model;
  const maxPixels = imagePixelBudget === "low" ? DEFAULT_LOW_DETAIL_IMAGE_PIXEL_BUDGET : imagePixelBudget;
  const projected =
    maxPixels === undefined
      ? quorvaneRequestImageDimensions(width, height)
      : requestImageDimensions(width, height, maxPixels);
  // A small area or token count doesn't rule out a long side. Without a budget, an 8192x32 image
  // makes 1 row of 256 cells, 259 tokens, and keeps its size until this check brings it down to
  // the cap.
  const isTooLong = Math.max(projected.width, projected.height) > REQUEST_IMAGE_MAX_DIMENSION;
  const size = isTooLong ? longEdgeDimensions(width, height, REQUEST_IMAGE_MAX_DIMENSION) : projected;
  return { ...size, maxBytes: maxRequestImageBytes };
}
