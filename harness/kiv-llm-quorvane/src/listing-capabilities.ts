/*
 * Decides from a model's listing row whether the harness can use the model, and collects the facts
 * if so. The checks in `capabilitiesOf` run in a fixed order, and the first that fails supplies
 * the reason. Optional facts that the row doesn't declare stay absent, which lets a consumer tell
 * "not said" from a value.
 */
import type { InputModality } from "@quorvane-ai/kiv-llm";
import { isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";

/** What can be done with a model that speaks the harness's language. */
export interface ModelFacts {
  /** Those that the harness can send. */
  readonly inputModalities: readonly InputModality[];
  readonly contextWindow?: number;
  readonly maxOutputTokens?: number;
  readonly systemPromptUpdate?: "leading-only" | "in-history";
  readonly toolUpdate?: "leading-only" | "in-history" | "addition-only";
}

export type Capabilities =
  | { readonly usable: true; readonly facts: ModelFacts }
  | { readonly usable: false; readonly reason: string };

const SENDABLE = ["text", "image"] as const;

export function capabilitiesOf(row: JsonObject): Capabilities {
  const apis = row.api_capabilities;
  const messages = isJsonObject(apis) ? apis.anthropic_messages : undefined;
  if (!isJsonObject(messages)) return unusable("declares no api_capabilities.anthropic_messages");
  if (!modalities(row.output_modalities).includes("text")) return unusable("declares no text output");
  const inputs = modalities(row.input_modalities);
  // Filtering the sendable list, not the row's, fixes the order and drops duplicates and unknown
  // names: ["audio", "image", "text", "image"] gives ["text", "image"].
  const inputModalities = SENDABLE.filter((modality) => inputs.includes(modality));
  if (inputModalities.length === 0) return unusable("declares no input modality this client supports");

  const { context_window: contextWindow, max_output_tokens: maxOutputTokens } = row;
  // A missing limit is accepted, but a null, 0 or 1.5 makes the whole model unusable.
  if (!isTokenLimit(contextWindow) || !isTokenLimit(maxOutputTokens)) {
    return unusable("declares an invalid context_window or max_output_tokens");
  }
  // An unknown mode is treated as undeclared. Unlike a bad token limit, it doesn't cost the model
  // its usability.
  const systemPromptUpdate = oneOf(["leading-only", "in-history"] as const, messages.system_prompt_update);
  const toolUpdate = oneOf(["leading-only", "in-history", "addition-only"] as const, messages.tool_update);
  return {
    usable: true,
    facts: {
      inputModalities,
      ...(contextWindow !== undefined && { contextWindow }),
      ...(maxOutputTokens !== undefined && { maxOutputTokens }),
      ...(systemPromptUpdate !== undefined && { systemPromptUpdate }),
      ...(toolUpdate !== undefined && { toolUpdate }),
    },
  };
}

function modalities(value: JsonValue | undefined): readonly JsonValue[] {
  // A row that doesn't mention modalities counts as text only. A value that is there but is no
  // array, null included, gives an empty list and so makes the model unusable.
  if (value === undefined) return ["text"];
  return Array.isArray(value) ? value : [];
}

function isTokenLimit(value: JsonValue | undefined): value is number | undefined {
  // Undefined passes on purpose, and the type guard says so, which is why the caller still tests
  // for it before copying a limit.
  return value === undefined || (Number.isSafeInteger(value) && Number(value) > 0);
}

function oneOf<const Choice extends string>(
  choices: readonly Choice[],
  value: JsonValue | undefined,
): Choice | undefined {
  return choices.find((choice) => choice === value);
}

function unusable(reason: string): Capabilities {
  return { usable: false, reason };
}
