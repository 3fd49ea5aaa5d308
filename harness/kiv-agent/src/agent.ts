import type { ReasoningEffortId, SessionId } from "@quorvane-ai/kiv-brand";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import type { CancelCause, Session } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import type { AgentInbox } from "./inbox.ts";
import type { AgentModel } from "./agent-model.ts";

/** What an agent starts with. Members may be accessors: the agent reads them whenever it needs them. */
export interface AgentOptions {
  readonly provider?: string;
  readonly model?: string;
  readonly reasoningEffort?: ReasoningEffortId;
  /** The most tokens that one answer may have. */
  readonly maxTokens?: number;
  /** How many delegations lie between this agent and one that a person started. */
  readonly subagentDepth?: number;
}

export type AgentStatus = "idle" | "running";

export interface CancelOptions {
  /** Leaves the waiting messages where they are. They wait for the next wake. */
  readonly keepInbox?: boolean;
}

/** What takes the turns of one live session. */
export interface Agent {
  /** The id of its session. */
  readonly id: SessionId;
  readonly session: Session;
  /** Belongs to this agent alone: its listeners get this agent's events, and what is mounted here ends with it. */
  readonly ctx: Context;
  readonly options: AgentOptions;
  readonly model: AgentModel;
  readonly inbox: AgentInbox;
  readonly status: AgentStatus;
  /** Leaves a message for the next turn, and wakes the agent. */
  followup(message: UserMessage): void;
  /** Leaves a message for the next step of the open turn, and wakes the agent. */
  steer(message: UserMessage): void;
  /** Leaves context for the next step, whenever that comes. */
  inject(message: UserMessage): void;
  /** Ends what the agent is doing, and drops the waiting messages. */
  cancel(cause: CancelCause, options?: CancelOptions): void;
  /** Settles when the agent has nothing to do. */
  whenIdle(): Promise<void>;
  /** Runs a job as the agent's only activity. Messages that arrive meanwhile are taken up after it. */
  runMaintenance<Result>(job: (signal: AbortSignal) => Result | Promise<Result>): Promise<Result>;
}
