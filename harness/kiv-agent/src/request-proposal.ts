import type { CallConfig } from "@quorvane-ai/kiv-llm";
import type { RequestHeader } from "@quorvane-ai/kiv-session";

/** What a caller asked for in a recorded request, without the defaults that its model filled in. */
export function requestProposal({ config, adapterDefaults }: RequestHeader): CallConfig {
  if (adapterDefaults === undefined) return config;
  const { reasoningEffort, maxTokens, ...rest } = config;
  return {
    ...rest,
    ...(reasoningEffort !== undefined && adapterDefaults.reasoningEffort !== true && { reasoningEffort }),
    ...(maxTokens !== undefined && adapterDefaults.maxTokens !== true && { maxTokens }),
  };
}
