import type { ImageDimensions, ImageRequestTarget } from "@quorvane-ai/kiv-llm";

/** The largest size of the same shape that has at most so many pixels. Images never grow. */
export function requestImageDimensions(width: number, height: number, maxPixels: number): ImageDimensions {
  if (height > width) return turned(requestImageDimensions(height, width, maxPixels));
  const scale = Math.sqrt(maxPixels / (width * height));
  if (scale >= 1) return { width, height };
  let fitted = withWidth(Math.max(1, Math.floor(width * scale)), width, height);
  // Rounding the height up can go past the limit again.
  while (fitted.width * fitted.height > maxPixels && fitted.width > 1) {
    fitted = withWidth(fitted.width - 1, width, height);
  }
  return fitted;
}

/** The size of the same shape whose longer side is at most `longEdge`. */
export function longEdgeDimensions(width: number, height: number, longEdge: number): ImageDimensions {
  if (height > width) return turned(longEdgeDimensions(height, width, longEdge));
  return longEdge >= width ? { width, height } : withWidth(longEdge, width, height);
}

/** What to ask the store for, so that an image keeps to a model's budget. */
export function requestImageTarget(
  image: ImageDimensions,
  budget: { readonly maxPixels: number; readonly maxBytes: number },
): ImageRequestTarget {
  return { ...requestImageDimensions(image.width, image.height, budget.maxPixels), maxBytes: budget.maxBytes };
}

function withWidth(newWidth: number, width: number, height: number): ImageDimensions {
  return { width: newWidth, height: Math.max(1, Math.round((newWidth * height) / width)) };
}

function turned({ width, height }: ImageDimensions): ImageDimensions {
  return { width: height, height: width };
}
