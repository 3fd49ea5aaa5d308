import { type FinishReason, LlmError, type StreamChunk, type TokenUsage } from "@quorvane-ai/kiv-llm";
import { type ErrorSanitizer, WireCallIds } from "@quorvane-ai/kiv-llm/wire";
import { deadline } from "@quorvane-ai/kiv-util-timeout";
import { isCount, isJsonObject, type JsonObject, type JsonValue, waitFor } from "@quorvane-ai/kiv-util-values";
import { malformed, parseSse, record, text } from "./event-stream.ts";
import { jsonText } from "./json-text.ts";
import { streamedError } from "./provider-error.ts";
import { replayStateOf } from "./replay-state.ts";
import { closingChunks, deltaChunk, openingChunks, startBlock, type StreamBlock } from "./stream-block.ts";

type UsageRecord = {
  -readonly [Count in "inputTokens" | "outputTokens" | "cacheReadTokens" | "cacheWriteTokens"]: number;
};

/** An answer as far as it has been read. */
interface Answer {
  readonly model: string;
  readonly blocks: StreamBlock[];
  /** The blocks by the number that the API gives them. */
  readonly byNumber: Map<JsonValue | undefined, StreamBlock>;
  /** Calls run side by side and their results come in any order: each needs an id of its own. */
  readonly callIds: WireCallIds;
  readonly usage: UsageRecord;
  reason: FinishReason | undefined;
  isComplete: boolean;
}

const DRAIN_TIMEOUT_MS = 250;
const COUNTS = [
  ["inputTokens", "input_tokens"],
  ["outputTokens", "output_tokens"],
  ["cacheReadTokens", "cache_read_input_tokens"],
  ["cacheWriteTokens", "cache_creation_input_tokens"],
] as const;

/** Turns the event stream of an answer into its chunks, as many at a time as have arrived. */
export async function* answerChunks(
  body: ReadableStream<Uint8Array>,
  model: string,
  sanitizer: ErrorSanitizer,
  activity: () => void,
): AsyncGenerator<Iterable<StreamChunk>, void, undefined> {
  const usage = { inputTokens: 0, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0 };
  const answer: Answer = {
    model,
    blocks: [],
    byNumber: new Map(),
    callIds: new WireCallIds(),
    usage,
    reason: undefined,
    isComplete: false,
  };
  const arriving = parseSse(body, activity);
  for await (const events of arriving) {
    yield withSanitizedFaults(chunksOf(events, answer, sanitizer), sanitizer);
    if (!answer.isComplete) continue;
    await readToEnd(arriving);
    yield finalChunks(answer);
    return;
  }
  // What came may look like a whole answer, but the connection was cut.
  throw new LlmError("Quorvane Messages stream ended before the answer was complete", "TRANSPORT");
}

/** An error about a faulty event quotes it, and so does the JSON parser's, which is therefore no cause of it. */
function* withSanitizedFaults(chunks: Iterable<StreamChunk>, sanitizer: ErrorSanitizer): Iterable<StreamChunk> {
  try {
    yield* chunks;
  } catch (error) {
    const quotes = error instanceof LlmError && ["MALFORMED_RESPONSE", "UNSUPPORTED_CONTENT"].includes(error.code);
    throw quotes ? new LlmError(sanitizer.sanitize(error.message), error.code) : error;
  }
}

function* chunksOf(
  events: Iterable<JsonObject>,
  answer: Answer,
  sanitizer: ErrorSanitizer,
): Generator<StreamChunk, void, undefined> {
  for (const event of events) {
    switch (event.type) {
      case "content_block_delta": {
        const chunk = deltaChunk(openBlock(answer, event), record(event.delta, "delta"));
        if (chunk !== undefined) yield chunk;
        break;
      }
      case "content_block_start": {
        const block = startBlock(event, answer.blocks.length, answer.callIds);
        answer.blocks.push(block);
        answer.byNumber.set(event.index, block);
        yield* openingChunks(block);
        break;
      }
      case "content_block_stop":
        yield* closingChunks(openBlock(answer, event));
        break;
      case "message_start":
        updateUsage(answer.usage, record(event.message, "message").usage);
        break;
      case "message_delta": {
        const delta = record(event.delta, "delta");
        updateUsage(answer.usage, event.usage);
        if (delta.stop_reason === "refusal") throw refusal(delta.stop_details, sanitizer);
        if (delta.stop_reason != null) answer.reason = stopReason(delta.stop_reason);
        break;
      }
      case "message_stop":
        answer.isComplete = true;
        return;
      case "error":
        throw streamedError(event, sanitizer);
      default:
      // Pings, and what the API may add one day.
    }
  }
}

/** A connection that was read to its end can serve the next call. But nobody waits long for that. */
async function readToEnd(arriving: AsyncIterator<unknown>): Promise<void> {
  using limit = deadline(undefined, DRAIN_TIMEOUT_MS, "DRAIN_TIMEOUT");
  await waitFor(arriving.next(), limit.signal).catch(() => undefined);
}

function openBlock({ byNumber }: Answer, { index }: JsonObject): StreamBlock {
  const block = byNumber.get(index);
  if (block !== undefined && !block.closed) return block;
  throw malformed(`Quorvane Messages SSE: no open block ${jsonText(index)}`);
}

function* finalChunks(answer: Answer): Generator<StreamChunk, void, undefined> {
  const { model, blocks, usage, reason } = answer;
  if (reason === undefined) throw malformed("Quorvane Messages SSE: the answer has no stop reason");
  yield { type: "usage", usage: { ...usage } satisfies TokenUsage };
  const replayState = replayStateOf(
    model,
    blocks.map((block) => block.replay),
  );
  yield { type: "finish", reason, replayState };
}

/** Counts that the API doesn't repeat stay as they are. */
export function updateUsage(usage: UsageRecord, wire: JsonValue | undefined): void {
  if (wire == null) return;
  const counts = record(wire, "usage");
  for (const [member, wireMember] of COUNTS) {
    const value = counts[wireMember];
    if (value == null) continue;
    if (!isCount(value)) throw malformed(`Quorvane Messages SSE: invalid ${wireMember}`);
    usage[member] = value;
  }
}

export function stopReason(wire: JsonValue): FinishReason {
  if (wire === "end_turn" || wire === "stop_sequence") return { kind: "stop" };
  if (wire === "tool_use") return { kind: "tool-calls" };
  if (wire === "max_tokens") return { kind: "max-tokens" };
  throw malformed(`Quorvane Messages SSE: unsupported stop reason ${text(wire, "stop_reason")}`);
}

export function refusal(details: JsonValue | undefined, sanitizer: ErrorSanitizer): LlmError {
  const explanation = isJsonObject(details) ? details.explanation : undefined;
  const suffix = typeof explanation === "string" && explanation !== "" ? `: ${sanitizer.sanitize(explanation)}` : "";
  return new LlmError(`Quorvane refused to answer under its content safety review${suffix}`, "CONTENT_REFUSED");
}
