/*
 * Reads the model listings of endpoints, whose field names differ, into one form. A body without
 * the expected container is an error that asks for the models by hand. Within a readable listing a
 * bad entry is merely skipped, and a limit that can't be read is left out.
 */
import { type DiscoveredModel, LlmError } from "@quorvane-ai/kiv-llm";
import { isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";

/** The models in the answer of an endpoint that lists them as OpenAI and Anthropic do, or by name in an object. */
export function readListing(body: unknown): DiscoveredModel[] {
  return entriesOf(objectOf(body)).flatMap(([key, entry]) => {
    // In an object of models the key is the id and wins over the entry's own; in an array there is
    // no key.
    const id = firstText(key, entry.id);
    if (id === undefined) return [];
    const limit = objectOf(entry.limit);
    return listedModel(
      id,
      firstText(entry.name, entry.display_name, entry.displayName),
      firstCount(
        entry.contextWindow,
        entry.context_window,
        entry.context_length,
        entry.max_input_tokens,
        limit.context,
      ),
      firstCount(
        entry.maxOutputTokens,
        entry.max_output_tokens,
        entry.maxTokens,
        entry.max_tokens,
        limit.output,
        objectOf(entry.top_provider).max_completion_tokens,
      ),
    );
  });
}

/** The models in Google's listing that can hold a conversation. */
export function readGeminiListing(body: unknown): DiscoveredModel[] {
  const { models } = objectOf(body);
  if (!Array.isArray(models)) throw unreadable('has no "models" array');
  return models.map(objectOf).flatMap((entry) => {
    const methods = entry.supportedGenerationMethods;
    // Just a list that lacks the method rules a model out. An entry that doesn't state its methods
    // is kept.
    if (Array.isArray(methods) && !methods.includes("generateContent")) return [];
    // "models/abc" becomes "abc", and a name with nothing after the prefix is dropped.
    const id = firstText(entry.name)?.replace(/^models\//, "");
    if (!id) return [];
    const { displayName, inputTokenLimit, outputTokenLimit } = entry;
    return listedModel(id, firstText(displayName), firstCount(inputTokenLimit), firstCount(outputTokenLimit));
  });
}

function entriesOf({ data, models }: JsonObject): [key: string | undefined, entry: JsonObject][] {
  if (Array.isArray(data)) return data.map((entry) => [undefined, objectOf(entry)]);
  if (!isJsonObject(models)) throw unreadable('has neither a "data" array nor a "models" object');
  // Entries that are no objects are dropped here, because their key would pass for an id. In the
  // array above they become empty objects, which have no id and fall out later.
  return Object.entries(models).flatMap(([key, entry]) => (isJsonObject(entry) ? [[key, entry]] : []));
}

function listedModel(id: string, name = id, contextWindow?: number, maxTokens?: number): DiscoveredModel {
  return { id, name, ...(contextWindow && { contextWindow }), ...(maxTokens && { maxTokens }) };
}

function objectOf(value: unknown): JsonObject {
  return isJsonObject(value) ? value : {};
}

function firstText(...values: unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === "string" && value !== "");
}

/**
 * The order of the arguments is their rank. From 0, "4096" and 8192 it takes 8192, as zero,
 * negative numbers, fractions and text don't count.
 */
function firstCount(...values: unknown[]): number | undefined {
  return values.find((value): value is number => Number.isSafeInteger(value) && Number(value) > 0);
}

function unreadable(fault: string): LlmError {
  const message = `the endpoint's model listing ${fault}; enter this provider's models by hand`;
  return new LlmError(message, "DISCOVERY_FAILED");
}
