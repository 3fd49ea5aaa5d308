/*
 * Obtains and renews OAuth tokens for a subscription. A sign-in makes a fresh verifier and state,
 * listens for the browser, announces the authorization address, and takes whichever comes first,
 * the redirect or a pasted address. The code in it is then redeemed together with the verifier. A
 * refresh skips all that and goes straight to the same redemption, so one place reads the tokens
 * and reckons their expiry.
 */
import { createHash, randomBytes } from "node:crypto";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { malformed, ModelClientError } from "../client-error.ts";
import { fetchObject, type HttpOptions } from "../http.ts";
import { countOf, textOf } from "../json-members.ts";
import type { OAuthCredential, SignInSession } from "./credentials.ts";
import { listenForRedirect } from "./redirect-listener.ts";
import type { SubscriptionSettings } from "./subscription-settings.ts";

const SCOPE = "openid profile email offline_access";
const TOKEN_TIMEOUT_MS = 30_000;
const USUAL_TOKEN_SECONDS = 3600;

export function refresh(
  settings: SubscriptionSettings,
  credential: OAuthCredential,
  http: HttpOptions,
): Promise<OAuthCredential> {
  return redeem(settings, { grant_type: "refresh_token", refresh_token: credential.refresh }, http);
}

/** OAuth's authorization code flow with PKCE. */
export async function login(
  settings: SubscriptionSettings,
  session: SignInSession,
  http: HttpOptions,
): Promise<OAuthCredential> {
  const verifier = randomBytes(32).toString("base64url");
  const state = randomBytes(16).toString("base64url");
  // Listening comes first because port 0 becomes a real port when it is bound, and both the page
  // and the token request must carry that same address. The listener is disposed of when this
  // function ends, also by an error.
  using listener = await listenForRedirect(settings.redirectUri, state);
  const { redirectUri } = listener;
  const page = new URL(settings.authorizeUrl);
  const query = {
    response_type: "code",
    client_id: settings.clientId,
    redirect_uri: redirectUri,
    scope: SCOPE,
    state,
    code_challenge: createHash("sha256").update(verifier).digest("base64url"),
    code_challenge_method: "S256",
  };
  for (const [name, value] of Object.entries(query)) page.searchParams.set(name, value);
  session.notify({ type: "auth-url", url: page.href });

  const code = codeOf(await returnedQuery(session, listener.arrived, redirectUri), state);
  session.notify({ type: "progress", message: "Finishing the sign-in…" });
  const grant = { grant_type: "authorization_code", code, code_verifier: verifier, redirect_uri: redirectUri };
  // The session's signal replaces one that http may have, so cancelling the sign-in reaches the
  // token request too.
  return await redeem(settings, grant, { ...http, signal: session.signal });
}

/** A browser on another machine can't reach our port, so the person may also paste the address at which it ended. */
async function returnedQuery(
  session: SignInSession,
  arrived: Promise<URLSearchParams>,
  placeholder: string,
): Promise<URLSearchParams> {
  const asking = new AbortController();
  const message = "If the browser doesn't come back by itself, paste the address of the page it ended on.";
  // A whole address gives its query. What doesn't parse as an address is read as a bare query, so
  // "code=a&state=b" works too.
  const pasted = session
    .prompt({ type: "text", message, placeholder, signal: asking.signal })
    .then((answer) => URL.parse(answer.trim())?.searchParams ?? new URLSearchParams(answer.trim()));
  try {
    return await waitFor(Promise.race([arrived, pasted]), session.signal);
  } finally {
    // Withdraws the prompt once the browser has come back or the wait has failed.
    asking.abort();
  }
}

function codeOf(query: URLSearchParams, state: string): string {
  // The state is checked before the rest is read, so an error text from a foreign address isn't
  // shown.
  if (query.get("state") !== state) throw failure("that address doesn't belong to this sign-in");
  const code = query.get("code");
  if (!code) throw failure(query.get("error")?.slice(0, 200) ?? "the address holds no code");
  return code;
}

async function redeem(
  { tokenUrl, clientId }: SubscriptionSettings,
  grant: Readonly<Record<string, string>>,
  http: HttpOptions,
): Promise<OAuthCredential> {
  const { code = "", code_verifier: verifier = "", refresh_token: earlier = "" } = grant;
  const answer = await fetchObject({
    timeoutMs: TOKEN_TIMEOUT_MS,
    ...http,
    url: tokenUrl,
    headers: { accept: "application/json" },
    body: new URLSearchParams({ ...grant, client_id: clientId }),
    secrets: [code, verifier, earlier],
  });
  const access = textOf(answer.access_token);
  // A service that doesn't rotate its refresh tokens sends none with a refresh.
  const refreshToken = textOf(answer.refresh_token) || earlier;
  // With an authorization code there is no earlier refresh token to fall back on, so the answer
  // must bring one.
  if (access === "" || refreshToken === "") throw malformed("it holds no tokens");
  // A lifetime of 600 gives an expiry 600,000 ms from now; a missing one counts as an hour.
  const seconds = answer.expires_in === undefined ? USUAL_TOKEN_SECONDS : countOf(answer.expires_in);
  return { type: "oauth", access, refresh: refreshToken, expires: Date.now() + seconds * 1000 };
}

function failure(reason: string): ModelClientError {
  return new ModelClientError(`The sign-in failed: ${reason}. Start it again.`, "SIGN_IN_FAILED");
}
