import {
  BlockAssembler,
  type CallOptions,
  type ContentBlock,
  createMessage,
  type FinishReason,
  normalizeLlmFailure,
  type StreamChunk,
  StreamWriter,
} from "@quorvane-ai/kiv-llm";
import type { Step } from "./running-turn.ts";

export interface ReceivedAnswer {
  readonly content: readonly ContentBlock[];
  readonly finish: FinishReason;
}

/** Sends a request, shows the answer to everybody as it comes, and records it, whole or failed. */
export async function receiveAnswer(step: Step, request: CallOptions): Promise<ReceivedAnswer> {
  const { ctx, dispatch } = step.turn;
  const assembler = new BlockAssembler();
  const writer = new StreamWriter();
  dispatch.emit("agent/assistant-stream", { frame: { type: "start" } });
  const finish = await follow(ctx.llm.stream(request), (chunk) => {
    // A chunk that doesn't fit must not get into the record: the log could not be opened again.
    assembler.push(chunk);
    writer.push(Date.now(), chunk);
    dispatch.emit("agent/assistant-stream", { frame: { type: "chunk", chunk } });
  });
  dispatch.emit("agent/assistant-stream", { frame: { type: "end" } });
  return { content: settle(step, request, finish, assembler, writer), finish };
}

async function follow(chunks: AsyncIterable<StreamChunk>, take: (chunk: StreamChunk) => void): Promise<FinishReason> {
  try {
    for await (const chunk of chunks) {
      take(chunk);
      if (chunk.type === "finish") return chunk.reason;
    }
  } catch (error) {
    return { kind: "error", failure: normalizeLlmFailure(error) };
  }
  return { kind: "error", failure: { message: "the model's answer has no end", code: "MALFORMED_RESPONSE" } };
}

/** Puts the end of a model call into the log. Only what the model has really said becomes part of the conversation. */
function settle(
  { turn, position }: Step,
  { provider, model }: CallOptions,
  finish: FinishReason,
  assembler: BlockAssembler,
  { records: stream }: StreamWriter,
): readonly ContentBlock[] {
  const { session } = turn.agent;
  const isInterrupted = turn.signal.aborted && finish.kind === "aborted";
  const isFailed = finish.kind === "error" || finish.kind === "aborted";
  const content = isInterrupted ? assembler.interruptedBlocks() : assembler.blocks();
  if (isFailed && (!isInterrupted || content.length === 0)) {
    session.append("assistant/attempt", { ...position, stream });
    return [];
  }
  const { replayState, usage } = assembler;
  const source = { kind: "model", provider, model, ...(replayState !== undefined && { replayState }) };
  const message = createMessage({ role: "assistant", content, source });
  session.append(
    "assistant/message",
    { ...position, stream, message, ...(usage && { usage }), ...(isInterrupted && { interrupted: true }) },
    { surfaceOp: "append" },
  );
  return content;
}
