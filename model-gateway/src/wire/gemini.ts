/*
 * Asks Gemini for one answer and reduces it to base64 images, joined text and token usage.
 * generateContent builds the address and key header, sends the request through fetchJson, and
 * checks for a refusal before mediaOf reads the content. mediaOf first brings every answer form to
 * one flat list of items, then picks images and text from it by type.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type { TokenUsage } from "../call.ts";
import { CONTENT_REFUSED, ProviderError } from "../errors.ts";
import { objectOf, objectsOf, stringOf, tokensOf } from "./answer-fields.ts";
import { type EndpointOptions, fetchJson } from "./endpoint.ts";

/**
 * Matches anywhere in the finish reason, so IMAGE_SAFETY counts as well.
 */
const REFUSALS = /SAFETY|PROHIBITED|BLOCKLIST|RECITATION|SPII/;

export interface GeminiEndpoint extends Pick<EndpointOptions, "fetch" | "silenceMs"> {
  /** The source's base URL. That of Google's OpenAI-compatible API will do. */
  baseUrl: string;
  apiKey: () => string | Promise<string>;
}

export interface GeminiMedia {
  images: { mime: string; data: string }[];
  text: string;
}

/** Google's own call for one answer. A blocked prompt or answer comes with status 200, and fails here as a refusal. */
export async function generateContent(
  { baseUrl, apiKey, ...transport }: GeminiEndpoint,
  model: string,
  body: JsonObject,
  signal?: AbortSignal,
): Promise<GeminiMedia & { usage: TokenUsage }> {
  // The base loses a tail such as /v1beta/openai/, because the path below brings its own version.
  // As an auth header the key is among the values that callEndpoint masks in errors.
  const endpoint: EndpointOptions = {
    ...transport,
    baseUrl: baseUrl.trim().replace(/(?:\/v1(?:beta)?)?(?:\/openai)?\/?$/, ""),
    authHeaders: async () => ({ "x-goog-api-key": await apiKey() }),
  };
  // "models/x" and "x" lead to the same path. Left in place, the slash would be percent-encoded.
  const path = `/v1beta/models/${encodeURIComponent(model.replace(/^models\//, ""))}:generateContent`;
  const answer = await fetchJson(endpoint, { path, body, signal });

  const counts = objectOf(answer.usageMetadata);
  // Thinking counts as output: 200 candidate and 300 thought tokens give 500. Read before the
  // refusal check, so that the error can carry it.
  const usage = {
    input_tokens: tokensOf(counts.promptTokenCount),
    output_tokens: tokensOf(counts.candidatesTokenCount) + tokensOf(counts.thoughtsTokenCount),
    cached_tokens: tokensOf(counts.cachedContentTokenCount),
  };
  const finish = stringOf(objectsOf(answer.candidates)[0]?.finishReason);
  // A blocked prompt may bring no candidate, which leaves `finish` empty and lets blockReason
  // decide. MAX_TOKENS is no refusal, and what was written is returned.
  const refusal = REFUSALS.test(finish) ? finish : stringOf(objectOf(answer.promptFeedback).blockReason);
  if (refusal) throw new ProviderError(`the model refused to answer: ${refusal}`, { code: CONTENT_REFUSED, usage });
  return { ...mediaOf(answer), usage };
}

/** The pictures, in base64, and the text of an answer in any of the forms that Gemini's APIs give. */
export function mediaOf(answer: JsonObject): GeminiMedia {
  const steps = objectsOf(answer.steps).filter(({ type }) => type === undefined || type === "model_output");
  const parts = objectsOf(answer.candidates).flatMap(({ content }) => objectsOf(objectOf(content).parts));
  // An absent output_image becomes an image item without data, which the filter below drops.
  const items = [
    ...steps.flatMap(({ content }) => objectsOf(content)),
    ...objectsOf(answer.outputs),
    imageItem(answer.output_image),
    ...parts.map(partItem),
  ];
  // An item without a type passes as an image if it has data.
  const images = items
    .filter(({ type, data }) => (type === undefined || type === "image") && stringOf(data))
    .map(({ mime_type, mimeType, data }) => ({
      mime: stringOf(mime_type ?? mimeType) || "image/png",
      data: stringOf(data),
    }));
  const texts = items.filter(({ type }) => type === "text").map(({ text }) => stringOf(text));
  return { images, text: texts.join(" ").trim() };
}

function partItem({ inlineData, inline_data, text }: JsonObject): JsonObject {
  const inline = inlineData ?? inline_data;
  return inline ? imageItem(inline) : { type: "text", text };
}

/**
 * The type comes last, so it overrides one in the fields.
 */
function imageItem(fields: unknown): JsonObject {
  return { ...objectOf(fields), type: "image" };
}
