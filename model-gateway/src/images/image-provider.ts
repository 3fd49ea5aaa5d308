import type { CallMeta, ModelRef, TokenUsage } from "../call.ts";
import { GatewayError } from "../errors.ts";

export const NO_IMAGE_MODEL_ZH = "还没有能出图的模型：在模型设置里接入 OpenAI 或 Google 账号，或者用Plenvaro积分。";
const DEFAULT_REF: ModelRef = { provider: "none", model: "no-image-model" };

export interface Picture {
  mime: string;
  bytes: Uint8Array;
}

export interface ImageRequest {
  prompt: string;
  meta: CallMeta;
  /** Such as "1024x1024". Without it, the model's size for `aspect_ratio`. */
  size?: string;
  /** Such as "16:9". */
  aspect_ratio?: string;
  /** Another model of the provider's source. */
  model?: ModelRef;
  signal?: AbortSignal;
}

export interface ImageEditRequest extends ImageRequest {
  /** The picture to change, then further references. */
  references: Picture[];
  /** A PNG of the first reference's size, transparent where that may change. */
  mask?: Picture;
}

export interface ImageResult {
  /** At least one. */
  images: Picture[];
  /** What the model said beside them. */
  text: string;
  model: ModelRef;
  usage: TokenUsage;
}

export interface ImageProvider {
  ref: ModelRef;
  available: boolean;
  /** A sentence for the user. */
  unavailable_reason?: string;
  max_reference_images?: number;
  supports_mask?: boolean;
  generate(request: ImageRequest): Promise<ImageResult>;
  edit?(request: ImageEditRequest): Promise<ImageResult>;
  /** What the call will cost the user's own account, in USD. Nothing when that is unknown, or paid in credits. */
  estimate?(request: ImageRequest | ImageEditRequest): number | undefined;
}

export function unavailableImageProvider({
  reason = NO_IMAGE_MODEL_ZH,
  ref = DEFAULT_REF,
}: { reason?: string; ref?: ModelRef } = {}): ImageProvider {
  const refuse = () => Promise.reject(new GatewayError("not_implemented", reason));
  return { ref, available: false, unavailable_reason: reason, generate: refuse, edit: refuse };
}

/** One model draws and another edits. */
export function splitImageProvider(drawing: ImageProvider, editing: ImageProvider): ImageProvider {
  const { unavailable_reason } = drawing;
  const { max_reference_images, supports_mask, ref: model } = editing;
  const edit = editing.edit?.bind(editing);
  return {
    ref: drawing.ref,
    available: drawing.available && editing.available,
    ...(unavailable_reason !== undefined && { unavailable_reason }),
    ...(max_reference_images !== undefined && { max_reference_images }),
    ...(supports_mask !== undefined && { supports_mask }),
    generate: (request) => drawing.generate(request),
    ...(edit && { edit: (request) => edit({ ...request, model }) }),
    estimate: (request) =>
      "references" in request ? editing.estimate?.({ ...request, model }) : drawing.estimate?.(request),
  };
}
