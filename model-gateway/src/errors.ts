import type { JsonObject } from "@plenvaro/contracts";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { TokenUsage } from "./call.ts";

export type GatewayErrorCode =
  | "invalid_input"
  | "not_implemented"
  | "provider_error"
  | "provider_unavailable"
  | "unauthenticated"
  | "rate_limited"
  | "budget_exhausted"
  | "halted";

/** A settled refusal: asking the same source again would not help. */
export class GatewayError extends HarnessError {
  declare readonly code: GatewayErrorCode;
  readonly details: JsonObject;

  constructor(code: GatewayErrorCode, message: string, details: JsonObject = {}) {
    super(message, code);
    this.details = details;
  }
}

/** The code of a `ProviderError` for a model that declined to answer. */
export const CONTENT_REFUSED = "CONTENT_REFUSED";

/** The code of a `ProviderError` for a tool call that the output limit cut in two. */
export const OUTPUT_CUT_OFF = "OUTPUT_CUT_OFF";

export type ProviderTry = { duration_ms: number; status?: number; code?: string; message: string };

export interface ProviderErrorOptions {
  status?: number;
  timeout?: boolean;
  code?: string;
  tries?: ProviderTry[];
  retry_after_ms?: number;
  usage?: TokenUsage;
}

/** What went wrong on the way to a provider or back. The gateway may retry, or turn to another source. */
export class ProviderError extends Error {
  override readonly name = "ProviderError";
  readonly status: number | undefined;
  readonly timeout: boolean;
  /** The network's error code, or one of the two above. */
  readonly code: string | undefined;
  /** Every request of this call. The last one is this error itself. */
  readonly tries: ProviderTry[] | undefined;
  readonly retry_after_ms: number | undefined;
  /** Tokens that were used up although the call failed. */
  readonly usage: TokenUsage | undefined;

  constructor(message: string, options: ProviderErrorOptions = {}) {
    super(message);
    this.status = options.status;
    this.timeout = options.timeout ?? false;
    this.code = options.code;
    this.tries = options.tries;
    this.retry_after_ms = options.retry_after_ms;
    this.usage = options.usage;
  }
}

/** The source works and the model has answered, only to no use. Asking again or elsewhere would cost, and not help. */
export function isModelsAnswer({ code }: ProviderError): boolean {
  return code === CONTENT_REFUSED || code === OUTPUT_CUT_OFF;
}
