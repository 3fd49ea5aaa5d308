import { LlmError } from "@quorvane-ai/kiv-llm";
import { attributionHeaders } from "@quorvane-ai/kiv-llm-quorvane/api";

declare module "@quorvane-ai/trellon" {
  interface Events {
    /** Answers the headers of a request to another provider. The harness's own are set afterwards. */
    "llm-omni/request-headers"(
      request: RequestDescription,
      headers: Headers,
      next: () => Headers | Promise<Headers>,
    ): Headers | Promise<Headers>;
  }
}

/** The request whose headers are being prepared. */
export interface RequestDescription {
  readonly provider: string;
  readonly model: string;
  readonly baseURL: string;
  readonly sessionId?: string;
  readonly purpose?: string;
}

/** Answers the headers to send. */
export type PrepareHeaders = (request: RequestDescription, headers: Headers) => Headers | Promise<Headers>;

/** The headers of one call by lower-case name: the configured ones, as plugins want them, and the harness's own. */
export async function requestHeaders(
  configured: Readonly<Record<string, string>>,
  request: RequestDescription,
  prepare: PrepareHeaders,
): Promise<Record<string, string>> {
  try {
    const headers = new Headers(await prepare(Object.freeze({ ...request }), new Headers(configured)));
    for (const [name, value] of Object.entries(attributionHeaders())) headers.set(name, value);
    return Object.fromEntries(headers);
  } catch (cause) {
    const message = `omni request header preparation failed for provider "${request.provider}": ${diagnosticOf(cause)}`;
    throw new LlmError(message, "REQUEST_HEADERS", { cause });
  }
}

function diagnosticOf(thrown: unknown): string {
  // The platform's own message quotes the header's value, which may be a key.
  if (thrown instanceof TypeError) {
    return "TypeError during header preparation; check the contributing plugin's header names, values, and configuration";
  }
  if (Error.isError(thrown)) return thrown.message;
  return "the contributing plugin threw a non-Error value; throw an Error with a safe diagnostic";
}
