/*
 * Turns a failed answer of the cloud into the ApiError that goes on to the caller. The body is
 * read leniently, so an unreadable one still yields an error: the cloud's own message wins, with
 * the bare status as fallback, and the status, helped by `code` and `details.reason`, picks the
 * error code.
 */
import { ApiError, type ApiErrorCode } from "@plenvaro/api";
import { numberOf, recordOf, textOf } from "@plenvaro/contracts/lenient";
import { isRecord } from "@quorvane-ai/kiv-util-values";

export const CLOUD_AUTH_OUTDATED_MESSAGE = "云端还不认识这种登录方式。把 Plenvaro 更新到最新版再试一次。";

/** A refusal of the cloud's account service, in its own words. */
export function passThroughError(status: number, body: unknown): ApiError {
  const { code, message: said, details: given } = recordOf(body);
  const details = isRecord(given) ? given : {};
  const reason = typeof details.reason === "string" ? details.reason : undefined;
  const message = textOf(said) || `Plenvaro云回了 ${String(status)}，再试一次。`;
  const kept = reason === undefined ? {} : { details: { ...details, reason } };

  // With a reason, a 404 falls through to codeOf and becomes invalid_input.
  if (status === 404 && reason === undefined) return new ApiError("not_implemented", CLOUD_AUTH_OUTDATED_MESSAGE);
  if (status === 429) {
    const wait = numberOf(details.retry_after);
    return new ApiError("rate_limited", message, {
      details: { ...details, ...(reason !== undefined && { reason }) },
      ...(wait !== undefined && { headers: { "Retry-After": String(wait) } }),
    });
  }
  return new ApiError(codeOf(status, code), message, kept);
}

function codeOf(status: number, code: unknown): ApiErrorCode {
  if (status === 409 && code === "conflict") return "conflict";
  // A 409 with another code ends here as provider_error.
  return [400, 401, 403, 404].includes(status) ? "invalid_input" : "provider_error";
}
