import type { TokenUsage } from "./stream-chunk.ts";

/** The tokens of several attempts at one answer. */
export interface UsageSum {
  readonly usage?: TokenUsage;
  /** False as soon as one attempt reported no usage. */
  readonly complete: boolean;
}

const OPTIONAL_COUNTS = ["totalTokens", "cacheReadTokens", "cacheWriteTokens", "reasoningTokens"] as const;

/** A count that one side lacks is unknown in the sum. */
export function addUsage(sum: UsageSum, next: TokenUsage | undefined): UsageSum {
  if (next === undefined) return { ...sum, complete: false };
  const { usage } = sum;
  if (usage === undefined) return { ...sum, usage: next };
  const counts = OPTIONAL_COUNTS.flatMap((name) => {
    const before = usage[name];
    const added = next[name];
    return before === undefined || added === undefined ? [] : [[name, before + added] as const];
  });
  return {
    ...sum,
    usage: {
      inputTokens: usage.inputTokens + next.inputTokens,
      outputTokens: usage.outputTokens + next.outputTokens,
      ...Object.fromEntries(counts),
    },
  };
}
