import type { ChatMessage, ReasoningReplay, ToolCall, ToolSpec } from "./wire/chat-message.ts";
import type { RetryRecord } from "./sources/retry.ts";

/** `provider` is the id of a configured model source, not its kind. */
export type ModelRef = { provider: string; model: string; region?: string };

export function priceKey({ provider, model }: ModelRef): string {
  return `${provider}/${model}`;
}

/** Whom a call's events and cost are booked to. */
export interface CallContext {
  workspace_id: string;
  assignment_id: string;
  role_id: string;
  run_id: string;
}

export interface CallMeta extends CallContext {
  /** Such as "run", "extraction", "classify", "web_search", "judge" or "free_chat". */
  purpose: string;
  person_id?: string;
  feature?: string;
}

export function ctxOf({ workspace_id, assignment_id, role_id, run_id }: CallContext): CallContext {
  return { workspace_id, assignment_id, role_id, run_id };
}

export interface TokenUsage {
  /** Every prompt token, those read from the cache and written to it included. For speech, seconds of audio. */
  input_tokens: number;
  output_tokens: number;
  cached_tokens: number;
  cache_write_tokens?: number;
  /** The gateway's to compute: it ignores what a provider puts here. */
  cost_base?: number;
}

export interface CallUsage extends TokenUsage {
  cost_base: number;
}

/** "reset" comes from the gateway alone: the answer starts anew, and the listener drops what it got so far. */
export type CompletionDelta = { type: "text"; text: string } | { type: "reasoning"; text: string } | { type: "reset" };

/** A provider follows those that its wire and model know. */
export interface CompletionHints {
  max_output_tokens?: number;
  thinking?: "off";
  temperature?: number;
  reasoning_effort?: string;
}

export interface ToolChoice {
  type: "tool";
  name: string;
}

export interface ProviderRequest extends CompletionHints {
  messages: ChatMessage[];
  tools?: ToolSpec[];
  tool_choice?: ToolChoice;
  seed?: number;
  /**
   * For a caller that answers a call whose arguments are no JSON object: every wire then gives their text under this
   * key of the input, and doesn't fail.
   */
  bad_arguments_key?: string;
  meta: CallMeta;
  signal?: AbortSignal;
  on_delta?: (delta: CompletionDelta) => void;
}

export interface CompletionRequest extends ProviderRequest {
  /** Pins the model. Without it the policy chooses, by the call's purpose. */
  model?: ModelRef;
  /** Message indexes. The first one ends the static prefix. */
  cache_breakpoints?: number[];
  /** What the call's run may cost in all. The lower of this and the policy's cap holds. */
  run_cap?: number;
  /** Called before the wait for each retry. */
  on_retry?: (retry: RetryRecord) => void;
}

export interface ProviderCompletion {
  text: string;
  tool_calls?: ToolCall[];
  usage: TokenUsage;
  reasoning?: string;
  reasoning_replay?: ReasoningReplay;
}

export interface Completion extends ProviderCompletion {
  usage: CallUsage;
  /** The model that answered. */
  model: ModelRef;
  /** Empty for a request without a static prefix. */
  static_prefix_hash: string;
  /** For the person, when another source stood in: what failed, and who answered. */
  switch_message?: string;
  /** The caller's signal ended the call. `text` is what had been streamed by then, and `usage` an estimate of it. */
  stopped?: true;
}
