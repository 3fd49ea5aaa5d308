import { attributionHeaders, credentialHeaders, DEFAULT_BASE_URL } from "@quorvane-ai/kiv-llm-quorvane";
import { type JsonObject, waitFor } from "@quorvane-ai/kiv-util-values";
import { WebError } from "@quorvane-ai/kiv-web";
import { callService, jsonOf, maskSecrets, ServiceError } from "@quorvane-ai/kiv-web/wire";
import { type Authentication, searchAborted } from "./authenticate.ts";

interface SearchPost<Result> {
  readonly body: JsonObject;
  readonly headers?: Readonly<Record<string, string>>;
  /** Reads the answer's JSON. A `ServiceError` from it counts as a failure of the endpoint. */
  readonly read: (answer: unknown) => Result;
  /** Tells the model how the user can correct the endpoint. */
  readonly recovery: string;
}

/** The default address leads nowhere, so nothing is sent to it. */
export function assertRealEndpoint({ endpoint }: Authentication, advice: string): void {
  if (URL.parse(endpoint)?.origin !== new URL(DEFAULT_BASE_URL).origin) return;
  throw new WebError(`Quorvane search has no address; guide the user to ${advice}`, "WEB_PROVIDER_ERROR");
}

/** Tried once. A failure names the endpoint, since a wrong one is the likeliest cause. */
export async function postSearch<Result>(
  { endpoint, credential, reject }: Authentication,
  { body, headers, read, recovery }: SearchPost<Result>,
  signal: AbortSignal,
): Promise<Result> {
  const signed = credentialHeaders(credential);
  const secrets = Object.values(signed);
  try {
    const allHeaders = { ...attributionHeaders(), ...headers, ...signed };
    return read(jsonOf(await callService({ endpoint, method: "POST", headers: allHeaders, body, secrets }, signal)));
  } catch (error) {
    if (signal.aborted) throw searchAborted(error);
    if (!(error instanceof ServiceError)) throw error;
    // The refusal is what the caller must hear, whether or not the account takes the report.
    if (error.status === 401 && reject) await waitFor(Promise.try(reject), signal).catch(() => {});
    const shown = JSON.stringify(maskSecrets(endpoint, secrets));
    throw new WebError(
      `Quorvane search failed: ${error.message}\n\nThe web request used endpoint ${shown}. ${recovery} Only the user should choose or change the endpoint.`,
      "WEB_PROVIDER_ERROR",
    );
  }
}
