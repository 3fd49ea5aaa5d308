import type { Agent, AgentDispatcher, ModelSelection } from "@quorvane-ai/kiv-agent";
import type { LlmError, UserMessage } from "@quorvane-ai/kiv-llm";
import type { StepPosition } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";

/** One turn while it runs, and all that it works with. */
export interface Turn {
  readonly number: number;
  readonly agent: Agent;
  readonly dispatch: AgentDispatcher;
  /** Reaches the services. */
  readonly ctx: Context;
  readonly maxParallelToolCalls: number;
  readonly signal: AbortSignal;
  /** Takes the waiting messages for a step. */
  claim(isFirstStep: boolean): readonly UserMessage[];
  /** Whether a steering message waits: the next step is wanted even if the model is done. */
  isSteered(): boolean;
  /** Emits "agent/error" before the turn ends. */
  fail(error: LlmError): void;
}

/** One step while it runs: a model's answer, and the tool calls that it asks for. */
export interface Step {
  readonly turn: Turn;
  readonly position: StepPosition;
  readonly modelSelection: ModelSelection | undefined;
}
