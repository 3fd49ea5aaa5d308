/*
 * Turns texts into vectors with a single provider call, booked on a tab. The provider is checked
 * first, then the tab is opened with an estimate, and the reported usage settles it. A failure is
 * reported as the provider being down, with no retry here.
 */
import { type CallMeta, type CallUsage, type ModelRef, priceKey } from "../call.ts";
import { GatewayError } from "../errors.ts";
import type { GatewayRuntime } from "../runtime.ts";
import { costOf, estimateCost, estimateInputTokens, priceFor } from "../spending/cost.ts";
import { reportProviderDown } from "./provider-down.ts";

export interface Embeddings {
  vectors: number[][];
  usage: CallUsage;
}

/** No other source stands in: its vectors couldn't be compared with those already stored. */
export async function embed(
  runtime: GatewayRuntime,
  texts: string[],
  meta: CallMeta,
  model?: ModelRef,
): Promise<Embeddings> {
  runtime.assertNotHalted();
  const ref = runtime.resolveRef(meta, model);
  const provider = runtime.sources.findProvider(ref);
  if (!provider.embed)
    throw new GatewayError("invalid_input", "provider does not support embed", { model: priceKey(ref) });

  const price = priceFor(runtime.policy, provider.ref);
  // Wrapped as messages only because the token estimate takes messages. The provider gets the
  // plain texts.
  const messages = texts.map((content) => ({ role: "user", content }) as const);
  const tokens = estimateInputTokens(messages, [], runtime.policy.estimate?.chars_per_token);
  // The estimate has 0 output tokens, since the result is vectors and not generated text.
  using tab = runtime.meter.open({ kind: "embedding", meta }, estimateCost(price, tokens, 0));
  const { vectors, usage } = await provider.embed(texts, meta).catch((error: unknown) => {
    throw reportProviderDown(runtime.emit, meta, provider.ref, error, "embed provider failed");
  });
  return { vectors, usage: tab.settle(provider.ref, usage, costOf(price, usage)) };
}
