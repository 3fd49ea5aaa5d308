export type ConnectErrorCode =
  | "invalid_input"
  | "unauthenticated"
  | "forbidden"
  | "not_found"
  | "conflict"
  | "not_implemented"
  | "idempotency_conflict"
  | "rate_limited"
  | "timeout"
  | "provider_error"
  | "provider_unavailable"
  | "connection_not_allowed"
  | "internal";

/** The one error of all connector code. Its message is shown to people as it stands. */
export class ConnectAdapterError extends Error {
  override readonly name = "ConnectAdapterError";
  readonly code: ConnectErrorCode;
  readonly details: Record<string, unknown> | undefined;

  constructor(code: ConnectErrorCode, message: string, details?: Record<string, unknown>) {
    super(message);
    this.code = code;
    this.details = details;
  }
}

export function isConnectAdapterError(thrown: unknown): thrown is ConnectAdapterError {
  return thrown instanceof ConnectAdapterError;
}
