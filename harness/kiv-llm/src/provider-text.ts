const MAXIMUM_CONTEXT = /\b(?:maximum|max)(?:[\s_-]+(?:allowed|supported))?[\s_-]+context[\s_-]+(?:length|window)\b/i;
const TOO_LONG_FOR_MODEL =
  /\b(?:input|prompt|request)(?:\s+is)?\s+too\s+(?:long|large)\s+for\s+(?:this|the)\s+model\b/i;
/** A code such as "model_context_window_exceeded": the underscore counts as the end of a word. */
const STRUCTURED_CONTEXT_OVERFLOW = /(?<![a-z0-9])context[\s_-]+(?:length|window)[\s_-]+exceeded(?![a-z0-9])/i;
/** "too many tokens for the context window", and "prompt is too long: 213462 tokens > 200000 maximum". */
const TOO_LARGE_FOR_CONTEXT =
  /\btoo\s+(?:long|large|many\s+tokens)\s+for\s+(?:(?:this|the|its)\s+)?(?:model(?:'s)?\s+)?context\b|\bprompt\s+is\s+too\s+long:\s*\d+\s+tokens\b/i;
/** "exceeds the context window of this model", "exceed context limit". */
const EXCEEDS_MODEL_CONTEXT =
  /\bexceed(?:s|ed|ing)?\s+(?:(?:this|the|its|your)\s+)?(?:model(?:'s)?\s+)?(?:available\s+|maximum\s+)?context\s+(?:length|window|size|limit)\b/i;
/** "The input token count (1200000) exceeds the maximum number of tokens allowed". */
const INPUT_TOKEN_COUNT = /\binput\s+token\s+count\s+(?:\([\d,]+\)\s+)?exceeds\s+the\s+maximum\b/i;

const CONTEXT_OVERFLOWS = [
  MAXIMUM_CONTEXT,
  TOO_LONG_FOR_MODEL,
  STRUCTURED_CONTEXT_OVERFLOW,
  TOO_LARGE_FOR_CONTEXT,
  EXCEEDS_MODEL_CONTEXT,
  INPUT_TOKEN_COUNT,
];

const EXHAUSTED_QUOTAS = [
  /(?<![a-z0-9])insufficient[\s_-]+(?:quota|balance|credits?)(?![a-z0-9])/i,
  /(?<![a-z0-9])(?:quota(?:[\s_-]+limit)?|usage[\s_-]+limit)[\s_-]+(?:exceeded|exhausted|reached)(?![a-z0-9])/i,
  /(?<![a-z0-9])exceed(?:ed|s)?[\s_-]+(?:(?:your|the)[\s_-]+)?(?:current[\s_-]+)?quota(?![a-z0-9])/i,
  /(?<![a-z0-9])(?:balance|credits?)[\s_-]+(?:exhausted|depleted|(?:is[\s_-]+)?too[\s_-]+low)(?![a-z0-9])/i,
  /(?<![a-z0-9])out[\s_-]+of[\s_-]+(?:credits?|budget)(?![a-z0-9])/i,
];

/** Whether a provider's failure text says that the request is larger than the model's context window. */
export function isContextWindowExceededError(detail: string): boolean {
  return CONTEXT_OVERFLOWS.some((pattern) => pattern.test(detail));
}

/** Whether a provider's failure text says that a quota or balance is used up. A rate limit is none. */
export function isQuotaExceededError(detail: string): boolean {
  return EXHAUSTED_QUOTAS.some((pattern) => pattern.test(detail));
}
