/*
 * Plays the OAuth provider in memory, with PKCE, and guards the model calls that follow. A sign-in
 * goes from `authorize`, which keeps the query under a fresh code, to `token`, which spends that
 * code or a refresh token and answers with a new pair from `grant`. `refusal` then looks up the
 * access token that a model call brings. The map of codes and the two sets of tokens are the
 * shared state, so a token works as long as it stands in its set.
 */
import { createHash, randomUUID } from "node:crypto";
import type { IncomingHttpHeaders } from "node:http";
import type { SeenRequest } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { OAuthCredential } from "../sign-in/credentials.ts";
import type { SubscriptionSettings } from "../sign-in/subscription-settings.ts";
import type { JsonAnswer, ModelRefusal } from "./script.ts";

const CLIENT_ID = "local-client";

/** The sign-in service of the subscription, with one account. Codes and refresh tokens are good for one use. */
export class SubscriptionAccount {
  readonly id = "account-1";
  /** The life of the access tokens that are issued from now on. */
  tokenSeconds = 3600;
  /**
   * Asked anew whenever `settings` is read, so the address may become known after the account has
   * been built.
   */
  private readonly origin: () => string;
  private readonly codes = new Map<string, URLSearchParams>();
  private readonly accessTokens = new Set<string>();
  private readonly refreshTokens = new Set<string>();

  constructor(origin: () => string) {
    this.origin = origin;
  }

  /** With these a client signs in here. */
  get settings(): SubscriptionSettings {
    const origin = this.origin();
    return {
      baseUrl: `${origin}/backend-api`,
      authorizeUrl: `${origin}/oauth/authorize`,
      tokenUrl: `${origin}/oauth/token`,
      clientId: CLIENT_ID,
      redirectUri: "http://127.0.0.1:0/auth/callback",
    };
  }

  /** What a finished sign-in leaves behind. */
  grant(): OAuthCredential {
    // The random `jti` keeps two tokens apart that would otherwise carry the same claims, and the
    // account id is the one that `refusal` expects in the header.
    const claims = { jti: randomUUID(), "https://api.openai.com/auth": { chatgpt_account_id: this.id } };
    const access = `e30.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.signature`;
    const refresh = `refresh-${randomUUID()}`;
    this.accessTokens.add(access);
    this.refreshTokens.add(refresh);
    // `expires` is in milliseconds: 3600 seconds lie 3,600,000 ahead. The sets don't watch the
    // clock, so an access token is accepted until `expireAccess` or `revoke` clears it.
    return { type: "oauth", access, refresh, expires: Date.now() + this.tokenSeconds * 1000 };
  }

  /** The access tokens stop working before their time. A refresh still helps. */
  expireAccess(): void {
    this.accessTokens.clear();
  }

  /** The person has ended the sign-in at the provider. */
  revoke(): void {
    this.accessTokens.clear();
    this.refreshTokens.clear();
  }

  /**
   * Undefined means that the call may go on. The token is looked at before the account header, so
   * a request that has both wrong gets the 401.
   */
  refusal(token: string | undefined, headers: IncomingHttpHeaders): ModelRefusal | undefined {
    if (token === undefined || !this.accessTokens.has(token)) {
      return { status: 401, type: "token_expired", message: `Provided authentication token is expired: ${token}` };
    }
    if (headers["chatgpt-account-id"] === this.id) return undefined;
    return { status: 403, type: "permission_error", message: "the account id is missing or wrong" };
  }

  serve({ method, path, query, content }: SeenRequest): JsonAnswer {
    if (method === "GET" && path === "/oauth/authorize") return this.authorize(query);
    if (method === "POST" && path === "/oauth/token") return this.token(new URLSearchParams(content.toString()));
    return { status: 404, json: { error: "not_found" } };
  }

  /** The person agrees at once: whoever opens the page is sent back to the client. */
  private authorize(query: URLSearchParams): JsonAnswer {
    // `URL.parse` gives null where the constructor would throw, so a malformed address ends in a
    // 400 answer.
    const back = URL.parse(query.get("redirect_uri") ?? "");
    const isWellFormed = query.get("response_type") === "code" && query.get("code_challenge_method") === "S256";
    if (query.get("client_id") !== CLIENT_ID || back === null || !isWellFormed) return failure("invalid_request");
    const code = randomUUID();
    // The whole query is kept, because `redeem` compares its challenge and its redirect address
    // with the token request.
    this.codes.set(code, query);
    back.search = new URLSearchParams({ code, state: query.get("state") ?? "" }).toString();
    return { status: 302, headers: { location: back.href }, json: {} };
  }

  private token(form: URLSearchParams): JsonAnswer {
    if (form.get("client_id") !== CLIENT_ID) return failure("invalid_client");
    // `Set.delete` is true only if the token was there, so one step both checks and spends it. A
    // second use of the same token gets "invalid_grant".
    const isGood =
      form.get("grant_type") === "refresh_token"
        ? this.refreshTokens.delete(form.get("refresh_token") ?? "")
        : form.get("grant_type") === "authorization_code" && this.redeem(form);
    if (!isGood) return failure("invalid_grant");
    const { access, refresh } = this.grant();
    return {
      json: { token_type: "Bearer", access_token: access, refresh_token: refresh, expires_in: this.tokenSeconds },
    };
  }

  private redeem(form: URLSearchParams): boolean {
    const code = form.get("code") ?? "";
    const asked = this.codes.get(code);
    // The code goes before anything is compared, so a failed attempt uses it up too.
    this.codes.delete(code);
    const challenge = createHash("sha256")
      .update(form.get("code_verifier") ?? "")
      .digest("base64url");
    // For an unknown code the left side is undefined, which equals no digest, so the result is
    // false.
    return asked?.get("code_challenge") === challenge && asked.get("redirect_uri") === form.get("redirect_uri");
  }
}

function failure(error: string): JsonAnswer {
  return { status: 400, json: { error } };
}
