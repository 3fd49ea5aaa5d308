import type { ProtocolId } from "./model.ts";

/** Where a model departs from what its protocol does by default. A switch is off unless it says otherwise. */
export interface ModelCompat {
  /** It takes an effort and decides by itself how long to think, instead of a budget of tokens. */
  readonly adaptiveThinking?: boolean;
  /** By default true. */
  readonly supportsTemperature?: boolean;
  /** Without it a system message in the history goes as a reminder in a user message. */
  readonly supportsMidConvoSystemMessages?: boolean;
  /** A system message can add and remove tools. */
  readonly supportsMidConvoToolChanges?: boolean;
  /** A system message can bring tools. */
  readonly supportsMidConvoToolAdditions?: boolean;
  /** Tools can join in an `additional_tools` item. */
  readonly supportsAdditionalTools?: boolean;
  /** Tools can join as the result of a tool search. */
  readonly supportsToolSearch?: boolean;
  /** By default "max_completion_tokens" for OpenAI's reasoning models, and "max_tokens" for all others. */
  readonly maxTokensField?: "max_tokens" | "max_completion_tokens";
  /** Instructions go under the role "developer". By default true for OpenAI's reasoning models. */
  readonly supportsDeveloperRole?: boolean;
  /** It takes `stream_options`. By default true. */
  readonly supportsUsageInStreaming?: boolean;
  /** The member that asks for thinking. By default "reasoning_effort". */
  readonly thinkingFormat?: "reasoning_effort" | "thinking" | "enable_thinking";
  /** It refuses an earlier answer without `reasoning_content`. */
  readonly requiresReasoningContent?: boolean;
  /** It takes OpenAI's members for the prompt cache beyond those that every endpoint of the protocol knows. */
  readonly supportsCacheOptions?: boolean;
}

export type CompatSwitch = keyof ModelCompat;

/** The switches that a protocol reads. "offer": a person may set it. "catalog": only the catalog does. */
export type CompatGate = Readonly<Partial<Record<CompatSwitch, "offer" | "catalog">>>;

const RESPONSES_GATE: CompatGate = {
  supportsMidConvoSystemMessages: "offer",
  supportsAdditionalTools: "offer",
  supportsToolSearch: "offer",
};

export const COMPAT_GATES: Readonly<Record<ProtocolId, CompatGate>> = {
  "anthropic-messages": {
    adaptiveThinking: "offer",
    supportsTemperature: "offer",
    supportsMidConvoSystemMessages: "offer",
    supportsMidConvoToolChanges: "offer",
  },
  "openai-completions": {
    supportsTemperature: "offer",
    supportsMidConvoSystemMessages: "offer",
    supportsMidConvoToolAdditions: "offer",
    maxTokensField: "offer",
    supportsDeveloperRole: "offer",
    supportsUsageInStreaming: "offer",
    thinkingFormat: "offer",
    requiresReasoningContent: "offer",
    supportsCacheOptions: "catalog",
  },
  "openai-responses": { ...RESPONSES_GATE, supportsTemperature: "offer", supportsCacheOptions: "catalog" },
  "azure-openai-responses": { ...RESPONSES_GATE, supportsTemperature: "offer" },
  "openai-codex-responses": RESPONSES_GATE,
  "google-generative-ai": { adaptiveThinking: "offer", supportsTemperature: "offer" },
};

/** The values of the switches that aren't booleans. */
export const COMPAT_CHOICES = {
  maxTokensField: ["max_tokens", "max_completion_tokens"],
  thinkingFormat: ["reasoning_effort", "thinking", "enable_thinking"],
} as const satisfies { [Name in CompatSwitch]?: readonly ModelCompat[Name][] };
