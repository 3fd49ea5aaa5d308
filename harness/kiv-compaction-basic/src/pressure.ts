import type { Agent } from "@quorvane-ai/kiv-agent";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { type Target, targetKeyOf, type TargetPolicy } from "./config.ts";

/** A policy that can't be applied to one model. */
export class TargetPressureConfigError extends HarnessError {
  readonly targetKey: string;

  constructor(target: Target, fault: string) {
    const targetKey = targetKeyOf(target);
    super(`compaction: no compaction before a step for ${targetKey}: ${fault}`, "TARGET_PRESSURE_CONFIG");
    this.targetKey = targetKey;
  }
}

/** The model that an agent's conversation is held with, if any. */
export function conversationTarget({ session, options }: Agent): Target | undefined {
  const { provider, model } = session.requestHeader()?.config ?? options;
  return provider && model ? { provider, model } : undefined;
}

/** How many tokens of the recent conversation stay, out of a context of the given size. */
export function retainedTokens(policy: TargetPolicy, contextTokens: number): number {
  return "retainTokens" in policy ? policy.retainTokens : Math.floor(contextTokens * policy.retainRatio);
}

/** The size of a request from which on compaction is due. */
export function dueTokens(policy: TargetPolicy, contextWindow: number): number {
  const { target, thresholdRatio, headroomTokens } = policy;
  if (headroomTokens >= contextWindow) {
    const fault = `headroomTokens (${headroomTokens}) takes the whole context window (${contextWindow}); lower it`;
    throw new TargetPressureConfigError(target, fault);
  }
  const due = Math.min(Math.floor(contextWindow * thresholdRatio), contextWindow - headroomTokens);
  const retained = retainedTokens(policy, contextWindow);
  if (retained >= due) {
    const fault = `it would keep ${retained} tokens and is due at ${due}; lower retainRatio or retainTokens`;
    throw new TargetPressureConfigError(target, fault);
  }
  return due;
}
