import type { ReasoningEffortId } from "@quorvane-ai/kiv-brand";

export type InputModality = "text" | "image";

export interface ReasoningEffort {
  readonly id: ReasoningEffortId;
  readonly name: string;
}

/** What an adapter knows about one model of a route. */
export interface ModelInfo {
  readonly provider: string;
  readonly id: string;
  readonly name: string;
  readonly inputModalities?: readonly InputModality[];
  readonly context?: { readonly contextWindow: number };
  /** The cap on output tokens of a call that sets none. */
  readonly defaultMaxTokens?: number;
  /** Absent: the model accepts no reasoning effort at all. */
  readonly reasoning?: {
    readonly efforts: readonly ReasoningEffort[];
    readonly defaultEffort?: ReasoningEffortId;
  };
  /** Absent: the model takes system text only at the start of the conversation. */
  readonly systemPromptUpdate?: "in-history";
  /** Absent: the model takes tool declarations only at the start of the conversation. */
  readonly toolUpdate?: "in-history" | "addition-only";
}
