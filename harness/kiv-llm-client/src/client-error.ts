import { HarnessError } from "@quorvane-ai/kiv-error";

export type ModelClientErrorCode =
  /** The provider said no, at once or in the middle of an answer. The message begins with the HTTP status. */
  | "REFUSED"
  | "TRANSPORT"
  | "TIMEOUT"
  | "MALFORMED_RESPONSE"
  | "NOT_SIGNED_IN"
  | "SIGN_IN_FAILED"
  /** The provider refuses to refresh the stored sign-in. Only a new one helps. */
  | "SIGN_IN_EXPIRED"
  | "UNKNOWN_PROVIDER"
  | "NO_ADDRESS";

interface FailureFacts {
  readonly status?: number;
  readonly retryAfter?: string;
  readonly networkCode?: string;
}

/** It has no `cause`, because the errors below it may quote a credential. */
export class ModelClientError extends HarnessError implements FailureFacts {
  declare readonly code: ModelClientErrorCode;
  readonly status: number | undefined;
  /** The provider's Retry-After header. */
  readonly retryAfter: string | undefined;
  /** Such as "ECONNREFUSED". */
  readonly networkCode: string | undefined;

  constructor(message: string, code: ModelClientErrorCode, { status, retryAfter, networkCode }: FailureFacts = {}) {
    super(message, code);
    this.status = status;
    this.retryAfter = retryAfter;
    this.networkCode = networkCode;
  }
}

export function refusal(status: number, words: string, retryAfter?: string): ModelClientError {
  return new ModelClientError(`${status} ${words || "no detail"}`, "REFUSED", { status, retryAfter });
}

export function malformed(fault: string): ModelClientError {
  return new ModelClientError(`the provider's answer is malformed: ${fault}`, "MALFORMED_RESPONSE");
}
