import { createMessage, createUserMessage, type ToolCallBlock } from "@quorvane-ai/kiv-llm";
import { type Session, type SessionSeq, ToolCallRecovery } from "@quorvane-ai/kiv-session";
import type { ToolSet } from "@quorvane-ai/kiv-system-prompt";
import type { ToolCall, ToolContext, ToolResult } from "@quorvane-ai/kiv-tools";
import { deadline } from "@quorvane-ai/kiv-util-timeout";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { Turn } from "./running-turn.ts";

/** Cancelled calls end at once. But hooks around them may not, and nobody could stop the agent then. */
const CANCEL_GRACE_MS = 5000;

/** Runs the tool calls of an answer. Each result goes into the log as soon as it is there. */
export async function runToolCalls(
  turn: Turn,
  toolSet: ToolSet,
  calls: readonly ToolCallBlock[],
): Promise<{ readonly concludesTurn: boolean }> {
  const { agent, ctx, maxParallelToolCalls, signal } = turn;
  const { session } = agent;
  const contexts: ToolContext[] = [];
  let isAbandoned = false;
  const batch = ctx.tools.execute({
    calls,
    agent,
    signal,
    toolSet,
    maxParallel: maxParallelToolCalls,
    onStart: async ({ id, name, arguments: input }) => {
      if (isAbandoned) throw new Error("the turn of this call is over");
      session.append("tool/call", { callId: id, name, arguments: input });
      // If the process ends in the middle of the call, the log must not say that the call may be repeated.
      await ctx.sessions.flush(session);
    },
    onResult: (call, result) => {
      if (isAbandoned) return;
      recordResult(session, call, result);
      contexts.push(...(result.additionalContexts ?? []));
    },
  });
  const { results } = await endOf(batch, signal).finally(() => {
    isAbandoned = true;
  });
  for (const context of contexts) agent.inject(createUserMessage(context));
  return { concludesTurn: results.some(({ result }) => !result.isError && result.concludesTurn === true) };
}

/** Waits for the work. After the signal has fired, only for a grace period. */
async function endOf<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  try {
    return await waitFor(work, signal);
  } catch (error) {
    if (!signal.aborted) throw error;
    using limit = deadline(undefined, CANCEL_GRACE_MS, "TOOLS_ABANDONED");
    return await waitFor(work, limit.signal);
  }
}

function recordResult(session: Session, { id }: ToolCall, result: ToolResult): void {
  const { content, isError } = result;
  const source = { kind: "tool", callId: id };
  const message = createMessage({ role: "tool", toolCallId: id, isError, content, source });
  const error = result.isError ? { ...result.error.info, message: result.error.message } : undefined;
  session.append("tool/result", { message, ...(error && { error }) }, { surfaceOp: "append" });
}

/** Gives a result to each call that the step leaves without one. Models refuse a conversation with unanswered calls. */
export function answerOpenCalls(session: Session, stepStart: SessionSeq): void {
  const recovery = new ToolCallRecovery({ kind: "interrupted" });
  for (const event of session.snapshotEvents(stepStart)) recovery.observe(event);
  const results = recovery.results(session.seq, 0);
  if (results.length === 0) return;
  session.append(results.map(({ type, data }) => ({ type, data, surfaceOp: "append" })));
}
