import { createMessage, createUserMessage, type ToolCallBlock } from "@quorvane-ai/kiv-llm";
import { type Session, type SessionSeq, ToolCallRecovery } from "@quorvane-ai/kiv-session";
import type { ToolSet } from "@quorvane-ai/kiv-system-prompt";
import type { ToolCall, ToolContext, ToolResult } from "@quorvane-ai/kiv-tools";
import type { Turn } from "./turn.ts";

/** Runs the tool calls of an answer. Each result goes into the log as soon as it is there. */
export async function runToolCalls(
  turn: Turn,
  toolSet: ToolSet,
  calls: readonly ToolCallBlock[],
): Promise<{ readonly concludesTurn: boolean }> {
  const { agent, ctx, maxParallelToolCalls, signal } = turn;
  const { session } = agent;
  const contexts: ToolContext[] = [];
  const { results } = await ctx.tools.execute({
    calls,
    agent,
    signal,
    toolSet,
    maxParallel: maxParallelToolCalls,
    onStart: async ({ id, name, arguments: input }) => {
      session.append("tool/call", { callId: id, name, arguments: input });
      // If the process ends in the middle of the call, the log must not say that the call may be repeated.
      await ctx.sessions.flush(session);
    },
    onResult: (call, result) => {
      recordResult(session, call, result);
      contexts.push(...(result.additionalContexts ?? []));
    },
  });
  for (const context of contexts) agent.inject(createUserMessage(context));
  return { concludesTurn: results.some(({ result }) => !result.isError && result.concludesTurn === true) };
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
