/*
 * Turns the provider's failures into `LlmError`s whose code tells the caller what kind of failure
 * it is. A refused request is classified by its HTTP status, an error event within a running
 * stream by its type, because the status has long been sent by then. Both ways end in `refine`, so
 * a used-up quota gets the same code on either.
 */
import { isQuotaExceededError, LlmError, type LlmErrorOptions } from "@quorvane-ai/kiv-llm";
import { type ErrorSanitizer, retryAfterMs } from "@quorvane-ai/kiv-llm/wire";
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";
import { errorOf, providerErrorDetail, providerErrorMessage, readErrorBody } from "./error-detail.ts";
import { jsonText } from "./json-text.ts";

const CODES_BY_TYPE = new Map([
  ["authentication_error", "AUTH"],
  ["permission_error", "AUTH"],
  ["rate_limit_error", "RATE_LIMIT"],
  ["api_error", "SERVER"],
  ["overloaded_error", "SERVER"],
]);

/** The error that ends an answer which has begun. */
export function streamedError(event: JsonObject, sanitizer: ErrorSanitizer): LlmError {
  // The event comes unsanitized from the stream. For a refusal, `readErrorBody` gets the sanitizer
  // instead.
  const detail = sanitizer.sanitize(providerErrorDetail(event));
  const code = CODES_BY_TYPE.get(jsonText(errorOf(event).type)) ?? "INVALID_REQUEST";
  return new LlmError(`Quorvane ended the answer with an error: ${detail || "no detail"}`, refine(code, detail));
}

/** The provider refused a request. Its words stay in the message: who handles the failure looks for them there. */
export class ProviderRefusal extends LlmError {
  readonly detail: string;
  readonly providerMessage: string;

  constructor(status: number, body: JsonValue | undefined, options: LlmErrorOptions) {
    const detail = providerErrorDetail(body);
    super(`Quorvane answered HTTP ${status}: ${detail || "no detail"}`, refine(codeOf(status), detail), {
      ...options,
      status,
    });
    this.detail = detail;
    this.providerMessage = providerErrorMessage(body) ?? `HTTP ${status}`;
  }
}

export async function refusalOf(response: Response, sanitizer: ErrorSanitizer): Promise<ProviderRefusal> {
  const retryAfter = retryAfterMs(response.headers.get("retry-after"), Date.now());
  // A missing header becomes empty text, and the request id is then left out of the options.
  const requestId = sanitizer.sanitize(response.headers.get("request-id") ?? "");
  return new ProviderRefusal(response.status, await readErrorBody(response, sanitizer), {
    ...(retryAfter !== undefined && { providerRetryAfterMs: retryAfter }),
    ...(requestId && { requestId }),
  });
}

function codeOf(status: number): string {
  if (status === 401 || status === 403) return "AUTH";
  if (status === 429) return "RATE_LIMIT";
  return status >= 500 ? "SERVER" : "INVALID_REQUEST";
}

/** Another attempt doesn't help when the quota is used up, whatever the provider calls the failure. */
function refine(code: string, detail: string): string {
  // A 429 whose detail reports a used-up quota becomes QUOTA_EXCEEDED. A 403 with the same words
  // stays AUTH.
  return code !== "AUTH" && isQuotaExceededError(detail) ? "QUOTA_EXCEEDED" : code;
}
