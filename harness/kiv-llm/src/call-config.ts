import type { ReasoningEffortId } from "@quorvane-ai/kiv-brand";

/** The part of a request that selects the model and shapes its answer. */
export interface CallConfig {
  /** The route: the name under which an adapter serves the model. */
  readonly provider: string;
  readonly model: string;
  readonly reasoningEffort?: ReasoningEffortId;
  readonly temperature?: number;
  /** The most tokens that the answer may have. */
  readonly maxTokens?: number;
  readonly stop?: readonly string[];
}

/** An absent list of stop sequences differs from an empty one. */
export function callConfigEquals(a: CallConfig, b: CallConfig): boolean {
  return (
    a.provider === b.provider &&
    a.model === b.model &&
    a.reasoningEffort === b.reasoningEffort &&
    a.temperature === b.temperature &&
    a.maxTokens === b.maxTokens &&
    stopEquals(a.stop, b.stop)
  );
}

function stopEquals(a: readonly string[] | undefined, b: readonly string[] | undefined): boolean {
  if (a === undefined || b === undefined) return a === b;
  return a.length === b.length && a.every((text, position) => text === b[position]);
}
