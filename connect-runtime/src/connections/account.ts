/*
 * Sends requests to a provider with a connection's credentials and gives back parsed JSON or
 * throws a `RuntimeError`. For a stored connection, `accountOf` asks `grants` for credentials at
 * each request and hands them to a short-lived `requestsWith` account, which does the sending,
 * parsing and refusing. The code `reauth_required` joins the two layers: the inner one raises it,
 * and the outer one answers it with a single second try.
 */
import { createLogRedactor } from "@plenvaro/contracts";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import type { Grants } from "../oauth/grants.ts";
import type { ErrorCode } from "../protocol.ts";
import { noAnswer, type ProviderAnswer, type ProviderNetwork } from "../provider-network.ts";
import type { Account, AccountRequest, Provider } from "../providers/provider.ts";
import { RuntimeError } from "../runtime-error.ts";
import type { Connection, Credentials } from "./connections.ts";

/** A stored connection. Refused credentials are renewed once: the provider has done nothing with them. */
export function accountOf(
  provider: Provider,
  connection: Connection,
  grants: Grants,
  network: ProviderNetwork,
): Account {
  return {
    fields: fieldsOf(connection.credentials),
    async request(url, request) {
      const fresh = await grants.credentialsOf(connection.id);
      try {
        return await requestsWith(provider, fresh, network).request(url, request);
      } catch (error) {
        // Other failures leave at once. Above all, a write with an unknown outcome must not be
        // sent a second time.
        if (!isReauthRequired(error)) throw error;
      }
      // Handing over the refused credentials asks for others in their place, unlike the first
      // call.
      const credentials = await grants.credentialsOf(connection.id, fresh);
      try {
        return await requestsWith(provider, credentials, network).request(url, request);
      } catch (error) {
        // A second refusal ends it: `grants.lost` gets the connection with the credentials tried
        // last and supplies the error.
        throw isReauthRequired(error) ? grants.lost({ ...connection, credentials }) : error;
      }
    },
  };
}

/** Credentials as they are, stored or not. */
export function requestsWith(provider: Provider, credentials: Credentials, network: ProviderNetwork): Account {
  return {
    fields: fieldsOf(credentials),
    async request(url, request = {}) {
      // `writes` follows the method unless the caller says otherwise. A POST that only reads can
      // pass false, and a 500 then becomes `provider_error` instead of `outcome_unknown`.
      const { method = "GET", json, writes = method !== "GET" } = request;
      const body = json === undefined ? request.body : { type: "application/json", bytes: JSON.stringify(json) };
      const credentialHeaders = provider.headersFor(credentials);
      const answer = await network.send(withQuery(url, request.query), {
        method,
        headers: {
          accept: "application/json",
          ...(body && { "content-type": body.type }),
          ...credentialHeaders,
        },
        ...(body && { body: body.bytes }),
        writes,
      });
      const isOk = answer.status >= 200 && answer.status < 300;
      const said = jsonOf(answer, isOk, writes);
      if (isOk) return said;
      // The scheme is cut off, so that the mask gets the token itself, as a provider may quote it.
      const secrets = Object.values(credentialHeaders).map((value) => value.replace(/^Bearer /, ""));
      throw refusal(provider, answer.status, said, { writes, mask: createLogRedactor(secrets) });
    },
  };
}

function withQuery(url: string, query: AccountRequest["query"] = {}): string {
  const target = new URL(url);
  for (const [name, value] of Object.entries(query)) {
    for (const item of Array.isArray(value) ? value : [value]) {
      // Appends to a query that the address may already have: `{ id: [1, undefined, 2] }` adds
      // `id=1&id=2`.
      if (item !== undefined) target.searchParams.append(name, String(item));
    }
  }
  return target.href;
}

function jsonOf({ text }: ProviderAnswer, isOk: boolean, writes: boolean): unknown {
  if (text === "") return undefined;
  try {
    return JSON.parse(text);
  } catch (error) {
    // An error page. Its status says enough.
    if (!isOk) return undefined;
    // The status said success, so the write may well have been done. It is reported like a missing
    // answer and not as a plain failure.
    if (writes) throw noAnswer(error, writes);
    throw new RuntimeError("provider_error", "对方的回答读不懂：也许是网络的登录页挡在了中间。");
  }
}

/** `mask`, since some providers quote the token that they refuse. */
function refusal(
  provider: Provider,
  status: number,
  body: unknown,
  { writes, mask }: { writes: boolean; mask: (text: string) => string },
): RuntimeError {
  // The provider's own reading of the failure comes first; the status decides when it gives none.
  const code = provider.failureOf?.(status, body) ?? codeOf(status, writes);
  const { error, message } = recordOf(body);
  // Masked before it is cut: the other way round, a token split at character 300 would no longer
  // be recognised and its first part would show.
  const said = mask(textOf(recordOf(error).message) || textOf(message) || textOf(error)).slice(0, 300);
  return new RuntimeError(code, `${provider.displayName} 没有照办（HTTP ${status}）${said && `：${said}`}`, {
    status,
    message: said,
  });
}

function codeOf(status: number, writes: boolean): ErrorCode {
  if (status === 401) return "reauth_required";
  if (status === 404) return "not_found";
  if (status === 429) return "rate_limited";
  // It may have failed after the deed.
  if (status >= 500 || status === 408) return writes ? "outcome_unknown" : "provider_error";
  return "provider_rejected";
}

function isReauthRequired(error: unknown): boolean {
  return error instanceof RuntimeError && error.code === "reauth_required";
}

/**
 * Credentials of another type give an empty record, so their contents don't reach whoever reads
 * `fields`.
 */
function fieldsOf(credentials: Credentials): Readonly<Record<string, string>> {
  return credentials.type === "api_key" ? credentials.fields : {};
}
