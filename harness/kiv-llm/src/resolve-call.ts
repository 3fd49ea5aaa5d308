/*
 * Settles the options of one call against what is known of its model. A caller's value wins over
 * the model's default, and the effort that results is checked whichever side it came from.
 */
import type { CallConfig } from "./call-config.ts";
import { LlmError } from "./llm-error.ts";
import type { ModelInfo } from "./model-info.ts";

export interface ResolvedCall<Config extends CallConfig = CallConfig> {
  readonly config: Config;
  readonly context?: ModelInfo["context"];
  readonly modelInfo: ModelInfo;
}

/** Fills what the caller left open with the model's defaults, and refuses an effort that the model doesn't have. */
export function resolveCallWithInfo<Config extends CallConfig>(config: Config, info: ModelInfo): ResolvedCall<Config> {
  const maxTokens = config.maxTokens ?? info.defaultMaxTokens;
  const reasoningEffort = config.reasoningEffort ?? info.reasoning?.defaultEffort;
  // A model without `reasoning` refuses every effort, since the optional chain then gives
  // undefined.
  if (reasoningEffort !== undefined && !info.reasoning?.efforts.some((effort) => effort.id === reasoningEffort)) {
    throw new LlmError(
      `provider "${config.provider}" model "${config.model}" does not support reasoning effort "${reasoningEffort}"`,
      "UNSUPPORTED_REASONING_EFFORT",
    );
  }
  // With nothing filled in, the caller's own object is returned; with `maxTokens` open and a
  // default of 4096, a copy is.
  const isComplete = maxTokens === config.maxTokens && reasoningEffort === config.reasoningEffort;
  return {
    config: isComplete
      ? config
      : {
          ...config,
          ...(maxTokens !== undefined && { maxTokens }),
          ...(reasoningEffort !== undefined && { reasoningEffort }),
        },
    ...(info.context !== undefined && { context: info.context }),
    modelInfo: info,
  };
}
