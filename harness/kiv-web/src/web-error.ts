/*
 * Gives failures of web search and web fetch one error class with a closed set of codes.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";

export type WebErrorCode =
  | "WEB_DUPLICATE_PROVIDER"
  | "WEB_PROVIDER_CONFIGURED_MISSING"
  | "WEB_PROVIDER_CONFIGURED_UNAVAILABLE"
  | "WEB_PROVIDER_UNAVAILABLE"
  | "WEB_PROVIDER_AMBIGUOUS"
  | "WEB_INVALID_URL"
  | "WEB_BLOCKED_URL"
  | "WEB_UNSUPPORTED_CONTENT_TYPE"
  | "WEB_FETCH_TIMEOUT"
  | "WEB_ABORTED"
  | "WEB_PROVIDER_ERROR"
  | "WEB_PROVIDER_CREDENTIAL_MISSING";

export class WebError extends HarnessError {
  /**
   * Narrows the inherited type only. A real field would reset the code after `super` has set it.
   */
  declare readonly code: WebErrorCode;

  constructor(message: string, code: WebErrorCode, options?: ErrorOptions) {
    super(message, code, options);
  }
}
