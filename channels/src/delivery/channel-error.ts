import type { JsonObject } from "@plenvaro/contracts";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { SendFailure } from "./outbox/outbox-row.ts";

export type ChannelErrorCode =
  | "invalid_input"
  | "not_found"
  | "conflict"
  | "not_implemented"
  | "provider_error"
  | "provider_unavailable"
  | "unauthenticated";

/** Its message is shown to people, and its code is that of the API. */
export class ChannelError extends HarnessError {
  declare readonly code: ChannelErrorCode;
  readonly details: JsonObject | undefined;

  constructor(code: ChannelErrorCode, message: string, details?: JsonObject, options?: ErrorOptions) {
    super(message, code, options);
    this.details = details;
  }
}

/** A send that is known not to have left, and what its outbox row is to say about it. */
export class NotSentError extends ChannelError {
  readonly failure: SendFailure;

  constructor(message: string, { retryable, token }: { retryable: boolean; token: string }) {
    super(retryable ? "provider_unavailable" : "provider_error", message, { reason: token });
    this.failure = { status: retryable ? "failed_retryable" : "failed_terminal", token };
  }
}
