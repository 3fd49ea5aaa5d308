import { MessageId, type SessionSeq, type ToolCallId } from "@quorvane-ai/kiv-brand";
import type { SessionEvent, SessionEventOf } from "./event.ts";
import type { ToolFailure } from "./session-events.ts";

/** What cut a turn short: the end of a process, or the point at which a session was forked. */
export interface OpenTurnCause {
  readonly kind: "interrupted" | "forked";
}

const NOT_STARTED: ToolFailure = {
  name: "ToolNotStartedError",
  code: "TOOL_NOT_STARTED",
  message: "The tool call was interrupted before the Harness recorded it as started. Retry it if it is still needed.",
};

/** A call that had started may have sent the mail or made the edit. A model that is told to retry does it twice. */
const OUTCOME_UNKNOWN: ToolFailure = {
  name: "ToolOutcomeUnknownError",
  code: "TOOL_OUTCOME_UNKNOWN",
  message: "The tool call had started; its outcome is unknown. Check whether it took effect before repeating it.",
};

/** Follows the tool calls of a turn, to answer those that were left without a result. */
export class ToolCallRecovery {
  private readonly cause: OpenTurnCause;
  /** In the order of their request. A list, because a model may give several calls one id. */
  private unanswered: { readonly id: ToolCallId; wasStarted: boolean }[] = [];

  constructor(cause: OpenTurnCause) {
    this.cause = cause;
  }

  observe(event: SessionEvent): void {
    switch (event.type) {
      case "turn/start":
        this.unanswered = [];
        return;
      case "assistant/message":
        for (const block of event.data.message.content) {
          if (block.type === "tool-call") this.unanswered.push({ id: block.id, wasStarted: false });
        }
        return;
      case "tool/call": {
        const call = this.unanswered.find(({ id, wasStarted }) => id === event.data.callId && !wasStarted);
        if (call !== undefined) call.wasStarted = true;
        return;
      }
      case "tool/result": {
        const place = this.unanswered.findIndex(({ id }) => id === event.data.message.toolCallId);
        if (place >= 0) this.unanswered.splice(place, 1);
      }
    }
  }

  /** One result for each unanswered call. The first one takes `firstSeq`. */
  results(firstSeq: number, time: number): SessionEventOf<"tool/result">[] {
    return this.unanswered.map(({ id, wasStarted }, place) =>
      missingToolResult(id, wasStarted, this.cause, (firstSeq + place) as SessionSeq, time),
    );
  }
}

/** The result of a call that has none, as the event at `seq`. */
export function missingToolResult(
  callId: ToolCallId,
  wasStarted: boolean,
  cause: OpenTurnCause,
  seq: SessionSeq,
  time: number,
): SessionEventOf<"tool/result"> {
  const error = wasStarted ? OUTCOME_UNKNOWN : NOT_STARTED;
  return {
    type: "tool/result",
    seq,
    time,
    data: {
      message: {
        id: MessageId(`${cause.kind}-tool-result-${callId}-${seq}`),
        role: "tool",
        toolCallId: callId,
        isError: true,
        content: [{ type: "text", text: error.message }],
        source: { kind: "tool", callId },
      },
      error,
    },
    surfaceOp: "append",
  };
}

/** Whether a result is the kind that stands in for a call which was never started. */
export function isNotStartedResult(event: SessionEventOf<"tool/result">): boolean {
  const { message, error } = event.data;
  if (error?.name !== NOT_STARTED.name || error.code !== NOT_STARTED.code) return false;
  if (message.isError !== true || event.sourceEventSeqs !== undefined) return false;
  if (message.id.startsWith(`forked-tool-result-${message.toolCallId}-`)) return true;
  const prefix = `interrupted-tool-result-${message.toolCallId}-`;
  const [block, another] = message.content;
  return (
    message.id.startsWith(prefix) &&
    isCanonicalSeq(message.id.slice(prefix.length)) &&
    another === undefined &&
    block?.type === "text" &&
    block.text === NOT_STARTED.message
  );
}

function isCanonicalSeq(digits: string): boolean {
  return /^(?:0|[1-9]\d*)$/.test(digits) && Number.isSafeInteger(Number(digits));
}
