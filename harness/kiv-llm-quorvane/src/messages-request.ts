import { API_VERSION, credentialHeaders } from "./api-terms.ts";
import { attributionHeaders } from "./app-identity.ts";
import type { QuorvaneConnection } from "./connection.ts";
import { sanitizerFor } from "./error-detail.ts";
import { malformed } from "./event-stream.ts";
import { refusalOf } from "./provider-error.ts";

/** Sends a request, and answers the event stream once the provider has accepted it. */
export async function sendMessages(
  connection: QuorvaneConnection,
  payload: string,
  signal: AbortSignal,
): Promise<ReadableStream<Uint8Array>> {
  const response = await fetch(`${connection.baseURL}/messages`, {
    method: "POST",
    headers: {
      ...attributionHeaders(),
      accept: "text/event-stream",
      "content-type": "application/json",
      "anthropic-version": API_VERSION,
      ...credentialHeaders(connection.credential),
    },
    body: payload,
    // A redirect would carry the credential to another site.
    redirect: "error",
    signal,
  });
  if (!response.ok) throw await refusalOf(response, sanitizerFor(connection.credential));
  if (response.body === null) throw malformed("Quorvane Messages answered without a body");
  return response.body;
}
