import type { Model, ThinkingLevel } from "@quorvane-ai/kiv-llm-client";

/** What choosers show of a model of the multi-provider client. */
export interface ClientModelFacts {
  id: string;
  name: string;
  vision: boolean;
  /** Only for a model that reasons, and never empty. */
  efforts?: ThinkingLevel[];
  context_window?: number;
}

export function clientModelFacts(model: Model, levels: readonly ThinkingLevel[]): ClientModelFacts {
  const efforts = model.reasoning ? levels.filter((level) => level !== "off") : [];
  return {
    id: model.id,
    name: model.name,
    vision: model.input.includes("image"),
    ...(efforts.length > 0 && { efforts }),
    ...(model.contextWindow > 0 && { context_window: model.contextWindow }),
  };
}
