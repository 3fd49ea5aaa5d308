/*
 * Probes an endpoint for its models before it is saved as a route. The key and address are checked
 * first, then the protocol decides the listing's URL, the headers and the reader of the answer.
 * Failures of the endpoint come out as `DISCOVERY_FAILED`, a bad key as `INVALID_CREDENTIAL`, and
 * the caller's own abort as its own reason.
 */
import {
  type DiscoveredModel,
  type DiscoveryRequest,
  errorChain,
  LlmError,
  normalizeApiKey,
} from "@quorvane-ai/kiv-llm";
import { isProtocolId, keyHeaders } from "@quorvane-ai/kiv-llm-client";
import { attributionHeaders } from "@quorvane-ai/kiv-llm-quorvane/api";
import { ErrorSanitizer } from "@quorvane-ai/kiv-llm/wire";
import { baseUrlFault } from "../routes/base-url.ts";
import { readGeminiListing, readListing } from "./model-listing.ts";

/**
 * That is 8,388,608 bytes; an answer of exactly this size still passes.
 */
const RESPONSE_LIMIT = 8 * 1024 ** 2;
/** The largest pages that these two hand out. */
const GEMINI_LISTING_LIMIT = 1000;
const ANTHROPIC_LISTING_LIMIT = 1000;
const PROBE_TIMEOUT_MS = 30_000;

/** Asks an endpoint that is being set up which models it has. */
export async function discoverModels(
  { baseURL = "", protocol, apiKey }: DiscoveryRequest,
  signal?: AbortSignal,
): Promise<DiscoveredModel[]> {
  const key = apiKey === undefined ? undefined : probeKey(apiKey);
  const fault = baseUrlFault(baseURL);
  if (fault !== undefined) throw failed(`this provider's base URL ${fault}`);
  const url = listingUrl(baseURL, protocol);
  const body = parseListing(url, await fetchListing(url, protocol, key, signal));
  return protocol === "google-generative-ai" ? readGeminiListing(body) : readListing(body);
}

/**
 * No key at all means a probe without one, but a blank key is refused, so that a slip isn't taken
 * for that wish.
 */
function probeKey(raw: string): string {
  const key = normalizeApiKey(raw);
  if (key.ok) return key.value;
  const message =
    key.reason === "empty"
      ? "this provider's API key is blank; enter it on the Models page, or clear it to probe unauthenticated"
      : "this provider's API key contains characters no HTTP header can carry; paste the raw key only";
  throw new LlmError(message, "INVALID_CREDENTIAL");
}

function listingUrl(baseURL: string, protocol: string | undefined): string {
  let base = baseURL.trim();
  while (base.endsWith("/")) base = base.slice(0, -1);
  if (protocol === "google-generative-ai") return `${base}/models?pageSize=${GEMINI_LISTING_LIMIT}`;
  if (protocol === "anthropic-messages")
    return `${base.replace(/\/v1$/, "")}/v1/models?limit=${ANTHROPIC_LISTING_LIMIT}`;
  return `${base}/models`;
}

async function fetchListing(
  url: string,
  protocol: string | undefined,
  key: string | undefined,
  caller: AbortSignal | undefined,
): Promise<string> {
  const sanitizer = new ErrorSanitizer([key ?? ""]);
  // The signal stays in force while the body is read, so the 30 seconds cover the whole exchange.
  const signal = AbortSignal.any([AbortSignal.timeout(PROBE_TIMEOUT_MS), ...(caller ? [caller] : [])]);
  try {
    // A redirect would carry the key to another site. Left alone, it fails as its status.
    const response = await fetch(url, { headers: probeHeaders(protocol, key), redirect: "manual", signal });
    // The `await` keeps a failure in mid-body inside this try, where it gets its message.
    if (response.ok) return await readBounded(url, response);
    const words = sanitizer.sanitize(await sanitizer.readBody(response));
    throw failed(`${url} answered HTTP ${response.status}: ${words || "no detail"}`);
  } catch (error) {
    // Goes first, so that a cancelled probe isn't reported as an unreachable endpoint.
    caller?.throwIfAborted();
    if (error instanceof LlmError) throw error;
    throw failed(`${url} can't be reached: ${sanitizer.sanitize(errorChain(error))}`);
  }
}

function probeHeaders(protocol: string | undefined, key: string | undefined): Record<string, string> {
  // Without a known protocol the key is sent as for OpenAI, in line with the plain "/models"
  // address.
  const api = isProtocolId(protocol) ? protocol : "openai-completions";
  return { accept: "application/json", ...keyHeaders(api, key), ...attributionHeaders() };
}

async function readBounded(url: string, { headers, body }: Response): Promise<string> {
  const tooLong = () => failed(`${url} answered with more than ${RESPONSE_LIMIT} bytes`);
  // Only a shortcut: a missing length becomes 0 and passes, so the count in the loop is what
  // enforces the limit.
  if (Number(headers.get("content-length")) > RESPONSE_LIMIT) {
    await body?.cancel();
    throw tooLong();
  }
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  // Leaving the loop cancels the body.
  for await (const chunk of body ?? []) {
    bytes += chunk.length;
    if (bytes > RESPONSE_LIMIT) throw tooLong();
    chunks.push(chunk);
  }
  // Joined before decoding, since a character of several bytes may be split between two chunks.
  return new TextDecoder().decode(Buffer.concat(chunks));
}

function parseListing(url: string, text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw failed(`${url} answered with something that is no JSON; check the base URL`);
  }
}

function failed(message: string): LlmError {
  return new LlmError(message, "DISCOVERY_FAILED");
}
