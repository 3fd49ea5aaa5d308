import type { ModelRef } from "../call.ts";
import { GatewayError, isModelsAnswer, ProviderError } from "../errors.ts";
import { sourceSwitchReasonOf } from "../sources/switch-reason.ts";
import { type Complete, completionDecisionFallback } from "./completion-fallback.ts";
import type { DecisionProvider, DecisionRequest, DecisionResult } from "./decision.ts";
import { validateDecisionRequest } from "./questions.ts";

export interface DecideDeps {
  provider?: DecisionProvider;
  complete: Complete;
  fallbackModel?: ModelRef;
}

/** Asks the native decision model where there is one, and a chat model where there is none or it fails. */
export async function decide(
  request: DecisionRequest,
  { provider, complete, fallbackModel }: DecideDeps,
): Promise<DecisionResult> {
  validateDecisionRequest(request);
  const fallBack = (fallbackReason: string) =>
    completionDecisionFallback(complete, request, { fallbackReason, model: fallbackModel });
  if (!provider) return fallBack("no_native_decision_provider");
  if (!provider.available || !provider.native || provider.route === "fallback") return fallBack("fallback_route");
  try {
    return await provider.decide(request);
  } catch (error) {
    const verdict = isFallbackEligibleDecisionError(error, request.signal);
    if (!verdict.eligible) throw error;
    return fallBack(verdict.reason);
  }
}

/** Not after a stop, the halt, a spent budget, a bad request or the model's refusal: those hold for a chat model too. */
export function isFallbackEligibleDecisionError(
  error: unknown,
  signal?: AbortSignal,
): { eligible: true; reason: string } | { eligible: false } {
  if (signal?.aborted) return { eligible: false };
  const reason = sourceSwitchReasonOf(error) ?? otherReasonOf(error);
  return reason ? { eligible: true, reason: `native_${reason}` } : { eligible: false };
}

function otherReasonOf(error: unknown): string | undefined {
  if (error instanceof ProviderError) return isModelsAnswer(error) ? undefined : "rejected";
  if (!(error instanceof GatewayError)) return undefined;
  if (error.code === "provider_error") return "bad_answer";
  // The cloud's credits are gone, but the chat model may be the user's own.
  if (error.code === "budget_exhausted" && error.details.source === "plenvaro_cloud") return "quota";
  return error.code === "not_implemented" ? "unavailable" : undefined;
}
