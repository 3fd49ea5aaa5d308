/*
 * Fetches a model listing and turns the library's failures into one error type with a code and,
 * for HTTP failures, a numeric status. The caller owns the signal and tells through `timedOut`
 * whether its own time limit ended the request.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";
import { type ModelListing, requestModelListing as requestListing } from "@quorvane-ai/kiv-llm-quorvane/api";
import type { HeaderMap } from "../wire/endpoint.ts";

export const ACCOUNT_CREDENTIAL_HEADER = "x-kiv-auth-token";

const HTTP_CODE = /^HTTP_(\d+)$/;

export class AccountModelListingError extends HarnessError {
  declare readonly code: "TIMEOUT" | "ABORTED" | "TRANSPORT" | "INVALID_RESPONSE" | `HTTP_${number}`;
  readonly status: number | undefined;

  constructor(message: string, code: string) {
    super(message, code);
    // "HTTP_404" gives 404, while "TIMEOUT" doesn't match and leaves the status undefined.
    const status = HTTP_CODE.exec(code)?.[1];
    this.status = status === undefined ? undefined : Number(status);
  }
}

/** `credential` is an account's token, or the headers that carry a key. Redirects are refused. */
export async function requestModelListing(
  url: string,
  credential: string | HeaderMap,
  send: typeof fetch | undefined,
  signal: AbortSignal,
  timedOut: () => boolean = () => false,
): Promise<ModelListing> {
  const headers = typeof credential === "string" ? { [ACCOUNT_CREDENTIAL_HEADER]: credential } : credential;
  try {
    return await requestListing(url, headers, signal, send);
  } catch (error) {
    if (!(error instanceof HarnessError)) throw error;
    // A time limit can surface as an abort or a transport failure, so these codes become "TIMEOUT"
    // once the caller confirms it. Other codes, such as an HTTP status, are kept even then.
    if (["TIMEOUT", "ABORTED", "TRANSPORT"].includes(error.code) && timedOut()) {
      throw new AccountModelListingError(`Quorvane model listing request to ${url} timed out`, "TIMEOUT");
    }
    // Without its cause, which may quote a header.
    throw new AccountModelListingError(error.message, error.code);
  }
}
