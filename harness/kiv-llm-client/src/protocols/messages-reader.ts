/*
 * Translates the events of a streamed answer into calls on an AnswerDraft. The returned function
 * takes one event at a time and keeps two things between calls: the latest stop reason, and the
 * inputs of blocks by their index. A block is started, continued and ended under that index, so
 * events of interleaved blocks stay apart. The stop reason comes with message_delta but is held
 * until message_stop finishes the draft. An error event alone makes the function return a failure.
 */
import { isCount, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import type { AnswerDraft, Usage } from "../answer.ts";
import { errorLine } from "../http.ts";
import { objectOf, textOf } from "../json-members.ts";
import type { StreamedFailure } from "../protocol.ts";

/**
 * An error inside the stream comes as an event that names a type, so its status is derived from
 * that. A type not listed here counts as 500.
 */
const STATUS_BY_ERROR = new Map<JsonValue | undefined, number>([
  ["invalid_request_error", 400],
  ["authentication_error", 401],
  ["billing_error", 402],
  ["permission_error", 403],
  ["not_found_error", 404],
  ["request_too_large", 413],
  ["rate_limit_error", 429],
  ["overloaded_error", 529],
]);

/**
 * A stop reason that isn't listed, or a missing one, looks up as undefined, and the draft then
 * finishes without a reason.
 */
const CUT_SHORT = new Map<JsonValue | undefined, "length" | "refusal">([
  ["max_tokens", "length"],
  ["model_context_window_exceeded", "length"],
  ["refusal", "refusal"],
]);

export function messagesReader(draft: AnswerDraft): (event: JsonObject) => StreamedFailure | undefined {
  let stopReason: JsonValue | undefined;
  /** Some endpoints put a call's whole input into its first event. */
  const inputs = new Map<JsonValue | undefined, string>();
  return (event) => {
    const { type, index } = event;
    if (type === "content_block_delta") {
      continueBlock(draft, index, objectOf(event.delta));
    } else if (type === "content_block_start") {
      const block = objectOf(event.content_block);
      // An input of {} is kept too, as the string "{}". It waits here until the block's stop event
      // hands it to end.
      if (block.input !== undefined) inputs.set(index, JSON.stringify(block.input));
      startBlock(draft, index, block);
    } else if (type === "content_block_stop") {
      draft.end(index, inputs.get(index));
    } else if (type === "message_start") {
      draft.usage = updated(draft.usage, objectOf(objectOf(event.message).usage));
    } else if (type === "message_delta") {
      // Totals replace each other and are not summed: output 1 from message_start and 25 here
      // leave 25, not 26.
      draft.usage = updated(draft.usage, objectOf(event.usage));
      // A later message_delta whose stop_reason is null or absent must not erase one already seen.
      stopReason = objectOf(event.delta).stop_reason ?? stopReason;
    } else if (type === "message_stop") {
      draft.finish(CUT_SHORT.get(stopReason));
    } else if (type === "error") {
      const error = objectOf(event.error);
      return { status: STATUS_BY_ERROR.get(error.type) ?? 500, words: errorLine(error) };
    }
    return undefined;
  };
}

function startBlock(draft: AnswerDraft, key: unknown, block: JsonObject): void {
  if (block.type === "text") {
    draft.start(key, { type: "text", text: "" });
    draft.append(key, textOf(block.text));
  } else if (block.type === "thinking") {
    draft.start(key, { type: "thinking", thinking: "" });
    draft.append(key, textOf(block.thinking));
    draft.sign(key, textOf(block.signature));
  } else if (block.type === "redacted_thinking") {
    // The sealed data takes the signature's place. When the block is sent again, wireBlock in
    // messages.ts writes the signature back as data.
    draft.start(key, { type: "thinking", thinking: "", redacted: true });
    draft.sign(key, textOf(block.data));
  } else if (block.type === "tool_use") {
    draft.start(key, { type: "tool-call", id: textOf(block.id), name: textOf(block.name), arguments: "" });
  }
}

function continueBlock(draft: AnswerDraft, key: unknown, delta: JsonObject): void {
  // Text, thinking and tool arguments arrive under different names, and the first one present is
  // appended.
  if (delta.type === "signature_delta") draft.sign(key, textOf(delta.signature));
  else draft.append(key, textOf(delta.text ?? delta.thinking ?? delta.partial_json));
}

/** The counts are totals, and an event may give only some of them. */
function updated(known: Usage, usage: JsonObject): Usage {
  // With input 10 and output 1 known, an event that gives just output_tokens 25 results in input
  // 10 and output 25.
  const count = (value: JsonValue | undefined, otherwise: number): number => (isCount(value) ? value : otherwise);
  return {
    input: count(usage.input_tokens, known.input),
    output: count(usage.output_tokens, known.output),
    cacheRead: count(usage.cache_read_input_tokens, known.cacheRead),
    cacheWrite: count(usage.cache_creation_input_tokens, known.cacheWrite),
  };
}
