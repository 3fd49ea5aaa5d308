/*
 * Reads a JSON answer of the Messages wire into a gateway completion, and also extracts its usage
 * and error details. Usage is read first, so that a refusal or an answer without content can still
 * report its tokens. The content blocks are then sorted by type into text, tool calls and
 * thinking, and the thinking is also kept as replay data marked with this wire's kind and the
 * model.
 */
import type { JsonObject } from "@plenvaro/contracts";
import * as api from "@quorvane-ai/kiv-llm-quorvane/api";
import { isCount, isJsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import type { ProviderCompletion, TokenUsage } from "../../call.ts";
import { CONTENT_REFUSED, ProviderError } from "../../errors.ts";
import type { ThinkingBlock, ToolCall } from "../../wire/chat-message.ts";
import { QUORVANE_MESSAGES_KIND } from "./request.ts";

/** `detail` is the error's code, type and message in one line. Empty for an answer without an error. */
export function providerErrorDetail(answer: JsonObject): { message?: string; detail: string } {
  const body = answer as JsonValue;
  const message = api.providerErrorMessage(body);
  return { ...(message !== undefined && { message }), detail: api.providerErrorDetail(body) };
}

/** This wire counts what the cache read and wrote apart from the other input. */
export function usageFromResponse({ usage }: JsonObject): TokenUsage {
  // A missing usage object or a value that isn't a count gives 0, so the sums below never turn
  // into NaN.
  const count = (name: string): number => {
    const value = isJsonObject(usage) ? usage[name] : undefined;
    return isCount(value) ? value : 0;
  };
  // Counted both in the input total and on its own: 20 plain, 900 read and 80 written give 1000
  // input tokens, 900 of them cached.
  const cached = count("cache_read_input_tokens");
  return {
    input_tokens: count("input_tokens") + cached + count("cache_creation_input_tokens"),
    output_tokens: count("output_tokens"),
    cached_tokens: cached,
  };
}

/** `names` leads from wire names back to the tools' own. */
export function completionOf(
  answer: JsonObject,
  model: string,
  names: ReadonlyMap<string, string>,
  badArgumentsKey?: string,
): ProviderCompletion {
  const usage = usageFromResponse(answer);
  if (answer.stop_reason === "refusal") {
    throw new ProviderError("Quorvane refused to answer under its content safety review", {
      code: CONTENT_REFUSED,
      usage,
    });
  }
  if (!Array.isArray(answer.content)) throw new ProviderError("the provider's answer has no content", { usage });
  // Entries that aren't objects are dropped, which also makes the last block below the last
  // readable one.
  const content = answer.content.filter(isJsonObject);
  const ofType = (wanted: string): JsonObject[] => content.filter(({ type }) => type === wanted);
  // At the output cap, the call that was being written has only some of its input.
  const cutOff = answer.stop_reason === "max_tokens" ? content.at(-1) : undefined;
  // The comparison is by identity, so if the cap cut a text or thinking block, every tool call
  // stays.
  const calls = ofType("tool_use")
    .filter((block) => block !== cutOff)
    .map((block) => toolCallOf(block, names, badArgumentsKey));
  const blocks = ofType("thinking").map(thinkingOf);
  // Thinking may be empty while its block has a signature. The block is then still replayed, only
  // `reasoning` is left out.
  const reasoning = blocks.map(({ thinking }) => thinking).join("");
  return {
    text: ofType("text")
      .map(({ text }) => (typeof text === "string" ? text : ""))
      .join(""),
    usage,
    ...(calls.length > 0 && { tool_calls: calls }),
    ...(reasoning !== "" && { reasoning }),
    ...(blocks.length > 0 && { reasoning_replay: { kind: QUORVANE_MESSAGES_KIND, model, blocks } }),
  };
}

function toolCallOf({ id, name, input }: JsonObject, names: ReadonlyMap<string, string>, badKey?: string): ToolCall {
  if (typeof id !== "string" || typeof name !== "string") throw new ProviderError("a tool call has no id or no name");
  // Input that isn't an object is kept as JSON text under `badKey`: with the key "raw", [1,2]
  // becomes {"raw":"[1,2]"}. Without a key, or when the input is null or missing, the call gets
  // {}.
  const unread =
    badKey !== undefined && input !== undefined && input !== null ? { [badKey]: JSON.stringify(input) } : {};
  return { id, name: names.get(name) ?? name, input: isJsonObject(input) ? input : unread };
}

/**
 * The signature is kept beside the text because a replayed block carries it back.
 */
function thinkingOf({ thinking, signature }: JsonObject): ThinkingBlock {
  return {
    thinking: typeof thinking === "string" ? thinking : "",
    ...(typeof signature === "string" && { signature }),
  };
}
