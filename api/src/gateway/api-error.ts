import { isRecord } from "@quorvane-ai/kiv-util-values";

/** Every code that a client may meet, with its HTTP status. The error classes of other packages use the same ones. */
const STATUS_BY_CODE = {
  invalid_input: 400,
  unsupported: 400,
  key_invalid: 400,
  unauthenticated: 401,
  forbidden: 403,
  not_found: 404,
  conflict: 409,
  idempotency_conflict: 409,
  similar_exists: 409,
  policy_tightened: 409,
  not_approved: 409,
  decrypt_failed: 409,
  halted: 423,
  rate_limited: 429,
  budget_exhausted: 429,
  internal: 500,
  not_implemented: 501,
  key_missing: 501,
  provider_error: 502,
  provider_unavailable: 503,
  backend_error: 503,
  timeout: 504,
} as const;

export type ApiErrorCode = keyof typeof STATUS_BY_CODE;

export interface ApiErrorOptions extends ErrorOptions {
  /** In place of the code's own. */
  status?: number;
  headers?: Record<string, string>;
  details?: unknown;
}

/** A failure that the client may see. Its message is shown to people. */
export class ApiError extends Error {
  override readonly name = "ApiError";
  readonly code: ApiErrorCode;
  readonly status: number;
  readonly headers: Record<string, string>;
  declare readonly details?: unknown;

  constructor(code: ApiErrorCode, message: string, { status, headers = {}, details, cause }: ApiErrorOptions = {}) {
    super(message, cause === undefined ? undefined : { cause });
    this.code = code;
    this.status = status ?? statusFor(code);
    this.headers = headers;
    if (details !== undefined) this.details = details;
  }
}

export function statusFor(code: ApiErrorCode): number {
  return STATUS_BY_CODE[code];
}

export function isGatewayCode(code: unknown): code is ApiErrorCode {
  return typeof code === "string" && Object.hasOwn(STATUS_BY_CODE, code);
}

/** What the client is told about anything that was thrown. */
export function normalizeError(thrown: unknown): ApiError {
  if (thrown instanceof ApiError) return thrown;
  if (!isRecord(thrown) || !isGatewayCode(thrown.code)) {
    return new ApiError("internal", "internal error", { cause: thrown });
  }
  const { code, message, details } = thrown;
  // The message is a driver's own, and may name tables, paths and buckets.
  if (code === "backend_error") return new ApiError(code, "存储现在读写不了，详情在服务日志里", { cause: thrown });
  return new ApiError(code, typeof message === "string" ? message : code, { details, cause: thrown });
}
