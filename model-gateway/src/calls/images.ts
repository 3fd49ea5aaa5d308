import { priceKey } from "../call.ts";
import { ProviderError } from "../errors.ts";
import type { ImageEditRequest, ImageProvider, ImageRequest, ImageResult } from "../images/image-provider.ts";
import { entryOf } from "../policy.ts";
import type { GatewayRuntime } from "../runtime.ts";
import { sourceSwitchReasonOf } from "../sources/switch-reason.ts";
import { costOf } from "../spending/cost.ts";
import { reportProviderDown } from "./provider-down.ts";

/** The provider under the halt and within the budget. */
export function meteredImages(runtime: GatewayRuntime, provider: ImageProvider): ImageProvider {
  /** Never retried: a picture that timed out may have been drawn and billed all the same. */
  async function metered(
    request: ImageRequest | ImageEditRequest,
    draw: () => Promise<ImageResult>,
  ): Promise<ImageResult> {
    runtime.assertNotHalted();
    const estimate = provider.estimate?.(request) ?? 0;
    using tab = runtime.meter.open({ kind: "image", meta: request.meta }, estimate);
    const result = await draw().catch((error: unknown) => {
      if (!(error instanceof ProviderError) || !sourceSwitchReasonOf(error)) throw error;
      throw reportProviderDown(
        runtime.emit,
        request.meta,
        request.model ?? provider.ref,
        error,
        "image provider failed",
      );
    });
    const price = entryOf(runtime.policy.prices, priceKey(result.model));
    return { ...result, usage: tab.settle(result.model, result.usage, price ? costOf(price, result.usage) : estimate) };
  }

  const edit = provider.edit?.bind(provider);
  return {
    ...provider,
    generate: (request) => metered(request, () => provider.generate(request)),
    ...(edit && { edit: (request) => metered(request, () => edit(request)) }),
  };
}
