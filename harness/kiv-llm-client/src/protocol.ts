import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { AnswerDraft } from "./answer.ts";
import type { Conversation } from "./conversation.ts";
import type { HttpOptions } from "./http.ts";
import type { Model, ThinkingLevel } from "./model.ts";

/** What a protocol or a model doesn't know of these is left out of the request. */
export interface CallOptions extends HttpOptions {
  readonly apiKey?: string;
  /** They win over the protocol's own. */
  readonly headers?: Readonly<Record<string, string>>;
  /** Without it the model does what it does by default. */
  readonly reasoning?: ThinkingLevel;
  /** For models that think within a budget of tokens. */
  readonly thinkingBudgets?: Readonly<Partial<Record<ThinkingLevel, number>>>;
  readonly maxTokens?: number;
  readonly temperature?: number;
  /** The name of the tool that the model has to call. */
  readonly forcedTool?: string;
  /** How long the provider is asked to keep the prompt. By default "short". */
  readonly cacheRetention?: "none" | "short" | "long";
  /** Calls with the same id share a prompt cache. */
  readonly sessionId?: string;
  /** Whatever these ask for, a call is one request, answered by server-sent events. */
  readonly transport?: string;
  readonly websocketConnectTimeoutMs?: number;
  readonly maxRetries?: 0;
  /** Answers the body to send instead, or nothing. */
  readonly editPayload?: (payload: JsonObject) => JsonObject | undefined;
  /** Called with each event as the provider wrote it. */
  readonly onWireEvent?: (event: JsonObject) => void;
}

export interface WireRequest {
  /** Below the model's base URL. */
  readonly path: string;
  /** Besides those that carry the key. */
  readonly headers?: Readonly<Record<string, string>>;
  readonly body: JsonObject;
}

/** A failure that the provider reports inside a stream, with the status that it would have had outside. */
export interface StreamedFailure {
  readonly status: number;
  readonly words: string;
}

/** One provider's way to be asked and to answer. Sending, time limits and masking are the same for all, and not here. */
export interface Protocol {
  request(model: Model, conversation: Conversation, options: CallOptions): WireRequest;
  /** Reads the events of one answer into the draft, and finishes it at the closing event. */
  reader(draft: AnswerDraft): (event: JsonObject) => StreamedFailure | undefined;
}
