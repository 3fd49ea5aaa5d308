import type { CallMeta, ModelRef, ProviderCompletion, ProviderRequest, TokenUsage } from "./call.ts";
import type { AudioInput, Transcription } from "./speech/transcription.ts";

export interface ListedModel {
  id: string;
  owned_by?: string;
}

/**
 * One model of one source. It never retries. It fails with a `ProviderError` for what happened on the way and with a
 * `GatewayError` for a settled refusal; after the call's signal has fired, with whatever that caused.
 */
export interface ModelProvider {
  ref: ModelRef;
  complete(request: ProviderRequest): Promise<ProviderCompletion>;
  /** One vector for each text, in their order. */
  embed?(texts: string[], meta: CallMeta): Promise<{ vectors: number[][]; usage: TokenUsage }>;
  transcribe?(audio: AudioInput): Promise<Transcription>;
  listModels?(): Promise<ListedModel[]>;
  supports_tool_choice?: boolean;
  /** For a personal source. It stands in only for calls that it serves, and refusing others is no failure of its own. */
  serves?(meta: CallMeta): boolean;
}
