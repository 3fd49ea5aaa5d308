/*
 * Works out what a child agent is built with: its depth in the chain of delegation and its model
 * options. The options start from the route that the parent's session uses now, and what was
 * requested then replaces them field by field. A reasoning effort goes with one pair of provider
 * and model, so it is not inherited once the pair changes.
 */
import { type Agent, type AgentOptions, delegationDepthOf } from "@quorvane-ai/kiv-agent";
import { SubagentDepthError } from "../errors.ts";
import type { ChildOptions } from "../provider.ts";

/**
 * With a maxDepth of 2, a parent at depth 1 gets a child at 2, while a parent at 2 would need 3
 * and is refused.
 */
export function resolveChildDepth(parent: Agent, maxDepth?: number): number {
  const depth = delegationDepthOf(parent) + 1;
  if (!Number.isSafeInteger(depth)) throw new RangeError("subagent child depth exceeds the safe-integer range");
  if (maxDepth !== undefined && depth > maxDepth) throw new SubagentDepthError(depth, maxDepth);
  return depth;
}

/** The route that the parent uses now wins over the one that it was made with. */
export function parentAgentOptionsForDelegation({ options, session }: Agent): AgentOptions {
  const config = session.requestHeader()?.config;
  if (config === undefined) return options;
  // The old effort is taken out first. A header without an effort then yields none, instead of one
  // left over from another route.
  const { reasoningEffort: _, ...rest } = options;
  const { provider, model, reasoningEffort } = config;
  return { ...rest, provider, model, ...(reasoningEffort !== undefined && { reasoningEffort }) };
}

export function resolveChildAgentOptions(
  parent: Agent,
  requested: ChildOptions | undefined,
  depth: number,
): AgentOptions {
  const inherited = parentAgentOptionsForDelegation(parent);
  const { provider = inherited.provider, model = inherited.model, maxTokens = inherited.maxTokens } = requested ?? {};
  // An effort means something only on the route that it was chosen for.
  const keepsRoute = provider === inherited.provider && model === inherited.model;
  const reasoningEffort = requested?.reasoningEffort ?? (keepsRoute ? inherited.reasoningEffort : undefined);
  return {
    ...(provider !== undefined && { provider }),
    ...(model !== undefined && { model }),
    ...(reasoningEffort !== undefined && { reasoningEffort }),
    ...(maxTokens !== undefined && { maxTokens }),
    subagentDepth: depth,
  };
}
