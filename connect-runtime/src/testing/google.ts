import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { GmailStandIn } from "@plenvaro/channels/testing";
import { Events, OAuth2Server } from "oauth2-mock-server";
import { gmailApi } from "./gmail-api.ts";
import { serveApp } from "./serve.ts";
import type { Scope } from "./start-runtime.ts";

const ISSUER = "https://accounts.google.com";

interface Grant {
  account: string;
  scope: string;
  refreshToken: string;
}

/** A client that its owner registered with Google. */
export const GOOGLE_CLIENT = {
  clientId: "client-1.apps.googleusercontent.com",
  clientSecret: "GOCSPX-a-secret-of-the-client",
};

/**
 * Google, as far as the runtime uses it. Codes and refresh tokens belong to their client, a code is good once and for
 * the address it was asked for, and a refresh gives no new refresh token.
 */
export class GoogleStandIn {
  /** For the runtime's setting. */
  origins: string[] = [];
  /** Who signs in when a browser comes. */
  account = "brand@gmail.com";
  /** What that person leaves ticked. Without it, all that is asked for. */
  ticked: string | undefined;
  /** Everything that no log, file or answer may hold. */
  readonly secrets = new Set([GOOGLE_CLIENT.clientSecret]);
  /** By address. */
  readonly mailboxes = new Map<string, GmailStandIn>();
  /** What the next send meets: it is taken and then hung up on or answered late, or fails with that status. */
  nextSend: "hang up" | (() => Promise<unknown>) | number | undefined;
  /** How often a mail was handed in, sent or not. */
  sends = 0;
  refreshes = 0;
  private readonly codes = new Map<string, { redirectUri: string; clientId: string; scope: string; account: string }>();
  private readonly grants: Grant[] = [];
  private readonly accessTokens = new Map<string, Grant>();

  mailbox(address = this.account): GmailStandIn {
    const mailbox = this.mailboxes.get(address) ?? new GmailStandIn(address);
    this.mailboxes.set(address, mailbox);
    return mailbox;
  }

  /** Does what a person's browser does with the address of a connect request. Gives the page it ends on. */
  async authorize(authorizationUrl: string, { deny = false } = {}): Promise<Response> {
    const back = await fetch(authorizationUrl, { redirect: "manual" });
    const callback = new URL(back.headers.get("location") ?? assert.fail(`no redirect: ${await back.text()}`));
    if (deny) {
      callback.searchParams.delete("code");
      callback.searchParams.set("error", "access_denied");
    }
    return fetch(callback);
  }

  expireAccessTokens(): void {
    this.accessTokens.clear();
  }

  /** As the person does it in their account. */
  withdraw(account = this.account): void {
    for (const grant of this.grants.filter((each) => each.account === account)) this.drop(grant);
  }

  /** Whose token it is. */
  grantOf(authorization: string | undefined): Grant | undefined {
    return this.accessTokens.get(authorization?.replace(/^Bearer /, "") ?? "");
  }

  async start(scope: Scope): Promise<this> {
    const server = new OAuth2Server(undefined, undefined, {
      endpoints: { authorize: "/o/oauth2/v2/auth", token: "/token", revoke: "/revoke", userinfo: "/v1/userinfo" },
    });
    await server.issuer.keys.generate("RS256");
    const { service } = server;
    service.on(Events.BeforeTokenSigning, ({ payload }) => Object.assign(payload, { iss: ISSUER, jti: randomUUID() }));
    service.on(Events.BeforeAuthorizeRedirect, ({ url }, request) => this.remember(url, queryOf(request.url)));
    service.on(Events.BeforeResponse, (answer, request) => {
      const refusal = this.give(answer.body as Record<string, unknown>, request.body as unknown as Form);
      if (refusal)
        Object.assign(answer, { statusCode: refusal === "invalid_client" ? 401 : 400, body: { error: refusal } });
    });
    service.on(Events.BeforeUserinfo, (answer, request) => {
      const grant = this.grantOf(request.headers.authorization);
      Object.assign(
        answer,
        grant ? { body: { email: grant.account } } : { statusCode: 401, body: { error: "invalid" } },
      );
    });
    service.on(Events.BeforeRevoke, (_answer, request) => {
      // The library has read the body before it asks.
      const { token } = (request as unknown as { body?: Form }).body ?? {};
      this.revoked.push(token ?? "");
      const grant = this.grants.find(({ refreshToken }) => refreshToken === token);
      if (grant) this.drop(grant);
    });
    await server.start(0, "127.0.0.1");
    scope.after(() => server.stop());

    const accounts = `http://127.0.0.1:${server.address().port}`;
    const gmail = await serveApp(scope, gmailApi(this));
    this.origins = [
      `${ISSUER}=${accounts}`,
      `https://oauth2.googleapis.com=${accounts}`,
      `https://openidconnect.googleapis.com=${accounts}`,
      `https://gmail.googleapis.com=${gmail}`,
    ];
    return this;
  }

  /** Tokens that were given back. */
  readonly revoked: string[] = [];

  private remember(callback: URL, asked: URLSearchParams): void {
    assert.equal(asked.get("client_id"), GOOGLE_CLIENT.clientId);
    assert.equal(asked.get("access_type"), "offline");
    assert.equal(asked.get("code_challenge_method"), "S256");
    const code = callback.searchParams.get("code") ?? "";
    const scope = this.ticked ?? asked.get("scope") ?? "";
    const redirectUri = asked.get("redirect_uri") ?? "";
    this.codes.set(code, { redirectUri, clientId: GOOGLE_CLIENT.clientId, scope, account: this.account });
  }

  /** Makes the library's answer Google's. Gives the error where Google would refuse. */
  private give(answer: Record<string, unknown>, form: Form): string | undefined {
    if (form.client_id !== GOOGLE_CLIENT.clientId || form.client_secret !== GOOGLE_CLIENT.clientSecret) {
      return "invalid_client";
    }
    const isRefresh = form.grant_type === "refresh_token";
    const grant = isRefresh
      ? this.grants.find(({ refreshToken }) => refreshToken === form.refresh_token)
      : this.redeem(form, String(answer.refresh_token));
    if (!grant) return "invalid_grant";
    if (isRefresh) {
      this.refreshes += 1;
      delete answer.refresh_token;
    }
    answer.scope = grant.scope;
    this.accessTokens.set(String(answer.access_token), grant);
    this.secrets.add(String(answer.access_token)).add(grant.refreshToken);
    return undefined;
  }

  private redeem({ code = "", redirect_uri, code_verifier }: Form, refreshToken: string): Grant | undefined {
    const issued = this.codes.get(code);
    this.codes.delete(code);
    if (!issued || issued.redirectUri !== redirect_uri || !code_verifier) return undefined;
    const grant = { account: issued.account, scope: issued.scope, refreshToken };
    this.grants.push(grant);
    return grant;
  }

  private drop(grant: Grant): void {
    this.grants.splice(this.grants.indexOf(grant), 1);
    for (const [token, owner] of this.accessTokens) if (owner === grant) this.accessTokens.delete(token);
  }
}

type Form = Record<string, string | undefined>;

function queryOf(url = ""): URLSearchParams {
  return new URL(url, ISSUER).searchParams;
}

export function startGoogle(scope: Scope): Promise<GoogleStandIn> {
  return new GoogleStandIn().start(scope);
}
