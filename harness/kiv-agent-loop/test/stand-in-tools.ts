/*
 * Serves as the "tools" service with a plain table of functions. The constructor declares their
 * names to the system prompt, and execute takes a batch of calls through run, which makes a tool
 * result of whatever a function gives back.
 */
import type { ToolBatch, ToolBatchOutcome, ToolCall, ToolResult, ToolRunner } from "@quorvane-ai/kiv-tools";
import { type Context, Service } from "@quorvane-ai/trellon";

/** Answers with what the model sees, or with a whole result. */
export type StandInTool = (call: ToolCall, signal: AbortSignal) => unknown;

/** Runs calls one after another. As the contract says, an aborted call has a result, and later ones never start. */
export class StandInTools extends Service implements ToolRunner {
  readonly tools: Record<string, StandInTool>;

  constructor(ctx: Context, tools: Record<string, StandInTool>) {
    super(ctx, "tools");
    this.tools = tools;
    // Waits for the system prompt service, so either of the two can be mounted first.
    ctx.inject(["systemPrompt"], ({ systemPrompt }) =>
      systemPrompt.tools(() => ({
        tools: Object.keys(tools).map((name) => ({ name, description: name, parameters: { type: "object" } })),
      })),
    );
  }

  toolSetOf(): object {
    return {};
  }

  async execute({ calls, signal, onStart, onResult }: ToolBatch): Promise<ToolBatchOutcome> {
    const results: { result: ToolResult }[] = [];
    for (const call of calls) {
      // With an abort during the second of three calls, the second still yields its error result,
      // the third is skipped, and the outcome holds two results.
      if (signal.aborted) break;
      await onStart?.(call);
      const result = await this.run(call, signal);
      onResult?.(call, result);
      results.push({ result });
    }
    return { results };
  }

  private async run(call: ToolCall, signal: AbortSignal): Promise<ToolResult> {
    try {
      const value = await this.tools[call.name]?.(call, signal);
      // An answer that arrives after the abort is dropped, and the call counts as aborted.
      signal.throwIfAborted();
      // An object is passed on as a whole result without a check; anything else becomes text, so 3
      // is answered as "3".
      if (typeof value === "object" && value !== null) return value as ToolResult;
      const text = String(value);
      return { isError: false, value: text, content: [{ type: "text", text }] };
    } catch {
      const error = { message: "tool call aborted", info: { name: "AbortError", code: "TOOL_ABORTED" } };
      return { isError: true, error, content: [{ type: "text", text: "Error: tool call aborted" }] };
    }
  }
}
