import type { ReasoningEffort, ThinkingLevel } from "@plenvaro/contracts/runs";
import type { SourceInput } from "./model-inputs.ts";

export type VisionStatus = "yes" | "no" | "unknown";

export interface ThinkingOptions {
  options: { level: ThinkingLevel; effort: ReasoningEffort }[];
  default: ReasoningEffort;
  /** The model only knows thinking on and off. */
  toggle?: true;
}

export interface ModelChoice {
  /** The source's id and the model, with a slash between them. */
  id: string;
  label: string;
  official: boolean;
  vision: VisionStatus;
  group: "plenvaro" | "subscription" | "own";
  vendor?: string;
  price?: { kind: "subscription" | "own_key" };
  thinking?: ThinkingOptions;
  context_window?: number;
}

export interface ModelsPort {
  saveSource(id: string, input: SourceInput): unknown;
}
