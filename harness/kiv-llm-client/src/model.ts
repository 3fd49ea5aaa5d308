export type ProtocolId = "anthropic-messages" | "openai-responses" | "openai-codex-responses";

export type ThinkingLevel = "off" | "minimal" | "low" | "medium" | "high" | "xhigh" | "max";

/** Where a model departs from what its protocol does by default. */
export interface ModelCompat {
  /** It takes an effort and decides by itself how long to think, instead of a budget of tokens. */
  readonly adaptiveThinking?: boolean;
  /** By default true. */
  readonly supportsTemperature?: boolean;
}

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
