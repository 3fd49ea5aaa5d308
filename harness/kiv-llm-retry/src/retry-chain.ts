import { SessionSeq } from "@quorvane-ai/kiv-brand";
import { type LlmFailure, type RetryPolicy, retryPolicyKey } from "@quorvane-ai/kiv-llm";
import type { Session, SessionEvents } from "@quorvane-ai/kiv-session";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";

export type Retry = SessionEvents["llm/retry"];

/** The next retry of the session's open step, or nothing when the policy allows none. */
export function nextRetry(
  session: Session,
  provider: string,
  policy: RetryPolicy,
  failure: LlmFailure,
): Retry | undefined {
  const step = openStepOf(session);
  if (step === undefined) return undefined;
  const policyKey = retryPolicyKey(policy);
  const last = step.retries.findLast((retry) => retry.provider === provider && retry.policyKey === policyKey);
  const retry = (last?.retry ?? 0) + 1;
  if (policy.mode === "bounded" && (retry > policy.maxRetries || !policy.retryableCodes.includes(failure.code))) {
    return undefined;
  }
  const retryId = last?.retryId ?? randomUUID();
  return { turn: step.turn, step: step.step, provider, policyKey, retry, retryId };
}

/** The open step with its retries in order. It stands at the end of the log, so the rest of the log isn't read. */
function openStepOf(session: Session): { turn: number; step: number; retries: Retry[] } | undefined {
  const retries: Retry[] = [];
  for (let seq = session.seq - 1; seq >= 0; seq -= 1) {
    const event = session.eventAt(SessionSeq(seq));
    if (event?.type === "llm/retry") retries.unshift(event.data);
    if (event?.type === "step/start") return { ...event.data, retries };
    if (event?.type === "step/end" || event?.type === "turn/end") return undefined;
  }
  return undefined;
}
