/*
 * Searches by sending a model a message that lets it use its server's search tool, then takes the
 * hits out of the reply. Each search builds its source list anew from the settings, the launch
 * environment and the conversation's provider, then authenticates, notes the request in the
 * session and posts it. Signing, masking and the form of failures come from the shared
 * authentication code.
 */
import type {} from "@quorvane-ai/kiv-agent";
import type { CredentialRef } from "@quorvane-ai/kiv-credentials";
import { launchEnvironmentOf } from "@quorvane-ai/kiv-launch-environment";
import { DEFAULT_BASE_URL } from "@quorvane-ai/kiv-llm-quorvane";
import {
  WebError,
  type WebSearchProvider,
  type WebSearchRequest,
  type WebSearchResult,
  type WebSource,
} from "@quorvane-ai/kiv-web";
import {
  ACCOUNT_PROVIDER,
  accountSource,
  assertRealEndpoint,
  authenticate,
  conversationProvider,
  type CredentialSource,
  isQuorvaneWebAuthReady,
  postSearch,
  storedKey,
} from "@quorvane-ai/kiv-web-quorvane-api/auth";
import { firstSources, maskSecrets, messagesSearchBody, messagesSearchSources } from "@quorvane-ai/kiv-web/wire";
import type { Context } from "@quorvane-ai/trellon";
import type { QuorvaneSearchConfig } from "./plugin.ts";

/** Not the chat's variable: a gateway for chat seldom has the search tool. */
export const BASE_URL_VARIABLE = "QUORVANE_SEARCH_BASE_URL";

const PATH = "/messages";
/**
 * postSearch adds this to a failure of the endpoint, after the address that was used.
 */
const RECOVERY =
  "Search endpoint configuration is separate from chat. If that endpoint is not intended, guide the user to Plugins > Built-in plugin settings > Web search and fetch, select Quorvane (legacy) under Search, and change and save its Base URL. If that settings page is unavailable, the user can set web-search-quorvane.baseURL to a trusted Quorvane endpoint.";

/** Has a Quorvane model use the search tool of its own server, and takes the hits from its answer. */
export class QuorvaneSearchProvider implements WebSearchProvider {
  readonly id = "quorvane-legacy";
  readonly description = "Quorvane (legacy)";
  private readonly ctx: Context;
  private readonly config: QuorvaneSearchConfig;
  private readonly keyRef: CredentialRef;

  constructor(ctx: Context, config: QuorvaneSearchConfig, keyRef: CredentialRef) {
    this.ctx = ctx;
    this.config = config;
    this.keyRef = keyRef;
  }

  /**
   * Says nothing about credentials: ready answers that.
   */
  available(): boolean {
    return true;
  }

  ready(llmProvider: string): Promise<boolean> {
    return isQuorvaneWebAuthReady(this.credentialSources(llmProvider), PATH);
  }

  async search({ query, maxResults }: WebSearchRequest, signal: AbortSignal): Promise<WebSearchResult> {
    const { ctx, config } = this;
    const sources = this.credentialSources(conversationProvider(ctx));
    const authentication = await authenticate(sources, PATH, "Quorvane search", signal);
    // Reached when no source has a credential. A stored key that is blank fails earlier, inside
    // authenticate.
    if (authentication === undefined) throw missingKey(this.keyRef);
    assertRealEndpoint(authentication, `export ${BASE_URL_VARIABLE}, or set web-search-quorvane.baseURL`);

    const { apiVersion } = config;
    const body = messagesSearchBody(query, config);
    // An address can carry a user name and password, which must not end up in the session's
    // record.
    const endpoint = maskSecrets(authentication.endpoint);
    // Without an agent service or a current initiator nothing is recorded, and the search goes on.
    const session = ctx.get("agents")?.currentInitiator()?.session;
    // Comes before the post, so a request that then fails is on record too. The credential headers
    // aren't part of it.
    session?.append("web/quorvane-search-llm-request", { endpoint, apiVersion, body });

    // postSearch lays the credential headers over these, so a header here can't replace one of
    // them.
    const post = { body, headers: { "anthropic-version": apiVersion }, recovery: RECOVERY, read: sourcesIn };
    return firstSources(await postSearch(authentication, post, signal), maxResults);
  }

  /** The account pays only for the searches of a conversation that it pays for too. */
  private credentialSources(llmProvider: string | undefined): CredentialSource[] {
    const { ctx, config } = this;
    // An empty setting counts as unset, hence || and not ??. The setting wins over the variable,
    // and the default that remains is refused by assertRealEndpoint.
    const baseURL = config.baseURL || launchEnvironmentOf(ctx).get(BASE_URL_VARIABLE)?.value || DEFAULT_BASE_URL;
    // A literal key wins over a stored one: with both "literal" and "stored" at hand, "literal" is
    // sent.
    const apiKey: CredentialSource = {
      kind: "api-key",
      baseURL,
      key: config.apiKey ? { kind: "literal", value: config.apiKey } : storedKey(ctx, this.keyRef),
    };
    // Both sources share one address, so the choice affects who pays and not where the query goes.
    // The key is next in line if the account has no token.
    return llmProvider === ACCOUNT_PROVIDER ? [accountSource(ctx, baseURL), apiKey] : [apiKey];
  }
}

/**
 * No search blocks at all is a failure, but blocks with no hits are a valid empty result. The
 * error is a WebError, so postSearch passes it on without the endpoint advice.
 */
function sourcesIn(answer: unknown): WebSource[] {
  const sources = messagesSearchSources(answer);
  if (sources !== undefined) return sources;
  throw new WebError(
    "Quorvane returned no web_search_tool_result blocks; the request may not have triggered native web search",
    "WEB_PROVIDER_ERROR",
  );
}

function missingKey(ref: CredentialRef): WebError {
  return new WebError(
    `Quorvane search has no API key for "${ref}"; store it through the credentials service (the web Models page writes it), export it in the launching environment, or set a literal "apiKey" in the web-search-quorvane config; a conversation using a Quorvane Account model searches with the account sign-in instead`,
    "WEB_PROVIDER_CREDENTIAL_MISSING",
  );
}
