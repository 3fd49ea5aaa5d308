/*
 * Turns the client's answer events into the runtime's stream chunks. The translator takes events
 * batch by batch and keeps the ids of tool calls between batches, because a delta names its block
 * by index and not by id. Once the answer is done, its token counts, finish reason and replay
 * state close the stream.
 */
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { type ContentBlock, type FinishReason, LlmError, type StreamChunk } from "@quorvane-ai/kiv-llm";
import type { Answer, AnswerBlock, AnswerEvent, StopReason } from "@quorvane-ai/kiv-llm-client";
import { replayStateOf } from "./assistant-history.ts";

const FINISH_REASONS: Readonly<Record<StopReason, FinishReason>> = {
  stop: { kind: "stop" },
  "tool-use": { kind: "tool-calls" },
  length: { kind: "max-tokens" },
  refusal: { kind: "error", failure: new LlmError("the model declined to answer", "CONTENT_REFUSED").failure },
};

/** Translates the events of one answer, batch by batch. `prefixDigest` is recorded with the answer. */
export function chunkTranslator(prefixDigest: string | undefined): (events: readonly AnswerEvent[]) => StreamChunk[] {
  // Outlives a single batch, since a tool call may start in one and get its arguments in another.
  // A translator must serve one answer: ids left from an earlier one would turn text deltas at the
  // same index into tool-call deltas.
  const callIds = new Map<number, ToolCallId>();
  return (events) => {
    const chunks: StreamChunk[] = [];
    for (const event of events) {
      if (event.type === "delta") chunks.push(deltaOf(event, callIds.get(event.index)));
      else if (event.type === "done") chunks.push(...closingChunks(event.answer, prefixDigest));
      else if (event.type === "block-end") chunks.push({ ...event, type: "block-end", block: contentOf(event.block) });
      else {
        const { index } = event;
        const block = contentOf(event.block);
        chunks.push({ type: "block-start", index, blockType: block.type });
        if (block.type !== "tool-call") continue;
        callIds.set(index, block.id);
        // The name goes out here with empty arguments. The deltas that follow carry the id and a
        // piece of the arguments, without the name.
        chunks.push({ type: "tool-call-delta", index, id: block.id, name: block.name, argumentsDelta: "" });
      }
    }
    return chunks;
  };
}

function deltaOf(
  { index, of, text }: Extract<AnswerEvent, { type: "delta" }>,
  id: ToolCallId | undefined,
): StreamChunk {
  if (id !== undefined) return { type: "tool-call-delta", index, id, argumentsDelta: text };
  return { type: of === "thinking" ? "reasoning-delta" : "text-delta", index, text };
}

function contentOf(block: AnswerBlock): ContentBlock {
  if (block.type === "text") return { type: "text", text: block.text };
  if (block.type === "thinking") return { type: "reasoning", text: block.thinking };
  return { type: "tool-call", id: ToolCallId(block.id), name: block.name, arguments: block.arguments };
}

function closingChunks({ message, usage, stopReason }: Answer, prefixDigest: string | undefined): StreamChunk[] {
  const { input, output, cacheRead, cacheWrite } = usage;
  // Cached tokens count on top of the input: 10 input, 5 output, 100 read and 0 written make a
  // total of 115, with cacheReadTokens at 100 and cacheWriteTokens left out.
  const counts = {
    inputTokens: input,
    outputTokens: output,
    totalTokens: input + output + cacheRead + cacheWrite,
    ...(cacheRead > 0 && { cacheReadTokens: cacheRead }),
    ...(cacheWrite > 0 && { cacheWriteTokens: cacheWrite }),
  };
  return [
    { type: "usage", usage: counts },
    { type: "finish", reason: FINISH_REASONS[stopReason], replayState: replayStateOf(message, prefixDigest) },
  ];
}
