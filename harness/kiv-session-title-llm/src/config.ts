/*
 * Turns an untyped configuration value into the frozen limits and optional model override that a
 * title call runs with. The shape, the key names, the three numbers and the override pair are
 * checked in that order, and the first fault is thrown.
 */
import { assertPositiveInteger, MAX_TIMER_DELAY_MS } from "@quorvane-ai/kiv-util-timeout";
import { isRecord } from "@quorvane-ai/kiv-util-values";

export interface SessionTitleLlmConfig {
  /** How much of the prompts' text the model gets. */
  readonly maxInputBytes: number;
  readonly maxOutputTokens: number;
  readonly timeoutMs: number;
  /** Both or neither. Without them, titles come from the model that the agent uses. */
  readonly provider?: string;
  readonly model?: string;
}

const KEYS = new Set(["maxInputBytes", "maxOutputTokens", "timeoutMs", "provider", "model"]);

export function resolveSessionTitleLlmConfig(config: unknown): SessionTitleLlmConfig {
  if (!isRecord(config)) throw invalid("configuration is required");
  // A misspelt optional key would otherwise go unnoticed: with "modle" alone, titles would quietly
  // come from the agent's model.
  const unknown = Object.keys(config).find((key) => !KEYS.has(key));
  if (unknown !== undefined) throw invalid(`unknown config key "${unknown}"`);

  const { maxInputBytes, maxOutputTokens, timeoutMs, provider, model } = config;
  assertPositiveInteger("session-title-llm: maxInputBytes", maxInputBytes);
  assertPositiveInteger("session-title-llm: maxOutputTokens", maxOutputTokens);
  assertPositiveInteger("session-title-llm: timeoutMs", timeoutMs);
  // Node's timers turn a longer delay into 1 ms, so a huge limit would expire at once.
  if (timeoutMs > MAX_TIMER_DELAY_MS) throw invalid(`timeoutMs must not exceed ${MAX_TIMER_DELAY_MS}`);
  const limits = { maxInputBytes, maxOutputTokens, timeoutMs };

  if (provider === undefined && model === undefined) return Object.freeze(limits);
  // Both being absent has already returned, so this catches exactly one of them missing.
  if (provider === undefined || model === undefined) throw invalid("provider and model must be supplied together");
  if (typeof provider !== "string" || typeof model !== "string" || provider === "" || model === "") {
    throw invalid("provider and model overrides must be non-empty strings");
  }
  return Object.freeze({ ...limits, provider, model });
}

function invalid(fault: string): Error {
  return new Error(`session-title-llm: ${fault}`);
}
