import { ErrorSanitizer } from "@quorvane-ai/kiv-llm/wire";
import { idleWatchdog } from "@quorvane-ai/kiv-util-timeout";
import { isRecord, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { malformed, ModelClientError, refusal } from "./client-error.ts";
import { objectOf, parseObject, textOf } from "./json-members.ts";

export interface HttpOptions {
  readonly fetch?: typeof fetch;
  readonly signal?: AbortSignal;
  /** The longest silence of the provider. By default two minutes. */
  readonly timeoutMs?: number;
}

export interface HttpRequest extends HttpOptions {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  /** With a body the request is a POST. */
  readonly body?: string | URLSearchParams;
  /** What must not show in an error: keys, or the values of the headers that carry them. */
  readonly secrets: readonly string[];
}

const DEFAULT_TIMEOUT_MS = 120_000;
/** Of an answer in one piece, and of one event of a stream. */
export const LONGEST_DOCUMENT = 32 * 1024 * 1024;

/** The body of an accepted request as it arrives. Leaving early closes the connection. It never retries. */
export async function* fetchTexts(request: HttpRequest): AsyncGenerator<string, void, undefined> {
  const { url, headers, body, signal, timeoutMs = DEFAULT_TIMEOUT_MS } = request;
  using silence = idleWatchdog(signal, timeoutMs, "PROVIDER_SILENT");
  try {
    const response = await (request.fetch ?? fetch)(url, {
      method: body === undefined ? "GET" : "POST",
      headers,
      body,
      // A redirect would carry the credential to another site. Left alone, it fails as its status.
      redirect: "manual",
      signal: silence.signal,
    });
    if (!response.ok) throw await refusalOf(response, request.secrets);
    for await (const text of decoded(response)) {
      silence.pulse();
      yield text;
    }
  } catch (error) {
    signal?.throwIfAborted();
    if (error instanceof ModelClientError) throw error;
    const origin = URL.parse(url)?.origin ?? "the provider";
    if (silence.signal.aborted) throw new ModelClientError(`${origin} timed out: it has fallen silent`, "TIMEOUT");
    throw connectionFailure(origin, error, request.secrets);
  }
}

export async function fetchObject(request: HttpRequest): Promise<JsonObject> {
  const document = parseObject(await headOf(fetchTexts(request), LONGEST_DOCUMENT));
  if (document === undefined) throw malformed("it is no JSON object");
  return document;
}

/** The kind and the message of an error object, in one line. */
export function errorLine({ type, code, status, message }: JsonObject): string {
  const kinds = [...new Set([textOf(type), textOf(code), textOf(status)])].filter((kind) => kind !== "").join(" ");
  return [kinds, textOf(message)].filter((part) => part !== "").join(": ");
}

export function endpointUrl(baseUrl: string, path: string): string {
  let root = baseUrl.trim();
  while (root.endsWith("/")) root = root.slice(0, -1);
  return root + path;
}

async function refusalOf(response: Response, secrets: readonly string[]): Promise<ModelClientError> {
  const sanitizer = new ErrorSanitizer(secrets);
  const body = await sanitizer.readBody(response);
  const error = objectOf(parseObject(body)?.error);
  // A proxy names the failure of the provider behind it in members of its own.
  const words = textOf(error.message) === "" || error.metadata !== undefined ? body : errorLine(error);
  return refusal(response.status, sanitizer.sanitize(words), response.headers.get("retry-after") ?? undefined);
}

function connectionFailure(origin: string, error: unknown, secrets: readonly string[]): ModelClientError {
  const cause = isRecord(error) && isRecord(error.cause) ? error.cause : {};
  const networkCode = typeof cause.code === "string" ? cause.code : undefined;
  const reasons = [error instanceof Error ? error.message : undefined, networkCode, cause.message];
  const why = reasons.filter((reason) => typeof reason === "string" && reason !== "").join(", ");
  const message = `the connection to ${origin} failed: ${new ErrorSanitizer(secrets).sanitize(why)}`;
  return new ModelClientError(message, "TRANSPORT", { networkCode });
}

async function* decoded({ body }: Response): AsyncGenerator<string, void, undefined> {
  const decoder = new TextDecoder();
  for await (const bytes of body ?? []) yield decoder.decode(bytes, { stream: true });
}

/** Stops reading once it has so many characters. */
async function headOf(texts: AsyncIterable<string>, length: number): Promise<string> {
  let head = "";
  for await (const text of texts) {
    head += text;
    if (head.length >= length) break;
  }
  return head;
}
