/*
 * Shared pieces of the OpenAI wires: cache fields for requests, and token counts and errors read
 * from streams. The field helpers return an empty object when nothing applies, so callers can
 * spread the result into a body.
 */
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";
import type { Usage } from "../answer.ts";
import { errorLine } from "../http.ts";
import { countOf, objectOf, textOf } from "../json-members.ts";
import type { Model } from "../model.ts";
import type { CallOptions, StreamedFailure } from "../protocol.ts";

const LONGEST_CACHE_KEY = 64;

export function cacheKeyField({ sessionId, cacheRetention }: CallOptions): JsonObject {
  return sessionId && cacheRetention !== "none" ? { prompt_cache_key: sessionId.slice(0, LONGEST_CACHE_KEY) } : {};
}

export function cacheRetentionField({ compat }: Model, { cacheRetention }: CallOptions): JsonObject {
  return compat?.supportsCacheOptions && cacheRetention === "long" ? { prompt_cache_retention: "24h" } : {};
}

/** These wires count what the cache read and wrote among the prompt's tokens. */
export function splitUsage(prompt: number, details: JsonValue | undefined, output: number): Usage {
  // Each count is held to what remains of the prompt, so the three parts add up to it. A prompt of
  // 100 with 80 read and 30 written gives cacheRead 80, cacheWrite 20 and input 0.
  const cacheRead = Math.min(countOf(objectOf(details).cached_tokens), prompt);
  const cacheWrite = Math.min(countOf(objectOf(details).cache_write_tokens), prompt - cacheRead);
  return { input: prompt - cacheRead - cacheWrite, output, cacheRead, cacheWrite };
}

/** An error object inside a stream. Proxies and Google give the status as its code. */
export function streamedFailure(error: JsonObject): StreamedFailure {
  const words = errorLine(error) || JSON.stringify(error);
  const status = countOf(error.code);
  if (status >= 400 && status < 600) return { status, words };
  // Limits are tested before invalid requests: type "invalid_request_error" with code
  // "rate_limit_exceeded" becomes 429, not 400.
  const kind = `${textOf(error.type)} ${textOf(error.code)}`;
  if (/rate_limit|too_many_requests|usage_limit|quota/.test(kind)) return { status: 429, words };
  return { status: /invalid|context_length|not_found/.test(kind) ? 400 : 500, words };
}
