import { type JsonObject, REDACTED, redactUrl } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/text";
import { messageOf } from "@quorvane-ai/kiv-error";
import { ErrorSanitizer, wellFormedJson } from "@quorvane-ai/kiv-llm/wire";
import { idleWatchdog } from "@quorvane-ai/kiv-util-timeout";
import { isJsonObject, waitFor } from "@quorvane-ai/kiv-util-values";
import { GatewayError, ProviderError } from "../errors.ts";
import { cloudQuotaError } from "../sources/quota-errors.ts";
import { failureFacts, parseRetryAfter } from "../sources/retry.ts";
import { withoutTrailingSlashes } from "./hint-fields.ts";
import { isTimeoutOrAbort, netCauseOf } from "./net-cause.ts";

/** A provider that sends nothing for this long has failed. */
export const PROVIDER_SILENCE_MS = 120_000;
/** Room for a few large images in base64. */
const ANSWER_BYTES = 128 * 1024 * 1024;

export type HeaderMap = Record<string, string>;

export interface EndpointOptions {
  baseUrl: string;
  /** Asked for every request. All their values count as secrets. */
  authHeaders?: () => HeaderMap | Promise<HeaderMap>;
  fetch?: typeof fetch;
  /** For the product's cloud, whose 402 says that the credits have run out. */
  cloudErrors?: boolean;
  /** The settled refusal that a failed answer stands for, if any. */
  refusalOf?: (status: number, body: string) => GatewayError | undefined;
  silenceMs?: number;
}

export interface EndpointRequest {
  /** Appended to the base URL. */
  path: string;
  /** With a body the request is a POST, without one a GET. */
  body?: JsonObject | FormData;
  headers?: HeaderMap;
  signal?: AbortSignal;
}

export interface EndpointAnswer {
  headers: Headers;
  /** The body as it arrives. */
  texts(): AsyncGenerator<string>;
  json(): Promise<JsonObject>;
  /** For words of the provider that go into an error: it may have echoed the key. */
  mask: (text: string) => string;
}

/** One request to a provider, with `read` taking in a successful answer. It follows no redirect and never retries. */
export async function callEndpoint<T>(
  endpoint: EndpointOptions,
  request: EndpointRequest,
  read: (answer: EndpointAnswer) => Promise<T>,
): Promise<T> {
  const url = withoutTrailingSlashes(endpoint.baseUrl.trim()) + request.path;
  const started = performance.now();
  using silence = idleWatchdog(request.signal, endpoint.silenceMs ?? PROVIDER_SILENCE_MS, "PROVIDER_SILENT");
  let sanitizer = new ErrorSanitizer([]);
  const mask = (text: string): string => sanitizer.sanitize(text);
  try {
    const auth = await waitFor(Promise.resolve(endpoint.authHeaders?.() ?? {}), silence.signal);
    sanitizer = new ErrorSanitizer(Object.values(auth), REDACTED);
    const response = await (endpoint.fetch ?? fetch)(url, requestInit(auth, request, silence.signal));
    if (!response.ok) throw httpFailure(endpoint, response, await sanitizer.readBody(response));
    const texts = () => textsOf(response, () => silence.pulse());
    return await read({ headers: response.headers, texts, json: () => jsonOf(texts()), mask });
  } catch (error) {
    if (error instanceof GatewayError || request.signal?.aborted) throw error;
    const failure = error instanceof ProviderError ? error : networkFailure(url, error, silence.signal.aborted, mask);
    const { message, status, timeout, code, retry_after_ms, usage } = failure;
    const tries = [{ duration_ms: Math.round(performance.now() - started), ...failureFacts(failure), message }];
    throw new ProviderError(message, { status, timeout, code, retry_after_ms, usage, tries });
  }
}

export function fetchJson(endpoint: EndpointOptions, request: EndpointRequest): Promise<JsonObject> {
  return callEndpoint(endpoint, request, (answer) => answer.json());
}

function requestInit(auth: HeaderMap, { body, headers: own = {} }: EndpointRequest, signal: AbortSignal): RequestInit {
  const headers = new Headers(auth);
  if (body) headers.set("content-type", "application/json");
  for (const [name, value] of Object.entries(own)) headers.set(name, value);
  // The form's encoder sets it, with its boundary.
  if (body instanceof FormData) headers.delete("content-type");
  // A redirect would carry the key to whichever site it names. Left alone, it fails as its status and isn't retried.
  const init: RequestInit = { method: body ? "POST" : "GET", headers, signal, redirect: "manual" };
  return body ? { ...init, body: body instanceof FormData ? body : wellFormedJson(body) } : init;
}

function httpFailure(endpoint: EndpointOptions, { status, headers }: Response, body: string): Error {
  if (endpoint.cloudErrors && status === 402) return cloudQuotaError(body);
  return (
    endpoint.refusalOf?.(status, body) ??
    new ProviderError(`provider http ${status}: ${cutText(body, 200)}`, {
      status,
      retry_after_ms: parseRetryAfter(headers.get("retry-after")),
    })
  );
}

function networkFailure(url: string, error: unknown, silent: boolean, mask: (text: string) => string): ProviderError {
  const { code, detail } = netCauseOf(error);
  const why = detail ? `${messageOf(error)} (${detail})` : messageOf(error);
  const message = mask(`request to ${redactUrl(url)} failed: ${why}`).replaceAll(/\s+/g, " ");
  return new ProviderError(message, { timeout: silent || isTimeoutOrAbort(error), code });
}

async function* textsOf(response: Response, pulse: () => void): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let size = 0;
  for await (const bytes of response.body ?? []) {
    pulse();
    size += bytes.byteLength;
    if (size > ANSWER_BYTES) throw new GatewayError("provider_error", "the provider's answer is too large");
    yield decoder.decode(bytes, { stream: true });
  }
}

async function jsonOf(texts: AsyncIterable<string>): Promise<JsonObject> {
  return parseAnswer((await Array.fromAsync(texts)).join(""));
}

/** The parser's own message is left out, since it quotes the text. */
export function parseAnswer(text: string): JsonObject {
  let answer: unknown;
  try {
    answer = JSON.parse(text);
  } catch {
    throw new ProviderError("the provider's answer is not JSON");
  }
  if (!isJsonObject(answer)) throw new ProviderError("the provider's answer is not a JSON object");
  return answer;
}
