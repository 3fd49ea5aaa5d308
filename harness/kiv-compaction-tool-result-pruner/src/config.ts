import { isCount } from "@quorvane-ai/kiv-util-values";

/** Stands where the middle of a result was. */
export const PRUNE_MARKER = "\n\n[... middle of this tool result pruned to save context ...]\n\n";

/** All lengths are in code points. */
export interface ToolResultPruneConfig {
  /** A result with more text than this is pruned. */
  readonly thresholdChars?: number;
  readonly headChars?: number;
  readonly tailChars?: number;
}

export type PruneLimits = Required<ToolResultPruneConfig>;

const DEFAULTS: PruneLimits = { thresholdChars: 8192, headChars: 4096, tailChars: 1024 };

export function resolvePruneConfig(config: ToolResultPruneConfig = {}): PruneLimits {
  const allowed = Object.keys(DEFAULTS);
  const unknown = Object.keys(config).find((key) => !allowed.includes(key));
  if (unknown !== undefined) throw invalid(`unknown key "${unknown}" (allowed: ${allowed.join(", ")})`);

  const { thresholdChars = DEFAULTS.thresholdChars } = config;
  const { headChars = DEFAULTS.headChars, tailChars = DEFAULTS.tailChars } = config;
  if (!isCount(thresholdChars) || thresholdChars === 0) throw invalid("thresholdChars must be a positive integer");
  if (!isCount(headChars)) throw invalid("headChars must be a non-negative integer");
  if (!isCount(tailChars)) throw invalid("tailChars must be a non-negative integer");
  // Otherwise a pruned result would be due for pruning again.
  const prunedChars = headChars + Array.from(PRUNE_MARKER).length + tailChars;
  if (prunedChars > thresholdChars) {
    throw invalid(`headChars + marker + tailChars (${prunedChars}) must be at most thresholdChars (${thresholdChars})`);
  }
  return Object.freeze({ thresholdChars, headChars, tailChars });
}

function invalid(fault: string): Error {
  return new Error(`ToolResultPruneConfig: ${fault}`);
}
