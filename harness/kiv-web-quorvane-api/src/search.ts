/*
 * Runs one search in a fixed order: list the sources, settle on a credential, refuse the default
 * address, post the query, read the hits. Readiness is judged on a list built by the same rules
 * and for the same path, but for a provider that the caller names, whereas a search takes it from
 * the conversation.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { WebError, type WebSearchRequest, type WebSearchResult, type WebSource } from "@quorvane-ai/kiv-web";
import { firstSources, ServiceError, sourceOf } from "@quorvane-ai/kiv-web/wire";
import type { Context } from "@quorvane-ai/trellon";
import { authenticate, isQuorvaneWebAuthReady } from "./auth/authenticate.ts";
import { conversationProvider } from "./auth/credential-source.ts";
import { assertRealEndpoint, postSearch } from "./auth/post-search.ts";
import { credentialSources, KEY_SETTING, URL_SETTING } from "./credential-rules.ts";
import type { WebApiConfig } from "./plugin.ts";

const PATH = "/web/search";
const DEFAULT_MAX_RESULTS = 8;

const OWN_ENDPOINT_RECOVERY = `Search sends the API key under ${KEY_SETTING} to ${URL_SETTING}. If that endpoint is not intended, guide the user to correct ${URL_SETTING} and ${KEY_SETTING}, or to remove both so search uses the Quorvane credential of the conversation.`;
const DERIVED_ENDPOINT_RECOVERY = `Search derives this endpoint from the base URL of the Quorvane model provider whose credential it uses. If that endpoint is not intended, guide the user to check that provider's base URL on the Models page, or to set ${URL_SETTING} to a trusted Quorvane endpoint and ${KEY_SETTING} to the credential reference of its API key.`;

export function isReady(ctx: Context, config: WebApiConfig, llmProvider: string): Promise<boolean> {
  return isQuorvaneWebAuthReady(credentialSources(ctx, config, llmProvider), PATH);
}

export async function search(
  ctx: Context,
  config: WebApiConfig,
  { query, maxResults = DEFAULT_MAX_RESULTS }: WebSearchRequest,
  signal: AbortSignal,
): Promise<WebSearchResult> {
  const sources = credentialSources(ctx, config, conversationProvider(ctx));
  const authentication = await authenticate(sources, PATH, "Quorvane web", signal);
  // Undefined means that no source had a credential. A misconfigured source doesn't get here,
  // since authenticate throws its message.
  if (authentication === undefined) {
    // One way per source, in the same order. For an API key followed by the account, the user is
    // told to export or store the key, or to sign in.
    const ways = sources.map((source) =>
      source.kind === "api-key" && source.key.kind === "stored"
        ? `export ${source.key.ref} in the launching environment or store it as a credential of that name`
        : "sign in with a Quorvane account",
    );
    throw new WebError(
      `Quorvane search has no credential; guide the user to ${ways.join(", or to ")}`,
      "WEB_PROVIDER_CREDENTIAL_MISSING",
    );
  }
  // This has to come before the post, which is where the credential leaves.
  assertRealEndpoint(authentication, `export QUORVANE_BASE_URL, or set ${URL_SETTING} and ${KEY_SETTING}`);
  // The test matches the first branch of credentialSources, so the advice fits where the address
  // came from.
  const recovery = config.searchBaseURL ? OWN_ENDPOINT_RECOVERY : DERIVED_ENDPOINT_RECOVERY;
  const body = { query, max_results: maxResults };
  // The limit goes to the service and is applied again to its answer, which may hold more.
  return firstSources(await postSearch(authentication, { body, recovery, read: sourcesIn }, signal), maxResults);
}

/** One item that breaks the format puts the whole answer in doubt. */
function sourcesIn(answer: unknown): WebSource[] {
  const results = isRecord(answer) ? answer.results : undefined;
  if (!Array.isArray(results)) throw new ServiceError("invalid answer: it has no list of results");
  return results.map((item: unknown, index) => {
    // An item that is no object yields undefined fields, which fail the check below.
    const { url, title, snippet, summary, date } = isRecord(item) ? item : {};
    const source = sourceOf({ url, title, snippet, summary, publishedAt: date });
    // A missing or null summary passes, and so does a null date. A missing date, title or snippet
    // doesn't.
    const texts = [title, snippet, summary ?? "", date === null ? "" : date];
    if (source !== undefined && texts.every((text) => typeof text === "string")) return source;
    // The count starts at one. postSearch catches this error and adds the endpoint and the
    // recovery advice.
    throw new ServiceError(`invalid answer: result ${index + 1} is malformed`);
  });
}
