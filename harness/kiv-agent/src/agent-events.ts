import type { CallOptions, LlmError, LlmFailure, StreamChunk, UserMessage } from "@quorvane-ai/kiv-llm";
import type { Agent, AgentStatus } from "./agent.ts";
import type { ModelSelection } from "./model-selection.ts";

interface AgentEvent {
  readonly agent: Agent;
}

/** How a published agent came to be. */
export type AgentSource = "startup" | "resume" | "clear" | "compact";

export interface AgentCreated extends AgentEvent {
  readonly source: AgentSource;
  readonly signal?: AbortSignal;
}

export interface PreStep extends AgentEvent {
  readonly turn: number;
  readonly step: number;
  /** The waiting messages that the step takes. */
  readonly messages: readonly UserMessage[];
  readonly signal: AbortSignal;
  /** The model that the step is going to ask. */
  readonly modelSelection: ModelSelection | undefined;
}

/** What a step puts before the model, or that there is to be no step. */
export type PreStepDecision =
  | { readonly kind: "enter"; readonly messages: readonly UserMessage[] }
  | { readonly kind: "reject" };

/** A model request that failed. */
export interface RequestError extends AgentEvent {
  readonly failure: LlmFailure;
  readonly signal: AbortSignal;
}

/** "retry" sends the request again, built anew from the session. "fail" ends the turn. */
export type RequestErrorDecision = { readonly kind: "retry" } | { readonly kind: "fail" };

/** One answer as it arrives, between its start and its end. */
export type AssistantStreamFrame =
  | { readonly type: "start" }
  | { readonly type: "chunk"; readonly chunk: StreamChunk }
  | { readonly type: "end" };

/** The events of one agent. They reach listeners without a scope and those in the agent's own or a wider one. */
export interface AgentEvents {
  /** An agent was published. Listeners run one after another; a failure ends the agent's creation. */
  "agent/created"(event: AgentCreated): unknown;
  "agent/disposed"(event: AgentEvent): unknown;
  "agent/status"(event: AgentEvent & { readonly status: AgentStatus }): unknown;
  /**
   * Asked of an idle agent by a front end that ends with its work. A listener that has something under way or due for
   * the agent calls `waitUntil` before it returns, and is asked again when that has settled and the agent is idle.
   */
  "agent/pending-work"(event: AgentEvent & { readonly waitUntil: (work: PromiseLike<unknown>) => void }): unknown;
  /** A message is waiting. */
  "agent/inbox/inserted"(event: AgentEvent & { readonly message: UserMessage }): unknown;
  /** Decides what a step puts before the model. A listener that doesn't call `next` decides alone. */
  "agent/pre-step"(event: PreStep, next: () => Promise<PreStepDecision>): Promise<PreStepDecision>;
  /** The agent sends a request of its own, which is in the log by now. Calls for titles or summaries are not announced. */
  "agent/request"(event: AgentEvent & { readonly request: CallOptions }): unknown;
  /** Decides whether a failed request is sent again. */
  "agent/request-error"(event: RequestError, next: () => Promise<RequestErrorDecision>): Promise<RequestErrorDecision>;
  "agent/assistant-stream"(event: AgentEvent & { readonly frame: AssistantStreamFrame }): unknown;
  /** What the agent was doing has failed. The open turn ends right after this. */
  "agent/error"(event: AgentEvent & { readonly error: LlmError }): unknown;
}

declare module "@quorvane-ai/trellon" {
  interface Events extends AgentEvents {}
}
