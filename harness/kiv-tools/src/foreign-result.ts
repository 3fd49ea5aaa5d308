/*
 * Gives results that hooks supplied or altered the shape of the tool's own results. A replacement
 * for a call is rebuilt from its value by `createSuccessResult`, while an error is only
 * materialized under the tool's name. After the call, a decision either turns the result into an
 * error or lays new value, content and contexts over it.
 */
import type { ToolContext, ToolResult } from "./batch.ts";
import type { ToolDefinition } from "./tool-definition.ts";
import type { PostExecuteDecision } from "./tool-events.ts";
import type { ToolExecution } from "./tool-execution.ts";
import { createSuccessResult, errorResult, materializeFinalResult } from "./tool-result.ts";

/** Makes a result that a hook has written in the tool's stead into one that the tool could have had. */
export function normalizeDispatchResult(
  execution: ToolExecution,
  definition: ToolDefinition,
  result: ToolResult,
  concludesTurn: boolean,
): ToolResult {
  if (result.isError) return materializeFinalResult(result, execution.name);
  // Only the value, the flag and the contexts go on from the hook's result; content that it wrote
  // isn't passed along.
  const own = createSuccessResult(execution, definition, result.value, concludesTurn || result.concludesTurn);
  return withContexts(own, result.additionalContexts, execution.name);
}

/** What the hooks after a call have made of its result. */
export function reviewedResult(
  execution: ToolExecution,
  definition: ToolDefinition | undefined,
  result: ToolResult,
  decision: PostExecuteDecision,
): ToolResult {
  const { name } = execution;
  const contexts = [...(result.additionalContexts ?? []), ...(decision.additionalContexts ?? [])];
  if (decision.kind === "block") {
    const said = decision.feedback.flatMap((block) => (block.type === "text" ? block.text : []));
    // Feedback without text blocks joins to "", so the fixed sentence becomes the message. The
    // blocks themselves still go out as the content.
    const message = said.join("\n") || `the result of "${name}" was blocked`;
    const blocked = errorResult(message, { name: "ToolBlockedError", code: "TOOL_BLOCKED" });
    return materializeFinalResult({ ...blocked, content: decision.feedback, additionalContexts: contexts }, name);
  }
  const { content, value, additionalContexts } = decision;
  // A value can't turn a failed result into a success. `null` does count as a new value, since
  // only `undefined` means "unchanged".
  const isRewritten = value !== undefined && !result.isError && definition !== undefined;
  const reviewed = isRewritten ? createSuccessResult(execution, definition, value, result.concludesTurn) : result;
  // An empty `content` list counts as a change and clears the content, whereas an empty list of
  // contexts doesn't.
  if (content === undefined && !additionalContexts?.length && !isRewritten) return result;
  return withContexts({ ...reviewed, ...(content && { content }) }, contexts, name);
}

function withContexts(result: ToolResult, contexts: readonly ToolContext[] | undefined, name: string): ToolResult {
  return materializeFinalResult({ ...result, ...(contexts && { additionalContexts: contexts }) }, name);
}
