import { ProviderError } from "../errors.ts";
import type { ImageEditRequest, ImageProvider, ImageRequest, ImageResult } from "../images/image-provider.ts";
import type { GatewayRuntime } from "../runtime.ts";
import { sourceSwitchReasonOf } from "../sources/switch-reason.ts";
import { costOf, priceFor } from "../spending/cost.ts";
import { reportProviderDown } from "./provider-down.ts";

const NO_TOKENS = { input_tokens: 0, output_tokens: 0, cached_tokens: 0 };

/** The provider under the halt and within the budget. */
export function meteredImages(runtime: GatewayRuntime, provider: ImageProvider): ImageProvider {
  /** A picture that nobody waited for may have been drawn and billed all the same: it is booked, and never retried. */
  async function metered(
    request: ImageRequest | ImageEditRequest,
    draw: () => Promise<ImageResult>,
  ): Promise<ImageResult> {
    runtime.assertNotHalted();
    request.signal?.throwIfAborted();
    const estimate = provider.estimate?.(request) ?? 0;
    using tab = runtime.meter.open({ kind: "image", meta: request.meta }, estimate);
    const result = await draw().catch((error: unknown) => {
      const model = request.model ?? provider.ref;
      const failure = error instanceof ProviderError ? error : undefined;
      if (failure?.usage) tab.charge(model, failure.usage, costOf(priceFor(runtime.policy, model), failure.usage));
      else if (failure?.timeout || request.signal?.aborted) tab.charge(model, NO_TOKENS, estimate);
      if (!failure || !sourceSwitchReasonOf(failure)) throw error;
      throw reportProviderDown(runtime.emit, request.meta, model, failure, "image provider failed");
    });
    // An image model that is also in the chooser has a price of 0 there, and not every endpoint counts tokens.
    const cost_base = costOf(priceFor(runtime.policy, result.model), result.usage) || estimate;
    return { ...result, usage: tab.settle(result.model, result.usage, cost_base) };
  }

  const edit = provider.edit?.bind(provider);
  return {
    ...provider,
    generate: (request) => metered(request, () => provider.generate(request)),
    ...(edit && { edit: (request) => metered(request, () => edit(request)) }),
  };
}
