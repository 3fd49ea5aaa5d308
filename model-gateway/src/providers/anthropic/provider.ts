/*
 * Makes a `ModelProvider` that answers requests and lists models over the Messages API. A
 * completion loads the client and the catalogue, settles the model and the key, then hands a
 * stream function to `completeOnClient`, which runs the request. Errors of the client's own class
 * are sorted by `classified` and thrown again as a `ProviderError` with a record of the attempt.
 * Listing goes around the client with a plain JSON request.
 */
import type { ModelClientError } from "@quorvane-ai/kiv-llm-client";
import { API_VERSION } from "@quorvane-ai/kiv-llm-quorvane/api";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { ModelRef } from "../../call.ts";
import { ProviderError } from "../../errors.ts";
import type { ModelProvider } from "../../provider.ts";
import { failureFacts, parseRetryAfter } from "../../sources/retry.ts";
import { fetchJson, type HeaderMap, PROVIDER_SILENCE_MS } from "../../wire/endpoint.ts";
import { type ClientRoute, completeOnClient, loadClient } from "../client-completion.ts";
import { anthropicRoot, clientModelOf, loadAnthropicCatalog } from "./catalog.ts";
import { readAnthropicListing } from "./listing.ts";
import { anthropicProviderError } from "./provider-error.ts";

export interface AnthropicCompatibleOptions extends Pick<ClientRoute, "defaultEffort" | "onThinkingOmitted"> {
  ref: ModelRef;
  /** With or without "/v1". */
  baseUrl: string;
  /** Asked for every request. */
  apiKey: () => string | undefined | Promise<string | undefined>;
  fetch?: typeof fetch;
}

/** Anthropic itself, and every other endpoint that speaks its Messages API. */
export function anthropicCompatibleProvider(options: AnthropicCompatibleOptions): ModelProvider {
  const { ref, baseUrl, fetch, defaultEffort, onThinkingOmitted } = options;
  return {
    ref,
    supports_tool_choice: true,

    async complete(request) {
      const client = await loadClient();
      const model = clientModelOf(await loadAnthropicCatalog(), { ...ref, baseUrl });
      const apiKey = await waitFor(Promise.resolve(options.apiKey()), request.signal);
      const stream: ClientRoute["stream"] = (conversation, call) =>
        client.streamAnswer(model, conversation, { ...call, apiKey, fetch, timeoutMs: PROVIDER_SILENCE_MS });
      // Started after the client, the catalogue and the key are ready, so `duration_ms` covers the
      // request alone.
      const started = performance.now();
      try {
        return await completeOnClient({ model, stream, defaultEffort, onThinkingOmitted }, request);
      } catch (error) {
        // The class comes from the loaded client, because the import above brings in only its
        // type. Any other error passes through unchanged.
        if (!(error instanceof client.ModelClientError)) throw error;
        const failure = classified(error);
        const duration_ms = Math.round(performance.now() - started);
        const tries = [{ duration_ms, ...failureFacts(failure), message: failure.message }];
        const { message, status, timeout, code, retry_after_ms } = failure;
        // Built anew so that it can carry `tries`, which itself needs the facts of the first
        // error. The list has one entry, since a call makes one attempt here.
        throw new ProviderError(message, { status, timeout, code, retry_after_ms, tries });
      }
    },

    async listModels() {
      const authHeaders = async (): Promise<HeaderMap> => {
        const key = await options.apiKey();
        // With no key, or an empty one, the header is left out instead of being sent blank.
        return key ? { "x-api-key": key } : {};
      };
      // The root has lost any "/v1" or "/v1/messages" ending, so the path can add its own "/v1"
      // without doubling it.
      const listing = await fetchJson(
        { baseUrl: anthropicRoot(baseUrl), authHeaders, fetch },
        { path: "/v1/models?limit=1000", headers: { "anthropic-version": API_VERSION } },
      );
      return readAnthropicListing(listing).map(({ id }) => ({ id }));
    },
  };
}

/** Only the provider's own words are searched for a status: in a network failure, 443 is a port. */
function classified({ code, message, status = 0, retryAfter, networkCode }: ModelClientError): ProviderError {
  // Without a refusal there is no HTTP status to report, only whether time ran out and the
  // network's code.
  if (code !== "REFUSED") return new ProviderError(message, { timeout: code === "TIMEOUT", code: networkCode });
  // A redirect would be there again at every retry, which its status tells the gateway.
  if (status < 400) return new ProviderError(`provider http ${status}: redirects are not followed`, { status });
  // The client's own status isn't passed on; the one in the message decides, so "400 credit
  // balance is too low" ends as 402.
  return anthropicProviderError(message, { retry_after_ms: parseRetryAfter(retryAfter) });
}
