/*
 * Gets a decision by a native provider or by a chat model, and keeps both within the budget.
 * `meteredDecision` gives `decide` both ways: `decideNatively` opens a tab of its own, while the
 * chat route is metered inside `complete`. The telemetry event goes out only after a result, so a
 * failed decision emits none here.
 */
import { priceKey, type TokenUsage } from "../call.ts";
import { decide } from "../decisions/decide.ts";
import type { DecisionProvider, DecisionRequest, DecisionResult } from "../decisions/decision.ts";
import { estimateDecisionCostUsd, estimateDecisionInputTokens } from "../decisions/estimates.ts";
import { buildDecisionTelemetryDigest } from "../decisions/media.ts";
import { GatewayError, ProviderError } from "../errors.ts";
import { entryOf } from "../policy.ts";
import type { GatewayRuntime } from "../runtime.ts";
import { complete } from "./complete.ts";

/** A decision within the budget. Its event tells sizes and digests, never the input. */
export async function meteredDecision(
  runtime: GatewayRuntime,
  provider: DecisionProvider | undefined,
  request: DecisionRequest,
): Promise<DecisionResult> {
  runtime.assertNotHalted();
  // The copy's `decide` leads to `decideNatively`, which gets the original `provider`. Given the
  // copy, it would call itself without end.
  const result = await decide(request, {
    provider: provider && { ...provider, decide: () => decideNatively(runtime, provider, request) },
    complete: (completion) => complete(runtime, completion),
  });
  const { route, native, fallback } = result;
  runtime.emit("model.decision", request.meta, buildDecisionTelemetryDigest(request, route, native, fallback));
  return result;
}

async function decideNatively(
  runtime: GatewayRuntime,
  provider: DecisionProvider,
  request: DecisionRequest,
): Promise<DecisionResult> {
  const price = entryOf(runtime.policy.prices, priceKey(provider.ref));
  const rates = { inPerM: price?.in, cachedPerM: price?.cached };
  const estimate = estimateDecisionInputTokens(request, runtime.policy.estimate?.chars_per_token);
  const amount = estimateDecisionCostUsd({ inTokens: estimate, ...rates });
  using tab = runtime.meter.open({ kind: "decision", meta: request.meta }, amount);

  const costOf = ({ input_tokens, cached_tokens }: TokenUsage): number =>
    estimateDecisionCostUsd({ inTokens: input_tokens, cachedTokens: cached_tokens, ...rates });
  // Stands in for a missing count. Output is 0 because the cost here is computed from input and
  // cached tokens alone.
  const estimated = { input_tokens: estimate, output_tokens: 0, cached_tokens: 0 };
  const result = await provider.decide(request).catch((error: unknown) => {
    const isUnreadable = error instanceof GatewayError && error.code === "provider_error";
    // A `ProviderError` is charged only for usage that it carries. A `GatewayError` with the code
    // "provider_error", as `readAnswers` throws for an unanswered question, is charged the
    // estimate. Other errors cost nothing.
    const used = error instanceof ProviderError ? error.usage : isUnreadable && estimated;
    if (used) tab.charge(provider.ref, used, costOf(used));
    throw error;
  });
  // A reported input count of 0 is treated like a missing one, so the estimate is booked.
  const usage = result.usage?.input_tokens ? result.usage : estimated;
  return { ...result, usage: tab.settle(provider.ref, usage, costOf(usage)) };
}
