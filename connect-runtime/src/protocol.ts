/**
 * What the runtime answers, as JSON. A success is `{ data }`, a failure an HTTP status with
 * `{ error: { code, message } }`; only a failed action has the form of `ActionFailure`.
 *
 * With the admin token:
 *
 *     GET    /api/providers, /api/providers/:service          Provider[], Provider
 *     GET    /api/connections                                 ConnectionView[]
 *     POST   /api/connections                                 FormInput → ConnectionView
 *     PATCH  /api/connections/:id                             { connectionName } → ConnectionView
 *     DELETE /api/connections/:id?revoke=true                 { revoked }
 *     POST   /api/connect-requests                            ConnectInput → ConnectRequestView
 *     GET    /api/connect-requests/:id                        ConnectRequestView
 *     GET    /api/oauth/configs                               OAuthConfigView[]
 *     PUT    /api/oauth/configs/:service                      OAuthConfigInput → OAuthConfigView
 *     POST   /api/runtime-tokens                              TokenScope → MintedToken
 *     DELETE /api/runtime-tokens/:id                          {}, or 404 when it is gone already
 *     GET    /api/egress                                      EgressReport, without `data` around it
 *
 * With a runtime token; the admin token is refused there:
 *
 *     GET    /v1/providers?service=a&service=b                Provider[]
 *     GET    /v1/actions?service=a, /v1/actions/:id           Action[], Action
 *     POST   /v1/actions/:id/execute                          { input } → ActionSuccess
 *
 * `x-revev-connector-alias` names the connection of an action: its id, or its name in the action's service. Without it,
 * the service's default connection is taken. A write needs an `idempotency-key`: under one key it happens once.
 *
 * Without a token: `GET /health`, which answers `{ status: "ok", encryption: "enabled" }`, and `GET /oauth/callback`, which its state alone authenticates.
 */

export type AuthType = "oauth2" | "api_key";

export interface Provider {
  service: string;
  displayName: string;
  authTypes: AuthType[];
  /** What a person types in. Empty for OAuth. */
  fields: FormField[];
}

export interface FormField {
  name: string;
  secret: boolean;
}

export interface Action {
  /** `service.name`. */
  id: string;
  service: string;
  description: string;
  inputSchema: Record<string, unknown>;
  outputSchema?: Record<string, unknown>;
  requiredScopes: string[];
  execution: {
    locallyExecutable: boolean;
    catalogOnly: boolean;
    needsCredential: boolean;
    requiredAuthTypes: AuthType[];
  };
}

export interface ConnectionView {
  id: string;
  service: string;
  /** Unique in its service. */
  connectionName: string;
  /** The service's oldest connection. */
  default: boolean;
  /** False once the provider no longer takes its credentials: it has to be authorised again. */
  configured: boolean;
  profile: { accountId?: string; displayName?: string; grantedScopes?: string[] };
}

/** Typed credentials. Where the service has a connection of that name, they replace its credentials and the id stays. */
export interface FormInput {
  service: string;
  connectionName: string;
  authType: AuthType;
  fields: Record<string, string>;
  /** The connect request that this form answers, which is then "connected". */
  requestId?: string;
}

export interface ConnectInput {
  service: string;
  /** Where the service has a connection of that name, it is authorised again and keeps its id. */
  connectionName: string;
}

/** For OAuth an address to open, else a form: its values go to `POST /api/connections`. Both only while "initiated". */
export interface ConnectRequestView {
  id: string;
  service: string;
  connectionName: string;
  status: "initiated" | "connected" | "failed" | "expired";
  /** ISO time. */
  expiresAt: string;
  authorizationUrl?: string;
  form?: { authType: AuthType; fields: FormField[] };
  /** Once "connected". */
  connectionId?: string;
  /** Once "failed" or "expired". */
  errorCode?: ErrorCode;
}

export interface OAuthConfigInput {
  clientId: string;
  /** A missing secret keeps the stored one, as long as the client id stays the same. */
  clientSecret?: string;
  requestedScopes?: string[];
}

export interface OAuthConfigView {
  service: string;
  configured: boolean;
  missingFields: string[];
  expectedRedirectUri: string;
  clientId?: string;
  effectiveScopes: string[];
}

/**
 * What a runtime token may do. An empty list allows nothing. An entry for actions is an id, `service.*` or `*`, and what
 * is blocked stays blocked whatever is allowed.
 */
export interface TokenScope {
  name: string;
  allowedActions: string[];
  blockedActions: string[];
  /** Of raw requests to a provider. The runtime carries out none, whatever stands here. */
  allowedProxies: string[];
  /** Ids, or names, which then hold in every service. To the token, other connections don't exist. */
  allowedConnections: string[];
  /** The only GraphQL documents it may run, letter for letter. Without the list, any. */
  allowedDocuments?: string[];
  /** Without it, the token lasts until it is deleted. */
  expiresInSeconds?: number;
}

export interface MintedToken {
  id: string;
  /** Given once: the runtime keeps only its digest. */
  token: string;
  expiresAt?: string;
}

export interface ActionSuccess {
  success: true;
  data: unknown;
  meta: { actionId: string; executionId: string };
}

export interface ActionFailure {
  errorCode: ErrorCode;
  errorMessage: string;
  executionId: string;
  /** What the provider said, where it said anything. */
  data: unknown;
}

/** Which providers the runtime's machine reaches. */
export interface EgressReport {
  checked_at: string;
  /** Empty when it goes without one. */
  proxy: string;
  hosts: { host: string; ok: boolean; ms: number; code?: string }[];
}

export const RUNTIME_TOKEN_PREFIX = "rvc_";

/** Every code, with its HTTP status. After a write, only "outcome_unknown" leaves open whether it happened. */
export const ERROR_STATUS = {
  invalid_input: 400,
  idempotency_key_required: 400,
  /** The token is missing, unknown, expired or deleted. */
  unauthenticated: 401,
  /** The provider refuses the connection's credentials: a person has to authorise it again. */
  reauth_required: 401,
  action_not_allowed: 403,
  /** The person granted too little. */
  scope_missing: 403,
  not_found: 404,
  connection_not_found: 404,
  /** The key was used for another action, input or connection. */
  idempotency_conflict: 409,
  connection_name_taken: 409,
  oauth_client_config_required: 422,
  /** The person, or the provider, said no on the authorisation page. */
  access_denied: 403,
  invalid_oauth_state: 400,
  request_expired: 410,
  oauth_token_exchange_failed: 502,
  rate_limited: 429,
  /** The provider refused the request itself. */
  provider_rejected: 422,
  provider_error: 502,
  provider_unreachable: 502,
  /** The provider's address is not a public one, as with a proxy that hands out fake addresses. */
  egress_blocked: 502,
  /** The provider may have carried the write out. It is never repeated under its key. */
  outcome_unknown: 502,
  internal: 500,
} as const;

export type ErrorCode = keyof typeof ERROR_STATUS;
