/*
 * Turns the reasoning efforts of a model into the levels that a chooser offers, with a default
 * among them. A declared list of efforts is first arranged as fast, standard and deep around a
 * middle one, while ready-made levels go straight to thinkingOptionsFromLevels(). A model with one
 * effort besides "off" becomes a toggle instead.
 */
import type { ThinkingOptions } from "@plenvaro/api";
import { REASONING_EFFORTS, type ReasoningEffort, THINKING_LEVELS, type ThinkingLevel } from "@plenvaro/contracts/runs";
import { quorvaneThinkingLevelsOf } from "@plenvaro/model-gateway";

type Levels = Partial<Record<ThinkingLevel, ReasoningEffort>>;

export function quorvaneThinkingOf(model: string): ThinkingOptions | undefined {
  const levels = quorvaneThinkingLevelsOf(model);
  return levels && thinkingOptionsFromLevels(levels);
}

/** The levels that the chooser offers for a model that declares these efforts. Nothing when there is no choice. */
export function thinkingOptionsOf(efforts: readonly string[], declaredDefault?: string): ThinkingOptions | undefined {
  const offered = REASONING_EFFORTS.filter((effort) => effort !== "off" && efforts.includes(effort));
  const [only] = offered;
  if (only && offered.length === 1 && efforts.includes("off")) {
    return {
      options: [{ level: "standard", effort: only }],
      default: declaredDefault === "off" ? "off" : only,
      toggle: true,
    };
  }
  const firstOf = (...wanted: (string | undefined)[]): ReasoningEffort[] =>
    wanted.flatMap((name) => offered.filter((effort) => effort === name));
  // The first wanted effort that is offered wins. With low, medium and high offered and high
  // declared, standard is high, fast is low and deep stays empty.
  const [standard] = firstOf(declaredDefault, "medium", "high", "low");
  if (!standard) return undefined;
  const above = (effort: ReasoningEffort): number => offered.indexOf(effort) - offered.indexOf(standard);
  const fast = firstOf("low", "minimal").find((effort) => above(effort) < 0);
  const deep = firstOf("high", "xhigh", "max").find((effort) => above(effort) > 0);
  return thinkingOptionsFromLevels({ fast, standard, deep });
}

export function thinkingOptionsFromLevels(levels: Levels, declaredDefault?: string): ThinkingOptions | undefined {
  const options = THINKING_LEVELS.flatMap((level) => (levels[level] ? [{ level, effort: levels[level] }] : []));
  const wanted = levels.standard ?? declaredDefault ?? options[0]?.effort;
  const usual = options.find(({ effort }) => effort === wanted);
  // Fewer than two levels are no choice, and a default that matches no option gives undefined as
  // well.
  return usual && options.length >= 2 ? { options, default: usual.effort } : undefined;
}
