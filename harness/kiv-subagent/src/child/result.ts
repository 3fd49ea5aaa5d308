import { type Agent, foldConsumedWork } from "@quorvane-ai/kiv-agent";
import { type ContentBlock, expandAssistantStream } from "@quorvane-ai/kiv-llm";
import type { SessionEvent } from "@quorvane-ai/kiv-session";
import type { StopReason, SubagentResult } from "../provider.ts";
import type { StructuredCapture } from "./structured-result.ts";

/** What a child has done since it was started or restored. */
export interface Epoch {
  readonly agent: Agent;
  readonly outputStart: number;
  /** The seq at which the agent reported an error that no end of a turn has followed. */
  readonly failureAt: number | undefined;
  readonly structured: StructuredCapture | undefined;
}

export function captureLocalResult({ agent, outputStart, failureAt, structured }: Epoch): SubagentResult {
  const events = agent.session.snapshotEvents(outputStart);
  const fold = new AssistantOutputFold();
  for (const event of events) fold.push(event);
  const output = fold.collect() ?? [];
  const stopReason = failureAt === undefined ? epochStopReason(events) : "error";
  if (structured?.captured !== undefined) return { output, stopReason, structured: structured.captured };
  // Who was asked for a structured result and submits none has failed.
  return { output, stopReason: structured && stopReason === "completed" ? "error" : stopReason };
}

export function epochStopReason(events: Iterable<SessionEvent>): StopReason {
  const { end, droppedUnrun } = foldConsumedWork(events);
  switch (end?.data.reason.kind) {
    case "max-tokens":
      return "max-tokens";
    case "aborted":
    case "interrupted":
      return "aborted";
    case "blocked":
      return "refusal";
    case "completed":
    case undefined:
      return droppedUnrun ? "aborted" : "completed";
    default:
      return "error";
  }
}

/** A child's last answer, or else whatever text it has streamed. */
export class AssistantOutputFold {
  private answer: readonly ContentBlock[] | undefined;
  private streamed = "";

  push(event: SessionEvent): void {
    if (event.type !== "assistant/message" && event.type !== "assistant/attempt") return;
    if (event.type === "assistant/message" && event.data.message.content.length > 0) {
      this.answer = event.data.message.content;
    }
    if (this.answer !== undefined) return;
    for (const { chunk } of expandAssistantStream(event.data.stream)) {
      if (chunk.type === "text-delta") this.pushText(chunk.text);
    }
  }

  pushText(text: string): void {
    this.streamed += text;
  }

  collect(): readonly ContentBlock[] | undefined {
    return this.answer ?? (this.streamed === "" ? undefined : [{ type: "text", text: this.streamed }]);
  }
}
