import type { ModelRef } from "../call.ts";
import { GatewayError } from "../errors.ts";
import type { ImageEditRequest, ImageProvider, ImageRequest, ImageResult } from "./image-provider.ts";
import { estimateImageUsd, imageSizeFor } from "./sizes.ts";

/** Nothing comes back until the picture is done. */
export const IMAGE_SILENCE_MS = 300_000;

/** A request with its model and size decided. Without references it asks for a new picture. */
export interface Drawing extends ImageEditRequest {
  model: ModelRef;
  size: string;
}

export interface ImageWire {
  ref: ModelRef;
  max_reference_images: number;
  supports_mask: boolean;
  /** Paid in credits, not from the user's own account. */
  cloud: boolean;
  draw: (drawing: Drawing) => Promise<Omit<ImageResult, "model">>;
}

/** What the image providers have in common: sizes, limits and estimates. */
export function drawingProvider({ ref, max_reference_images, supports_mask, cloud, draw }: ImageWire): ImageProvider {
  const drawingOf = (request: ImageRequest | ImageEditRequest): Drawing => {
    const model = { ...ref, model: request.model?.model ?? ref.model };
    return { references: [], ...request, model, size: request.size ?? imageSizeFor(request.aspect_ratio, model.model) };
  };
  const run = async (request: ImageRequest | ImageEditRequest): Promise<ImageResult> => {
    const drawing = drawingOf(request);
    return { ...(await draw(drawing)), model: drawing.model };
  };
  return {
    ref,
    available: true,
    max_reference_images,
    supports_mask,
    generate: run,
    async edit(request) {
      const { length } = request.references;
      if (length === 0 || length > max_reference_images) {
        throw new GatewayError("invalid_input", `改图要有 1 到 ${max_reference_images} 张参考图。`, {
          references: length,
        });
      }
      // Without its mask the edit would change what was to stay.
      if (request.mask && !supports_mask) throw new GatewayError("invalid_input", "这个模型不能按圈出的区域改图。");
      return run(request);
    },
    estimate(request) {
      if (cloud) return undefined;
      const { model, size, references } = drawingOf(request);
      const operation = references.length > 0 ? "edit" : "generate";
      return estimateImageUsd({ model: model.model, operation, references: references.length, size });
    },
  };
}

export function noPictureError(text: string): GatewayError {
  return new GatewayError("provider_error", text ? `模型没有出图：${text}` : "模型没有出图。");
}
