/*
 * Decides which Google OAuth client each service uses and sees that the runtime has it. Clients
 * come from environment variables first and from a file of defaults second, and are kept by kind,
 * so that Analytics and Search Console share one while Gmail has its own. ensureOAuthClient then
 * compares what the runtime holds with what the service needs, and writes only when a client is
 * missing or its scopes differ. The code keeps Gmail scopes away from the google_data client in
 * two places: when clients are gathered and when one is ensured.
 */
import { readFileSync } from "node:fs";
import type { Connect, OAuthSummary } from "@plenvaro/connect-adapter";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import type { Environment } from "../../assembly/server.ts";
import { GOOGLE_CLIENTS_ENV } from "../files.ts";

/** "google_data" was submitted for Google's review, and is never given Gmail's scopes. */
export type GoogleClientKind = "google_data" | "gmail_workspace";

export interface GoogleClient {
  client_id: string;
  client_secret: string;
}

export type GoogleClients = ReadonlyMap<GoogleClientKind, GoogleClient>;

const KINDS: readonly GoogleClientKind[] = ["google_data", "gmail_workspace"];

const GOOGLE_OAUTH_CLIENT_ENV: Readonly<Record<GoogleClientKind, readonly [id: string, secret: string]>> = {
  google_data: ["PLENVARO_GOOGLE_DATA_CLIENT_ID", "PLENVARO_GOOGLE_DATA_CLIENT_SECRET"],
  gmail_workspace: ["PLENVARO_GMAIL_CLIENT_ID", "PLENVARO_GMAIL_CLIENT_SECRET"],
};

const GOOGLE_OAUTH_CLIENT_OF: ReadonlyMap<string, GoogleClientKind> = new Map([
  ["ga4", "google_data"],
  ["gsc", "google_data"],
  ["gmail", "gmail_workspace"],
]);

/**
 * Covers the full mailbox scope as well as those that begin with gmail., such as gmail.modify.
 */
const GMAIL_SCOPE = /^https:\/\/(?:mail\.google\.com\/|www\.googleapis\.com\/auth\/gmail\.)/;

export function googleOAuthClientsFrom(env: Environment, defaults: Partial<Record<GoogleClientKind, GoogleClient>>) {
  const clients = new Map<GoogleClientKind, GoogleClient>();
  for (const kind of KINDS) {
    const [client_id = "", client_secret = ""] = GOOGLE_OAUTH_CLIENT_ENV[kind].map((name) => env[name]?.trim());
    const fallback = defaults[kind];
    // An ID and a secret count only as a pair. If the environment has just one of them, the whole
    // default is used, so the halves of two clients are never mixed.
    if (client_id && client_secret) clients.set(kind, { client_id, client_secret });
    else if (fallback?.client_id.trim() && fallback.client_secret) clients.set(kind, fallback);
  }
  // One client for both would bring Gmail's scopes under the review.
  const isShared = clients.get("gmail_workspace")?.client_id === clients.get("google_data")?.client_id;
  // With neither client set, both IDs are undefined and so equal, and the delete does nothing.
  if (isShared) clients.delete("gmail_workspace");
  return clients;
}

/** Nothing for a file that isn't there. */
export function defaultGoogleClients(env: Environment): Partial<Record<GoogleClientKind, GoogleClient>> {
  const path = env[GOOGLE_CLIENTS_ENV]?.trim();
  if (!path) return {};
  const stored = recordOf(JSON.parse(readFileSync(path, "utf8")));
  return Object.fromEntries(
    KINDS.map((kind) => {
      // Each kind gets an entry, and googleOAuthClientsFrom passes over one whose ID or secret is
      // blank.
      const { client_id, client_secret } = recordOf(stored[kind]);
      return [kind, { client_id: textOf(client_id).trim(), client_secret: textOf(client_secret) }];
    }),
  );
}

/**
 * Gives nothing both for a service that doesn't use a Google client and for a kind that has none
 * set.
 */
export function builtinClientFor(service: string, clients: GoogleClients): GoogleClient | undefined {
  const kind = GOOGLE_OAUTH_CLIENT_OF.get(service);
  return kind && clients.get(kind);
}

interface EnsureInput {
  connect: Pick<Connect, "oauthClients" | "setOAuthClient">;
  service: string;
  /** The runtime's name of the service. */
  upstream: string;
  scopes?: readonly string[] | undefined;
  clients: GoogleClients;
}

/**
 * Sees to it that the runtime has an OAuth client for the service. "none": it has none, and there is no default.
 * "custom": it has one that a person set, which is never replaced.
 */
export async function ensureOAuthClient(input: EnsureInput): Promise<"none" | "builtin" | "custom"> {
  const { connect, service, upstream, scopes, clients } = input;
  // Comes before any call to the runtime, so a wrong scope in the catalogue stops the connection
  // with nothing written.
  if (GOOGLE_OAUTH_CLIENT_OF.get(service) === "google_data" && scopes?.some((scope) => GMAIL_SCOPE.test(scope))) {
    throw new Error(`${service} 用的是送审的 Google 客户端，不许要 Gmail 权限`);
  }
  const builtin = builtinClientFor(service, clients);
  // A runtime that doesn't offer oauthClients gives no summary, which counts as having no client.
  const summary = (await connect.oauthClients?.())?.find((client) => client.service === upstream);
  const requested = scopes && { requested_scopes: [...scopes] };
  if (!summary?.configured) {
    if (!builtin) return "none";
    await connect.setOAuthClient(upstream, { ...builtin, ...requested });
    return "builtin";
  }
  const { client_id } = summary;
  // Sends the client's own ID back with the new scopes and without a secret, whoever set it, so
  // the scopes change and the choice of client doesn't. If the summary has no ID, nothing is sent.
  if (requested && client_id && !hasScopes(summary, requested.requested_scopes)) {
    await connect.setOAuthClient(upstream, { client_id, ...requested });
  }
  // Only equal IDs make it the built-in one. A configured client whose ID isn't given counts as
  // custom.
  return client_id !== undefined && client_id === builtin?.client_id ? "builtin" : "custom";
}

/** Whatever their order. */
function hasScopes({ effective_scopes = [] }: OAuthSummary, wanted: readonly string[]): boolean {
  // Both sets must match exactly: with effective scopes a and b and only a wanted, b is left over
  // and the answer is false. Duplicates make no difference.
  return new Set(effective_scopes).symmetricDifference(new Set(wanted)).size === 0;
}
