import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import { deepFreeze, type JsonValue, snapshotJsonValue } from "@quorvane-ai/kiv-util-values";
import type { ToolContext, ToolError, ToolResult, ToolSuccess } from "./batch.ts";
import type { ToolDefinition } from "./tool-definition.ts";
import { toolErrorMessage, ToolOutputError, ToolProjectionError } from "./tool-errors.ts";
import type { ToolExecution } from "./tool-execution.ts";
import { validateJsonSchemaValue } from "./validate-value.ts";

export const TOOL_ABORTED = "TOOL_ABORTED";
export const TOOL_ABORTED_BEFORE_DISPATCH = "TOOL_ABORTED_BEFORE_DISPATCH";

/** The result of a tool that answered with `candidate`. Fails when that isn't what the tool had declared. */
export function createSuccessResult(
  { arguments: args, name }: ToolExecution,
  { output }: ToolDefinition,
  candidate: unknown,
  concludesTurn = false,
): ToolSuccess {
  const value: unknown = snapshotJsonValue(candidate);
  if (value === undefined) throw new ToolOutputError(name, ["value is not lossless JSON"]);
  const violations = validateJsonSchemaValue(output.schema, value, "value");
  if (violations.length > 0) throw new ToolOutputError(name, violations);
  const frozen = deepFreeze(value as JsonValue);
  const project = <T>(projector: "render" | "presentationMeta", run: () => T): T => {
    const projected = snapshotJsonValue(attempt(name, projector, run)) as T | undefined;
    if (projected === undefined) throw new ToolOutputError(name, [`output.${projector} returned non-lossless JSON`]);
    return projected;
  };
  const content = project("render", () => output.render(args, frozen));
  const meta = output.presentationMeta && project("presentationMeta", () => output.presentationMeta?.(args, frozen));
  const extras = { ...(meta !== undefined && { meta }), ...(concludesTurn && { concludesTurn }) };
  return deepFreeze({ isError: false, value: frozen, content, ...extras });
}

function attempt<T>(name: string, projector: string, run: () => T): T {
  try {
    return run();
  } catch (error) {
    throw new ToolProjectionError(name, projector, error);
  }
}

/** The authoritative form of a result that was put together from foreign parts. */
export function materializeFinalResult(result: ToolResult, toolName: string): ToolResult {
  const { content, meta, additionalContexts = [] } = result;
  const copy = snapshotJsonValue<ToolResult>({
    ...(result.isError
      ? { isError: true, error: result.error }
      : { isError: false, value: result.value, ...(result.concludesTurn && { concludesTurn: true }) }),
    content,
    ...(meta !== undefined && { meta }),
    ...(additionalContexts.length > 0 && { additionalContexts }),
  });
  if (copy === undefined) throw new ToolOutputError(toolName, ["the result is not lossless JSON"]);
  return deepFreeze(copy);
}

export function failureResult(error: unknown, contexts?: readonly ToolContext[]): ToolError {
  const { name, code } =
    error instanceof Error ? (error as Error & { code?: unknown }) : { name: "Error", code: undefined };
  const info = { name, code: typeof code === "string" ? code : "TOOL_FAILED" };
  return errorResult(toolErrorMessage(error), info, contexts);
}

/** For a call that was aborted while its tool ran. What `prior` has to tell beside its content is kept. */
export function toolAbortedResult(prior?: ToolResult): ToolError {
  const info = { name: "AbortError", code: TOOL_ABORTED };
  return errorResult("tool call aborted", info, prior?.additionalContexts);
}

/** For a call that was aborted and whose tool never ran. */
export function toolAbortedBeforeDispatchResult(prior?: ToolResult): ToolError {
  const info = { name: "AbortError", code: TOOL_ABORTED_BEFORE_DISPATCH };
  return errorResult("tool call aborted before dispatch", info, prior?.additionalContexts);
}

export function errorResult(
  message: string,
  info: ToolError["error"]["info"],
  additionalContexts: readonly ToolContext[] = [],
): ToolError {
  const content: ContentBlock[] = [{ type: "text", text: `Error: ${message}` }];
  const contexts = additionalContexts.length > 0 && { additionalContexts };
  return deepFreeze({ isError: true, error: { message, info }, content, ...contexts });
}
