/*
 * Gives failures of the search one error class with its own codes, and translates at both ends.
 * What the cloud refuses becomes a `SearchDataError`, and that in turn becomes an `ApiError` for
 * the client.
 */
import { ApiError, type ApiErrorCode } from "@plenvaro/api";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";

export type SearchDataCode =
  | "invalid_input"
  | "unsupported"
  | "not_configured"
  | "insufficient_credits"
  | "rate_limited"
  | "timeout"
  | "provider_error"
  /** A provider has refused the key. */
  | "unauthorized";

export class SearchDataError extends Error {
  override readonly name = "SearchDataError";
  readonly code: SearchDataCode;

  constructor(code: SearchDataCode, message: string) {
    super(message);
    this.code = code;
  }
}

export const OFFICIAL_NOT_LINKED =
  "官方搜索数据要先关联 Plenvaro 账号。去「设置 → 账号与积分」关联，或者填自己的 key。";
export const OFFICIAL_NO_DATA_SCOPE = "现在的关联没有买数据的权限。去「设置 → 账号与积分」重新登录一次。";

/**
 * Several codes share one API code: `not_configured` and `insufficient_credits` both become
 * `provider_unavailable`. That is why `searchDataApiError` also sends the original code as
 * `details.reason`.
 */
const API_CODES: Readonly<Record<SearchDataCode, ApiErrorCode>> = {
  invalid_input: "invalid_input",
  unsupported: "invalid_input",
  not_configured: "provider_unavailable",
  insufficient_credits: "provider_unavailable",
  rate_limited: "rate_limited",
  timeout: "timeout",
  provider_error: "provider_error",
  unauthorized: "provider_error",
};

/** What the cloud's refusal of a search means. */
export function officialFailure(status: number, body: unknown): SearchDataError {
  const { code, message: said, details: given } = recordOf(body);
  const { reason, required_scope } = recordOf(given);
  const message = textOf(said) || `Plenvaro官方数据接口没答上来（HTTP ${status}）。`;
  // The first match wins, so the order counts. The body's code is enough here:
  // `insufficient_credits` is recognised under another status than 402 as well.
  if (status === 402 || code === "insufficient_credits") return new SearchDataError("insufficient_credits", message);
  // Here, and for a missing scope, the cloud's own message gives way to one that tells the user
  // where to link the account again.
  if (status === 401) return new SearchDataError("not_configured", OFFICIAL_NOT_LINKED);
  // A 403 that names no scope falls through, and ends as `provider_error` unless its reason is
  // `not_configured`.
  if (status === 403 && required_scope) return new SearchDataError("not_configured", OFFICIAL_NO_DATA_SCOPE);
  if (status === 501 || reason === "not_configured") return new SearchDataError("not_configured", message);
  if (status === 400) return new SearchDataError(reason === "unsupported" ? "unsupported" : "invalid_input", message);
  if (status === 429) return new SearchDataError("rate_limited", message);
  return new SearchDataError(status === 504 ? "timeout" : "provider_error", message);
}

/** Any other error passes unchanged. */
export function searchDataApiError(error: unknown): unknown {
  if (!(error instanceof SearchDataError)) return error;
  const { code, message } = error;
  // A lack of credits gets status 402, which sets it apart from the other failures under
  // `provider_unavailable`. The original error stays attached as the cause.
  return new ApiError(API_CODES[code], message, {
    details: { reason: code },
    ...(code === "insufficient_credits" && { status: 402 }),
    cause: error,
  });
}
