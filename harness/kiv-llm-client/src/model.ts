import type { ModelCompat } from "./compat.ts";

export const PROTOCOL_IDS = [
  "anthropic-messages",
  "openai-completions",
  "openai-responses",
  "azure-openai-responses",
  "openai-codex-responses",
  "google-generative-ai",
] as const;

export type ProtocolId = (typeof PROTOCOL_IDS)[number];

export function isProtocolId(api: unknown): api is ProtocolId {
  return PROTOCOL_IDS.some((known) => known === api);
}

export const THINKING_LEVELS = ["off", "minimal", "low", "medium", "high", "xhigh", "max"] as const;

export type ThinkingLevel = (typeof THINKING_LEVELS)[number];

/** One model at one endpoint. It has no prices: those are the caller's to know. */
export interface Model {
  readonly id: string;
  readonly name: string;
  readonly api: ProtocolId;
  readonly provider: string;
  readonly baseUrl: string;
  readonly input: readonly ("text" | "image")[];
  readonly reasoning: boolean;
  /** Only for a model that reasons, and only when they differ from the usual ones. */
  readonly thinkingLevels?: readonly ThinkingLevel[];
  readonly contextWindow: number;
  /** The most tokens of one answer. */
  readonly maxTokens: number;
  readonly compat?: ModelCompat;
}

const USUAL_LEVELS: readonly ThinkingLevel[] = ["off", "low", "medium", "high"];

export function supportedThinkingLevels({ reasoning, thinkingLevels }: Model): readonly ThinkingLevel[] {
  return reasoning ? (thinkingLevels ?? USUAL_LEVELS) : ["off"];
}

/** The level if the model reasons and offers it. */
export function offeredLevel(model: Model, level: ThinkingLevel | undefined): ThinkingLevel | undefined {
  return model.reasoning ? supportedThinkingLevels(model).find((offered) => offered === level) : undefined;
}
