import type { Envelope } from "./envelope.ts";

export interface ConnectorFailure {
  code: string;
  /** 0 when no HTTP answer came. */
  status: number;
  actionId?: string | undefined;
  executionId?: string | undefined;
  requestId?: string | undefined;
  data?: unknown;
}

/** A failed request of the action client. It never leaves this package. */
export class ConnectorError extends Error {
  override readonly name = "ConnectorError";
  readonly code: string;
  readonly status: number;
  readonly actionId: string | undefined;
  readonly executionId: string | undefined;
  readonly requestId: string | undefined;
  readonly data: unknown;

  constructor(message: string, failure: ConnectorFailure, options?: ErrorOptions) {
    super(message, options);
    this.code = failure.code;
    this.status = failure.status;
    this.actionId = failure.actionId;
    this.executionId = failure.executionId;
    this.requestId = failure.requestId;
    this.data = failure.data;
  }
}

/** Codes of the client itself, for a request that it refused to send and for a wait that ran out. */
export const CLIENT_INVALID_REQUEST = "client_invalid_request";
export const CLIENT_WAIT_TIMEOUT = "client_wait_timeout";
/** Codes for a runtime that wasn't there, and for one that didn't answer. */
export const NOT_REACHED = "runtime_not_reached";
export const NO_ANSWER = "runtime_no_answer";

const RETRYABLE_CODES: ReadonlySet<string> = new Set(["rate_limited", "provider_unreachable"]);

export function toConnectorError(
  envelope: Envelope | undefined,
  status: number,
  actionId: string | undefined,
): ConnectorError {
  const code = envelope?.errorCode ?? (status === 429 ? "rate_limited" : "provider_error");
  const { meta, data } = envelope ?? {};
  return new ConnectorError(envelope?.message ?? `Request failed with status ${status} (${code})`, {
    code,
    status,
    actionId: actionId ?? meta?.actionId,
    executionId: meta?.executionId,
    requestId: meta?.requestId,
    ...(data !== undefined && data !== null && { data }),
  });
}

/** Whether the same request may succeed later. A write must not be sent again all the same: see `RuntimeActionClient`. */
export function isRetryable(error: unknown): boolean {
  if (!(error instanceof ConnectorError)) return false;
  const { code, status } = error;
  if (code === CLIENT_INVALID_REQUEST || code === CLIENT_WAIT_TIMEOUT) return false;
  return RETRYABLE_CODES.has(code) || status === 429 || status === 0 || (status >= 500 && status <= 599);
}

/**
 * Whether a write may have happened although it failed. The runtime says so itself; a failure that didn't come from the
 * execution, such as that of a gateway in between, says nothing.
 */
export function leavesOutcomeOpen(error: ConnectorError): boolean {
  const { code, status, executionId } = error;
  if (code === "outcome_unknown") return true;
  if (code === NOT_REACHED || code === CLIENT_INVALID_REQUEST || executionId !== undefined) return false;
  return status === 0 || status === 408 || status >= 500;
}
