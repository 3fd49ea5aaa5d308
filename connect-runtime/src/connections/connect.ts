/*
 * Connects an account to a service, either through a provider's OAuth page or through a form of
 * typed credentials. The OAuth way takes two calls: beginConnect stores a request with its
 * challenge, and finishAuthorization redeems the state when the browser returns, makes the
 * exchange and closes the request with a connection id or an error code. connectByForm does its
 * work in one call and may close an open request on the way. Both ways ask the provider for the
 * profile before connections.put, so credentials that fail there are not stored.
 */
import { AuthorizationResponseError, generateRandomCodeVerifier, generateRandomState } from "oauth4webapi";
import { AuthorizationServer } from "../oauth/authorization-server.ts";
import type { Challenge, ConnectRequest, ConnectRequests } from "../oauth/connect-requests.ts";
import type { ConnectInput, ConnectRequestView, ErrorCode, FormInput } from "../protocol.ts";
import type { ProviderNetwork } from "../provider-network.ts";
import { providerOf } from "../providers/index.ts";
import type { Account, OAuthAuth, Provider } from "../providers/provider.ts";
import { RuntimeError } from "../runtime-error.ts";
import type { OAuthClients } from "../store/oauth-clients.ts";
import { requestsWith } from "./account.ts";
import type { Connection, Connections, Credentials, Profile } from "./connections.ts";

export interface Connecting {
  connections: Connections;
  requests: ConnectRequests;
  clients: OAuthClients;
  network: ProviderNetwork;
}

/** The provider wasn't reached, or didn't answer. */
const NO_EXCHANGE: ReadonlySet<ErrorCode> = new Set(["outcome_unknown", "provider_unreachable"]);
/** With these the provider's page fails, and nobody has refused anything. */
const PROVIDER_FAULTS: ReadonlySet<string> = new Set(["server_error", "temporarily_unavailable"]);

export async function beginConnect(
  { connections, requests, clients, network }: Connecting,
  input: ConnectInput,
  redirectUri: string,
): Promise<ConnectRequest> {
  const { auth } = providerOf(input.service);
  // Without OAuth there is no page to send anyone to. The request just waits for a form that names
  // its id.
  if (auth.type !== "oauth2") return requests.begin(input);
  const server = serverOf(input.service, auth, clients, network);
  // All three are kept with the request, since the exchange has to repeat the state, redirectUri
  // and verifier that the address was made with.
  const challenge = { state: generateRandomState(), verifier: generateRandomCodeVerifier(), redirectUri };
  const authorizationUrl = await server.authorizationUrl(redirectUri, challenge.state, challenge.verifier);
  // Notes who holds the name now, so that the exchange can tell a reconnect from a name that was
  // taken in the meantime. With the name free, replaces is left out.
  const replaces = connections.idOf(input.service, input.connectionName);
  return requests.begin(input, { challenge, authorizationUrl, ...(replaces && { replaces }) });
}

/** The browser is back from the provider's page. */
export async function finishAuthorization(connecting: Connecting, callback: URLSearchParams): Promise<Connection> {
  const { requests } = connecting;
  // Stays outside the try: if this throws, there is no request id to finish.
  const { request, challenge } = requests.redeem(callback.get("state") ?? "");
  try {
    const connection = await exchange(connecting, request, challenge, callback);
    requests.finish(request.id, { connectionId: connection.id });
    return connection;
  } catch (error) {
    const failure = failureOfAuthorization(error);
    requests.finish(request.id, { errorCode: failure.code });
    throw failure;
  }
}

export async function connectByForm(connecting: Connecting, input: FormInput): Promise<Connection> {
  const { connections, requests, network } = connecting;
  const provider = providerOf(input.service);
  const { auth } = provider;
  // A form can't carry a grant, so oauth2 is refused even when the form names it too. The check
  // also narrows auth to the kind that has fields and parse.
  if (auth.type === "oauth2" || auth.type !== input.authType) {
    throw new RuntimeError("invalid_input", `${provider.displayName} 不能这样连接。`);
  }
  // Each field that the provider lists is required, and blanks don't count. With fields a and b
  // and the input { a: "  ", b: "x" }, missing is ["a"].
  const missing = auth.fields.filter(({ name }) => !input.fields[name]?.trim()).map(({ name }) => name);
  if (missing.length > 0) throw new RuntimeError("invalid_input", `还没有填：${missing.join("、")}`);
  // A form may come without a request. If it names one, that must be open, unexpired and for this
  // very service and name before the provider is asked anything.
  const request = input.requestId === undefined ? undefined : requests.get(input.requestId);
  if (request && !isAnsweredBy(request, input)) throw new RuntimeError("invalid_input", "这张表单不属于这次连接请求。");
  if (request && requests.isExpired(request)) throw new RuntimeError("request_expired", "这次连接请求已经过期。");

  const credentials: Credentials = { type: "api_key", fields: auth.parse(input.fields) };
  const profile = await typedProfile(provider, requestsWith(provider, credentials, network));
  const connection = connections.put(input.service, input.connectionName, credentials, profile);
  // Comes after put, so that the request names a connection only once it is stored. When the
  // provider refuses the fields, this line isn't reached and the same request can take a corrected
  // form.
  if (request) requests.finish(request.id, { connectionId: connection.id });
  return connection;
}

export function requestView(requests: ConnectRequests, request: ConnectRequest): ConnectRequestView {
  const { id, service, connectionName, expiresMs, authorizationUrl, connectionId, errorCode } = request;
  const view = { id, service, connectionName, expiresAt: new Date(expiresMs).toISOString() };
  // Expiry hides the stored status, and the early return leaves out the address and the form,
  // which would lead nowhere now.
  if (requests.isExpired(request)) return { ...view, status: "expired", errorCode: "request_expired" };
  const { auth } = providerOf(service);
  const isOpen = request.status === "initiated";
  return {
    ...view,
    status: request.status,
    ...(isOpen && authorizationUrl && { authorizationUrl }),
    ...(isOpen && auth.type !== "oauth2" && { form: { authType: auth.type, fields: [...auth.fields] } }),
    ...(connectionId && { connectionId }),
    ...(errorCode && { errorCode }),
  };
}

async function exchange(
  { connections, clients, network }: Connecting,
  { service, connectionName, replaces }: ConnectRequest,
  { state, redirectUri, verifier }: Challenge,
  callback: URLSearchParams,
): Promise<Connection> {
  const provider = providerOf(service);
  // The cast rests on beginConnect, which makes a challenge for oauth2 services alone.
  const server = serverOf(service, provider.auth as OAuthAuth, clients, network);
  const { grant, scopes } = await server.exchange(callback, state, redirectUri, verifier);
  // Without a list of scopes there is nothing to compare, and server.scopes are recorded as
  // granted below. With a and b in server.scopes and only a in the answer, missing is ["b"] and
  // nothing is stored.
  const missing = scopes ? server.scopes.filter((scope) => !scopes.includes(scope)) : [];
  if (missing.length > 0)
    throw new RuntimeError("scope_missing", "授权时有权限没有勾上。重新连接，把列出的权限都勾上。");
  const profile = await provider.profileOf(requestsWith(provider, grant, network));
  // Looked up again, since the name may have been filled while the person was on the provider's
  // page. If two requests begin with the name free and return as accounts 1 and 2, the first is
  // stored and the second fails. No await stands between this lookup and put, so no other
  // authorization in this process gets in between.
  const taken = connections.idOf(service, connectionName);
  if (taken !== undefined && taken !== replaces && !isSameAccount(connections.existing(taken).profile, profile)) {
    throw new RuntimeError("connection_name_taken", "同时授权的另一个账号先连上了。回工作台重新连接这个账号。");
  }
  return connections.put(service, connectionName, grant, { ...profile, grantedScopes: scopes ?? [...server.scopes] });
}

/** It also tells whether the credentials are good, before anything is stored. */
async function typedProfile(provider: Provider, account: Account): Promise<Profile> {
  try {
    return await provider.profileOf(account);
  } catch (error) {
    // Only reauth_required is taken as a verdict on what was typed. Other failures, such as a
    // network that is down, keep their own code and aren't blamed on the form.
    if (!(error instanceof RuntimeError) || error.code !== "reauth_required") throw error;
    throw new RuntimeError("invalid_input", `${provider.displayName} 不认填写的凭据，核对后重新填。`);
  }
}

function serverOf(
  service: string,
  auth: OAuthAuth,
  clients: OAuthClients,
  network: ProviderNetwork,
): AuthorizationServer {
  const client = clients.get(service);
  if (client?.clientSecret) return new AuthorizationServer(auth, client, network);
  throw new RuntimeError("oauth_client_config_required", `${service} 还没有配置 OAuth 客户端。`);
}

/**
 * Sorts by whose doing it was. A RuntimeError keeps its code unless it is in NO_EXCHANGE, an error
 * that the provider's page sent back counts as a refusal unless it is in PROVIDER_FAULTS, and the
 * rest ends in the general failure.
 */
function failureOfAuthorization(error: unknown): RuntimeError {
  if (error instanceof RuntimeError && !NO_EXCHANGE.has(error.code)) return error;
  if (error instanceof AuthorizationResponseError && !PROVIDER_FAULTS.has(error.error)) {
    return new RuntimeError("access_denied", "授权没有通过：对方页面上选了拒绝，或者这个账号不能授权。");
  }
  // The library's errors may quote what the provider answered, tokens and all.
  return new RuntimeError("oauth_token_exchange_failed", "没能从对方那里换到授权。稍后重新连接。");
}

function isSameAccount(one: Profile, other: Profile): boolean {
  // Two profiles without an accountId are not the same account. Comparing undefined with undefined
  // would let one overwrite the other.
  return one.accountId !== undefined && one.accountId === other.accountId;
}

function isAnsweredBy(request: ConnectRequest, { service, connectionName }: FormInput): boolean {
  return request.status === "initiated" && request.service === service && request.connectionName === connectionName;
}
