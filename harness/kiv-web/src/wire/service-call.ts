import { errorChain } from "@quorvane-ai/kiv-llm/errors";
import { ErrorSanitizer, wellFormedJson } from "@quorvane-ai/kiv-llm/wire";
import { headOfText } from "@quorvane-ai/kiv-output-retention";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { basicTokenOf, maskSecrets, secretsInAddress } from "./mask-secrets.ts";
import { readCapped } from "./read-capped.ts";

const MAX_ANSWER_MEBIBYTES = 5;
const MAX_DETAIL_CHARS = 300;

export interface ServiceRequest {
  /** User info in it is sent as basic authentication. */
  readonly endpoint: string;
  readonly method: "GET" | "POST" | "DELETE";
  readonly headers?: Readonly<Record<string, string>>;
  /** Sent as JSON. */
  readonly body?: JsonObject;
  /** The credentials among the headers. */
  readonly secrets?: readonly string[];
}

export interface ServiceAnswer {
  readonly headers: Headers;
  readonly text: string;
}

/** A search service gave no usable answer. It has no cause, because only its own message is masked. */
export class ServiceError extends Error {
  /** When the service refused the request. */
  readonly status: number | undefined;

  constructor(message: string, status?: number) {
    super(message);
    this.status = status;
  }
}

/** One request to a search service. Every failure is a `ServiceError`; the signal tells whether it was an abort. */
export async function callService(request: ServiceRequest, signal: AbortSignal): Promise<ServiceAnswer> {
  const url = URL.parse(request.endpoint);
  if (url === null || !/^https?:$/.test(url.protocol))
    throw new ServiceError("the endpoint is no http or https address");
  const secrets = [...(request.secrets ?? []), ...secretsInAddress(url.href)];
  try {
    const response = await send(url, request, signal);
    if (!response.ok) throw await refusalOf(response, secrets);
    const { bytes, isCut } = await readCapped(response, MAX_ANSWER_MEBIBYTES * 1024 ** 2);
    if (isCut) throw new ServiceError(`the answer is larger than ${MAX_ANSWER_MEBIBYTES} MiB`);
    return { headers: response.headers, text: new TextDecoder().decode(bytes) };
  } catch (error) {
    throw error instanceof ServiceError ? error : new ServiceError(maskSecrets(errorChain(error), secrets));
  }
}

export function jsonOf({ text }: ServiceAnswer): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // The parser's message quotes the answer, which may echo a key.
    throw new ServiceError("the answer is not JSON");
  }
}

function send(url: URL, { method, headers, body }: ServiceRequest, signal: AbortSignal): Promise<Response> {
  const basicToken = basicTokenOf(url);
  return fetch(url.origin + url.pathname + url.search, {
    method,
    headers: {
      accept: "application/json",
      ...(body && { "content-type": "application/json" }),
      ...(basicToken && { authorization: `Basic ${basicToken}` }),
      ...headers,
    },
    ...(body && { body: wellFormedJson(body) }),
    // A redirect would carry the key along to another site.
    redirect: "error",
    signal,
  });
}

async function refusalOf(response: Response, secrets: readonly string[]): Promise<ServiceError> {
  const detail = headOfText(maskSecrets(await new ErrorSanitizer(secrets).readBody(response)), MAX_DETAIL_CHARS);
  return new ServiceError(`HTTP ${response.status}${detail && `: ${detail}`}`, response.status);
}
