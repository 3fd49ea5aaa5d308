import { isQuotaExceededError, LlmError } from "@quorvane-ai/kiv-llm";
import type { ModelClientError, ModelClientErrorCode } from "@quorvane-ai/kiv-llm-client";
import { retryAfterMs } from "@quorvane-ai/kiv-llm/wire";

const LEADING_STATUS = /^\s*([1-5]\d\d)\b/;
const TOO_LARGE =
  /failed to buffer the request body:\s*length limit exceeded|payload too large|request body too large/i;
const BROKEN_CONNECTION =
  /\b(?:network|connection|socket|fetch|terminated)\b|\bECONN|other side closed|HTTP2 request did not get a response|WebSocket closed unexpectedly|premature close/i;

/** What the client has found out itself. Its words name hosts, ports and routes, which could fit any rule. */
const OWN_FAILURES: Readonly<Partial<Record<ModelClientErrorCode, string>>> = {
  NOT_SIGNED_IN: "MISSING_CREDENTIAL",
  SIGN_IN_EXPIRED: "AUTH",
  NO_ADDRESS: "INVALID_CONFIG",
  TIMEOUT: "TIMEOUT",
  TRANSPORT: "TRANSPORT",
};

/** The runtime's code for a failure that the client has put into words. */
export function classifyOmniError(message: string): string {
  // A provider's words may quote other numbers than its own status.
  const status = LEADING_STATUS.exec(message)?.[1] ?? message;
  if (/\b40[13]\b/.test(status)) return "AUTH";
  if (isQuotaExceededError(message)) return "QUOTA_EXCEEDED";
  if (/\b429\b/.test(status) || /rate.?limit/i.test(message)) return "RATE_LIMIT";
  if (/\b413\b/.test(status) || TOO_LARGE.test(message)) return "INVALID_REQUEST";
  if (/\b400\b/.test(status) || /invalid.?request/i.test(message)) return "INVALID_REQUEST";
  if (/\b5\d\d\b/.test(status)) return "SERVER";
  if (/timed?\s*out/i.test(message)) return "TIMEOUT";
  if (/stream ended (?:before|without)\b/i.test(message) || BROKEN_CONNECTION.test(message)) return "TRANSPORT";
  return "OMNI_ERROR";
}

export function clientFailure(cause: ModelClientError): LlmError {
  const { message, code, status, retryAfter = null } = cause;
  return new LlmError(message, OWN_FAILURES[code] ?? classifyOmniError(message), {
    cause,
    status,
    providerRetryAfterMs: retryAfterMs(retryAfter, Date.now()),
  });
}

export function unsupportedContent(message: string): LlmError {
  return new LlmError(message, "UNSUPPORTED_CONTENT");
}
