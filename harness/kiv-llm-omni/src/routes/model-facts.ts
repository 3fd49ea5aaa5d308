/*
 * Turns a model and the settings of its route into the facts that the harness is told about it,
 * and a requested effort into a level of that model. Both the listed efforts and the check of a
 * request draw on the same catalog lookup, so whatever is listed is also accepted.
 */
import { ReasoningEffortId } from "@quorvane-ai/kiv-brand";
import { LlmError, type ModelInfo } from "@quorvane-ai/kiv-llm";
import type { Model, ThinkingLevel } from "@quorvane-ai/kiv-llm-client";
import { catalog } from "../client.ts";
import type { ProviderSettings } from "../config.ts";

export function listedFacts({ provider, id, name, input }: Model): ModelInfo {
  return { provider, id, name, inputModalities: [...input] };
}

export function modelFacts(model: Model, settings: ProviderSettings): ModelInfo {
  // Looks in the settings and not at the model, whose own maxTokens may come from the catalog or a
  // fallback. A limit that nobody configured is thus not reported as a default.
  const defaultMaxTokens = settings.models?.find(({ id }) => id === model.id)?.maxTokens;
  return {
    ...listedFacts(model),
    context: { contextWindow: model.contextWindow },
    ...(defaultMaxTokens && { defaultMaxTokens }),
    ...(model.reasoning && { reasoning: reasoningFacts(model, settings) }),
    ...conversationUpdates(model),
  };
}

export function resolveReasoningLevel(model: Model, effort: string | undefined): ThinkingLevel | undefined {
  if (effort === undefined) return undefined;
  // An effort that the model lacks is an error; no nearby level is put in its place.
  const level = levelsOf(model).find((supported) => supported === effort);
  if (level !== undefined) return level;
  throw new LlmError(
    `omni provider "${model.provider}" model "${model.id}" does not support reasoning effort "${effort}"`,
    "UNSUPPORTED_REASONING_EFFORT",
  );
}

function reasoningFacts(model: Model, { reasoning }: ProviderSettings): ModelInfo["reasoning"] {
  // A level "low" is shown as "Low". The route's reasoning becomes the default only for models
  // that have that level.
  const levels = levelsOf(model);
  return {
    efforts: levels.map((level) => ({
      id: ReasoningEffortId(level),
      name: level.charAt(0).toUpperCase() + level.slice(1),
    })),
    ...(reasoning && levels.includes(reasoning) && { defaultEffort: ReasoningEffortId(reasoning) }),
  };
}

function levelsOf(model: Model): readonly ThinkingLevel[] {
  return catalog().supportedThinkingLevels(model);
}

/** A model's switches are those of its own protocol only, so the switch alone tells what the wire can do. */
function conversationUpdates({ compat = {} }: Model): Pick<ModelInfo, "systemPromptUpdate" | "toolUpdate"> {
  // Without system messages in mid-conversation no tool update is reported either, whatever the
  // tool switches say.
  if (compat.supportsMidConvoSystemMessages !== true) return {};
  const systemPromptUpdate = "in-history";
  if (compat.supportsMidConvoToolChanges) return { systemPromptUpdate, toolUpdate: "in-history" };
  const takesAdditions =
    compat.supportsMidConvoToolAdditions || compat.supportsAdditionalTools || compat.supportsToolSearch;
  return { systemPromptUpdate, ...(takesAdditions && { toolUpdate: "addition-only" }) };
}
