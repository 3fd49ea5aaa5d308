/*
 * Speaks OAuth 2.0 to one provider for one registered client: builds the address of the consent
 * page, trades the returned code for tokens, renews them and gives them back. Nothing is
 * remembered between calls, so the state, redirect address and verifier given to authorizationUrl
 * must be handed in again at exchange. oauth4webapi builds the requests and checks the answers,
 * while ProviderNetwork carries them by way of the custom fetch. Both kinds of token answer end in
 * the same conversion to a grant.
 */
import * as oauth from "oauth4webapi";
import type { OAuthGrant } from "../connections/connections.ts";
import type { ProviderNetwork } from "../provider-network.ts";
import type { OAuthAuth } from "../providers/provider.ts";
import type { OAuthClient } from "../store/oauth-clients.ts";

const UTF8_JSON = "application/json; charset=utf-8";

export interface Granted {
  grant: OAuthGrant;
  /** Unknown when the provider doesn't say. */
  scopes: string[] | undefined;
}

/** What a provider's authorization server is asked, on behalf of one registered client. */
export class AuthorizationServer {
  private readonly auth: OAuthAuth;
  private readonly client: OAuthClient;
  private readonly network: ProviderNetwork;
  private readonly server: oauth.AuthorizationServer;
  private readonly options: { [oauth.customFetch]: (url: string, request: RequestInit) => Promise<Response> };

  constructor(auth: OAuthAuth, client: OAuthClient, network: ProviderNetwork) {
    this.auth = auth;
    this.client = client;
    this.network = network;
    // Put together from the provider's settings, without discovery. Without a revocation address
    // the endpoint is left out, and revoke then throws before anything is sent.
    this.server = {
      issuer: auth.issuer,
      token_endpoint: auth.tokenUrl,
      ...(auth.revocationUrl && { revocation_endpoint: auth.revocationUrl }),
    };
    this.options = { [oauth.customFetch]: (url, request) => this.send(url, request) };
  }

  /**
   * An empty list counts as a choice and is kept; only a missing one falls back to the provider's
   * scopes.
   */
  get scopes(): readonly string[] {
    return this.client.requestedScopes ?? this.auth.scopes;
  }

  /** The page on which the person decides. */
  async authorizationUrl(redirectUri: string, state: string, verifier: string): Promise<string> {
    const url = this.network.addressOf(this.auth.authorizationUrl);
    const parameters = {
      response_type: "code",
      client_id: this.client.clientId,
      redirect_uri: redirectUri,
      scope: this.scopes.join(" "),
      state,
      code_challenge: await oauth.calculatePKCECodeChallenge(verifier),
      code_challenge_method: "S256",
      ...this.auth.authorizationParameters,
    };
    // The provider's own parameters were spread last, so they win over the standard ones, and set
    // replaces a parameter of that name already in the address.
    for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value);
    return url.href;
  }

  async exchange(callback: URLSearchParams, state: string, redirectUri: string, verifier: string): Promise<Granted> {
    // Throws when the state differs or the callback carries an error, so no code is sent for an
    // answer that isn't ours.
    const checked = oauth.validateAuthResponse(this.server, this.known, callback, state);
    const response = await oauth.authorizationCodeGrantRequest(
      this.server,
      this.known,
      this.secret,
      checked,
      redirectUri,
      verifier,
      this.options,
    );
    return this.granted(await oauth.processAuthorizationCodeResponse(this.server, this.known, response));
  }

  /** A provider that gives no new refresh token leaves the old one valid. */
  async refresh(refreshToken: string): Promise<Granted> {
    const response = await oauth.refreshTokenGrantRequest(
      this.server,
      this.known,
      this.secret,
      refreshToken,
      this.options,
    );
    const granted = this.granted(await oauth.processRefreshTokenResponse(this.server, this.known, response));
    // Works because granted leaves the key out when no token came: an undefined value there would
    // wipe the old one.
    return { ...granted, grant: { refreshToken, ...granted.grant } };
  }

  async revoke({ accessToken, refreshToken }: OAuthGrant): Promise<void> {
    const token = refreshToken ?? accessToken;
    const response = await oauth.revocationRequest(this.server, this.known, this.secret, token, this.options);
    await oauth.processRevocationResponse(response);
  }

  private get known(): oauth.Client {
    return { client_id: this.client.clientId };
  }

  /**
   * Sent in the body, not in a header, so it is carried over when send turns the form into JSON.
   */
  private get secret(): oauth.ClientAuth {
    return oauth.ClientSecretPost(this.client.clientSecret ?? "");
  }

  /**
   * The lifetime counts from the arrival of the answer: 3600 seconds become now plus 3,600,000 ms.
   * Scopes may be parted by spaces or commas, so "a,b c" gives three.
   */
  private granted({ access_token, refresh_token, expires_in, scope }: oauth.TokenEndpointResponse): Granted {
    return {
      grant: {
        type: "oauth2",
        clientId: this.client.clientId,
        accessToken: access_token,
        ...(refresh_token && { refreshToken: refresh_token }),
        ...(expires_in !== undefined && { expiresMs: Date.now() + expires_in * 1000 }),
      },
      scopes: scope?.split(/[\s,]+/),
    };
  }

  private async send(url: string, { headers, body }: RequestInit): Promise<Response> {
    const form = body instanceof URLSearchParams ? body : new URLSearchParams();
    const isJson = this.auth.takesJson === true;
    // Counted as a write because a code or refresh token may be spent even if the answer is lost.
    const { status, type, text } = await this.network.send(url, {
      method: "POST",
      headers: { ...Object.fromEntries(new Headers(headers)), ...(isJson && { "content-type": UTF8_JSON }) },
      body: isJson ? JSON.stringify(Object.fromEntries(form)) : form.toString(),
      writes: true,
    });
    // Response refuses any body, even an empty string, with a status such as 204, hence null.
    return new Response(text || null, { status, headers: { "content-type": type } });
  }
}
