/*
 * Fetches a provider's model listing and hands the parsed JSON to `parseModelListing`. `fetchText`
 * does the network part and sorts its failures into transport, abort and timeout errors.
 * `requestModelListing` then deals with the HTTP status and with text that isn't JSON. There is no
 * retry here, and no time limit beyond the one the caller's signal carries.
 */
import { LlmError } from "@quorvane-ai/kiv-llm/errors";
import { timeoutOf } from "@quorvane-ai/kiv-util-timeout";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import { attributionHeaders } from "./app-identity.ts";
import { type ModelListing, parseModelListing } from "./listing.ts";

/** The code of the time limit that bounds a listing request. */
export const LISTING_TIMEOUT = "LISTING_TIMEOUT";

/**
 * The base URL is expected without a slash at its end, since one is added here.
 */
export function listingUrl(baseURL: string): string {
  return `${baseURL}/models`;
}

/** Asks the provider for its models. `signal` carries the time limit. */
export async function requestModelListing(
  url: string,
  headers: Readonly<Record<string, string>>,
  signal: AbortSignal,
  send: typeof fetch = fetch,
): Promise<ModelListing> {
  const { status, text } = await fetchText(url, headers, signal, send);
  // This must come before the parsing: a refused request has an empty text, which would otherwise
  // be reported as an answer that isn't JSON.
  if (status < 200 || status > 299) throw new LlmError(`${url} answered HTTP ${status}`, `HTTP_${status}`, { status });
  let body: JsonValue;
  try {
    body = JSON.parse(text) as JsonValue;
  } catch (cause) {
    throw new LlmError(`${url} did not answer with JSON`, "INVALID_RESPONSE", { cause });
  }
  return parseModelListing(body);
}

async function fetchText(
  url: string,
  headers: Readonly<Record<string, string>>,
  signal: AbortSignal,
  send: typeof fetch,
): Promise<{ status: number; text: string }> {
  try {
    // The caller's headers are spread last and win over the defaults of the same name.
    const response = await send(url, {
      headers: { ...attributionHeaders(), accept: "application/json", ...headers },
      // A redirect would carry the credential to another site.
      redirect: "error",
      signal,
    });
    // The body is read inside the `try`, so a connection that breaks or a time limit that runs out
    // halfway is classified below as well.
    if (response.ok) return { status: response.status, text: await response.text() };
    await response.body?.cancel();
    return { status: response.status, text: "" };
  } catch (cause) {
    // The signal is asked, not the error, because a timeout and a cancellation both arrive through
    // it. `timeoutOf` tells them apart by the code of the time limit.
    if (!signal.aborted) throw new LlmError(`could not reach ${url}`, "TRANSPORT", { cause });
    const timeout = timeoutOf(signal, LISTING_TIMEOUT);
    const request = `Quorvane model listing request to ${url}`;
    if (timeout === undefined) throw new LlmError(`${request} was aborted`, "ABORTED", { cause });
    throw new LlmError(`${request} ${timeout.message}`, "TIMEOUT", { cause });
  }
}
