import type { RequestError, RequestErrorDecision } from "@quorvane-ai/kiv-agent";
import type { LlmRuntime } from "@quorvane-ai/kiv-llm";
import type { Context } from "@quorvane-ai/trellon";
import { nextRetry } from "./retry-chain.ts";
import { cancellableDelay, retryDelayMs } from "./retry-delay.ts";

export const name = "llm-retry";
export const inject = ["llm"];

/** Has agents send a failed request again, as the retry policy of its route says. */
export function apply(ctx: Context): void {
  ctx.on("agent/request-error", (error, next) => decide(ctx.llm, error, next));
}

async function decide(
  llm: LlmRuntime,
  { agent: { session }, failure, signal }: RequestError,
  next: () => Promise<RequestErrorDecision>,
): Promise<RequestErrorDecision> {
  // Listeners that can repair the failure go first: a request that stays the same would only fail again.
  const decision = await next();
  if (decision.kind === "retry" || signal.aborted) return decision;

  const provider = session.requestHeader()?.config.provider;
  const policy = provider === undefined ? undefined : llm.retryPolicy(provider);
  if (provider === undefined || policy === undefined) return decision;
  const retry = nextRetry(session, provider, policy, failure);
  if (retry === undefined) return decision;

  session.append("llm/retry", retry);
  const isDue = await cancellableDelay(retryDelayMs(policy, retry.retry, failure), signal);
  return isDue ? { kind: "retry" } : decision;
}
