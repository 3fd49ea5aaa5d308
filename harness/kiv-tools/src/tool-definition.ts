import type { Agent } from "@quorvane-ai/kiv-agent";
import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";
import type { ToolResult } from "./batch.ts";
import type { ToolCallCard, ToolResultCard } from "./tool-card.ts";
import type { ToolExecution } from "./tool-execution.ts";

/**
 * A tool that models can call. `defineTool` makes one, with the types of `Args` and `Value` taken from the schemas.
 */
export interface ToolDefinition<Args = JsonObject, Value = JsonValue> {
  readonly name: string;
  /** Tells the model what the tool does and when to use it. */
  readonly description: string;
  /** The JSON Schema of the arguments. */
  readonly parameters: JsonObject;
  /** True: the tool is declared to the model later, not at the start of the conversation. */
  readonly deferLoading?: boolean;
  readonly output: ToolOutput<Args, Value>;
  /** How long a call may take, in milliseconds. */
  readonly timeoutMs?: number;
  /** Does the work and answers with lossless JSON. What it throws becomes an error result. */
  execute(args: Args, execution: ToolExecution): Value | Promise<Value>;
  /**
   * Only a tool that has this can use another sandbox mode than its session's; for others, nobody is asked. It is called
   * before the approval is requested, with the wanted mode in the execution, and throws what the call is bound to fail
   * with even so. It must change nothing.
   */
  checkEscalation?(args: Args, execution: ToolExecution): void | Promise<void>;
  /**
   * True: when the call is aborted, `execute` soon answers with what it has done so far, and that is the result. When it
   * fails or takes too long instead, the call counts as aborted.
   */
  readonly reportsPartialWork?: boolean;
  /** True: the call may run beside others. Without this, or with any other answer, it runs alone. */
  isConcurrencySafe?(args: Args): boolean;
  /** The last word on what the model sees of a result. Nothing leaves it as it is. */
  projectContent?(execution: ToolExecution, result: ToolResult): readonly ContentBlock[] | undefined;
  presentCall?(args: Args): ToolCallCard | undefined;
  presentResult?(args: Args, result: ToolResult): ToolResultCard | undefined;
}

export interface ToolOutput<Args = JsonObject, Value = JsonValue> {
  /** The JSON Schema of the value. */
  readonly schema: JsonObject;
  /** What the model sees of a value. */
  render(args: Args, value: Value): readonly ContentBlock[];
  /** What clients need to show the value in their own way. */
  presentationMeta?(args: Args, value: Value): JsonValue;
}

export interface RegisterOptions {
  /** Asked before each step of an agent whether the agent has the tool in it. */
  readonly when?: (agent: Agent) => boolean | Promise<boolean>;
}
