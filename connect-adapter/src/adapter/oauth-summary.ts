/*
 * Converts OAuth client settings between the runtime's form and the port's. `toOAuthSummary` fills
 * gaps in what the runtime tells, and `oauthConfigBody` trims and checks input before it is sent.
 */
import { textsOf } from "@plenvaro/contracts/lenient";
import { ConnectAdapterError } from "../port/connect-error.ts";
import type { OAuthClientInput, OAuthSummary } from "../port/connect.ts";

/** An OAuth client as the runtime tells of it. */
export interface OAuthConfiguration {
  service?: string;
  configured?: boolean;
  missingFields?: string[];
  expectedRedirectUri?: string;
  clientId?: string;
  effectiveScopes?: string[];
}

/**
 * A client counts as configured only if the runtime says `true` and lists no missing fields.
 */
export function toOAuthSummary(record: OAuthConfiguration): OAuthSummary {
  const { service = "", configured, missingFields = [], expectedRedirectUri, clientId, effectiveScopes } = record;
  return {
    service,
    configured: configured === true && missingFields.length === 0,
    ...(typeof expectedRedirectUri === "string" && { callback_url: expectedRedirectUri }),
    missing_fields: [...missingFields],
    ...(clientId && { client_id: clientId }),
    ...(Array.isArray(effectiveScopes) && { effective_scopes: textsOf(effectiveScopes) }),
  };
}

/** As the runtime takes it. Without a secret, it keeps the one that it has. */
export function oauthConfigBody(service: string, input: OAuthClientInput) {
  const clientId = input.client_id.trim();
  const clientSecret = input.client_secret?.trim();
  // An absent secret passes, but one that is blank after trimming is refused.
  if (clientId === "" || clientSecret === "") {
    throw new ConnectAdapterError("invalid_input", "客户端 ID 和密钥都要填", { service });
  }
  // `[" a", "a", ""]` becomes `["a"]`. Without a list, no scopes are sent at all.
  const requestedScopes = input.requested_scopes && [
    ...new Set(input.requested_scopes.map((scope) => scope.trim()).filter((scope) => scope !== "")),
  ];
  // Reached when the list was given but held nothing except blanks.
  if (requestedScopes?.length === 0) {
    throw new ConnectAdapterError("invalid_input", "权限范围不能是空的", { service });
  }
  return { clientId, ...(clientSecret !== undefined && { clientSecret }), ...(requestedScopes && { requestedScopes }) };
}
