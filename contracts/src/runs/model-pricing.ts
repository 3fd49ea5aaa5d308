import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { numberOf, recordOf } from "../text/lenient.ts";

/** From no reasoning to the most. */
export const REASONING_EFFORTS = ["off", "minimal", "low", "medium", "high", "xhigh", "max"] as const;
export type ReasoningEffort = (typeof REASONING_EFFORTS)[number];

export const THINKING_LEVELS = ["fast", "standard", "deep"] as const;
export type ThinkingLevel = (typeof THINKING_LEVELS)[number];

export interface ReasoningOptions {
  efforts: ReasoningEffort[];
  default?: ReasoningEffort;
  levels?: Partial<Record<ThinkingLevel, ReasoningEffort>>;
}

/** The reasoning options that an entry of the cloud's price list announces. Nothing for a model that can't reason. */
export function pricingReasoningOf(entry: unknown): ReasoningOptions | undefined {
  const { reasoning } = recordOf(entry);
  if (!isRecord(reasoning) || !Array.isArray(reasoning.efforts)) return undefined;
  const named: unknown[] = reasoning.efforts;
  const efforts = REASONING_EFFORTS.filter((effort) => named.includes(effort));
  if (efforts.every((effort) => effort === "off")) return undefined;

  const offered = (name: unknown) => efforts.find((effort) => effort === name);
  const options: ReasoningOptions = { efforts };
  const preset = offered(reasoning.default);
  if (preset) options.default = preset;
  for (const level of THINKING_LEVELS) {
    const effort = isRecord(reasoning.levels) ? offered(reasoning.levels[level]) : undefined;
    if (effort) options.levels = { ...options.levels, [level]: effort };
  }
  return options;
}

export interface TokenPrice {
  in: number;
  out: number;
  cached?: number;
}

export interface TokenMix {
  input: number;
  cached: number;
  output: number;
}

/** What one token costs on average in such a mix. */
export function tokenMixCost(price: TokenPrice, mix: TokenMix): number {
  const count = (kind: keyof TokenMix) => Math.max(0, numberOf(recordOf(mix)[kind]) ?? 0);
  const rate = (kind: keyof TokenPrice) => numberOf(recordOf(price)[kind]);
  const [input, cached, output] = [count("input"), count("cached"), count("output")];
  const total = input + cached + output;
  // A price that can't be read gives NaN: as 0 it would make the model look free.
  const [inRate = Number.NaN, outRate = Number.NaN] = [rate("in"), rate("out")];
  return total > 0 ? (input * inRate + cached * (rate("cached") ?? inRate) + output * outRate) / total : 0;
}
