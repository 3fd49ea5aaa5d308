/*
 * Describes the Anthropic provider and its models as plain data. Settings build up by spreading:
 * `ADAPTIVE` extends `COMMON`, `LATEST` extends `ADAPTIVE`, and a model row adds its id, name and
 * exceptions. The later member wins, so a row's own fields must follow the spread.
 */
import type { Model } from "../model.ts";
import type { Provider } from "../provider.ts";

const BASE_URL = "https://api.anthropic.com";

const COMMON = {
  api: "anthropic-messages",
  provider: "anthropic",
  baseUrl: BASE_URL,
  input: ["text", "image"],
  reasoning: true,
  contextWindow: 200_000,
  maxTokens: 64_000,
} as const satisfies Partial<Model>;

/**
 * A later spread replaces `compat` and `thinkingLevels` whole instead of merging them, which is
 * why `LATEST` has to repeat `adaptiveThinking`.
 */
const ADAPTIVE = {
  ...COMMON,
  contextWindow: 1_000_000,
  thinkingLevels: ["off", "low", "medium", "high", "max"],
  compat: { adaptiveThinking: true },
} as const satisfies Partial<Model>;

/** These may think by default, and aren't asked to stop. */
const LATEST = {
  ...ADAPTIVE,
  thinkingLevels: ["low", "medium", "high", "xhigh", "max"],
  compat: {
    adaptiveThinking: true,
    supportsTemperature: false,
    supportsMidConvoSystemMessages: true,
    supportsMidConvoToolChanges: true,
  },
} as const satisfies Partial<Model>;

/**
 * Claude Opus 4.6 ends at its own `maxTokens` of 128,000, while Sonnet 4.6 keeps the 64,000 from
 * `COMMON`.
 */
export const anthropicProvider: Provider = {
  id: "anthropic",
  name: "Anthropic",
  baseUrl: BASE_URL,
  apiKey: { name: "Anthropic API key", env: ["ANTHROPIC_API_KEY"], offersLogin: true },
  models: [
    { ...LATEST, id: "claude-opus-5-6", name: "Claude Opus 5.6" },
    { ...LATEST, id: "claude-sonnet-5-6", name: "Claude Sonnet 5.6" },
    { ...ADAPTIVE, id: "claude-opus-4-6", name: "Claude Opus 4.6", maxTokens: 128_000 },
    { ...ADAPTIVE, id: "claude-sonnet-4-6", name: "Claude Sonnet 4.6" },
    { ...COMMON, id: "claude-opus-4-5", name: "Claude Opus 4.5" },
    { ...COMMON, id: "claude-haiku-4-5", name: "Claude Haiku 4.5" },
  ],
};
