/*
 * Combines a catalogue entry, where there is one, with the connection's defaults into the
 * description of a model. The lookup by id is shared with the image preparation, which needs the
 * entry itself. The reasoning efforts come from the connection's defaults and not from the entry,
 * so two models on one connection offer the same efforts.
 */
import { ReasoningEffortId } from "@quorvane-ai/kiv-brand";
import type { ModelInfo, ReasoningEffort } from "@quorvane-ai/kiv-llm";
import type { CatalogueModel } from "./catalogue.ts";
import type { ConnectionOptions } from "./connection.ts";

const OFF: ReasoningEffort = { id: ReasoningEffortId("off"), name: "Off" };
const LOW: ReasoningEffort = { id: ReasoningEffortId("low"), name: "Low" };
const HIGH: ReasoningEffort = { id: ReasoningEffortId("high"), name: "High" };
const MAX: ReasoningEffort = { id: ReasoningEffortId("max"), name: "Max" };

/** A model that the catalogue doesn't have can still be called: it takes text, within the connection's limits. */
export function modelInfo(connection: ConnectionOptions, provider: string, model: string): ModelInfo {
  const entry = catalogueModel(connection, model);
  return {
    provider,
    id: model,
    name: entry?.name ?? model,
    inputModalities: entry?.inputModalities ?? ["text"],
    context: { contextWindow: entry?.contextWindow ?? connection.defaultContextWindow },
    defaultMaxTokens: entry?.maxTokens ?? connection.maxTokens,
    reasoning: reasoningOf(connection),
    ...(entry?.systemPromptUpdate !== undefined && { systemPromptUpdate: entry.systemPromptUpdate }),
    ...(entry?.toolUpdate !== undefined && { toolUpdate: entry.toolUpdate }),
  };
}

/**
 * The id has to match exactly. Of two entries with the same id, the first one counts.
 */
export function catalogueModel(connection: ConnectionOptions, model: string): CatalogueModel | undefined {
  return connection.models.find((entry) => entry.id === model);
}

function reasoningOf({ defaults }: ConnectionOptions): ModelInfo["reasoning"] {
  if (defaults.thinking === "disabled") return { efforts: [OFF], defaultEffort: OFF.id };
  const efforts = [OFF, LOW, HIGH, MAX];
  // An effort of "low" makes `LOW` the default. One that is absent or not in the list falls back
  // to `HIGH`.
  const chosen = efforts.find((effort) => effort.id === defaults.reasoningEffort) ?? HIGH;
  return { efforts, defaultEffort: chosen.id };
}
