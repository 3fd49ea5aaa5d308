/*
 * Keeps one OAuth client per service in memory, keyed by the service name. `set` is the one writer
 * of the map, while `isConfigured` and `summaries` read it, so a refused `set` leaves the earlier
 * client in force. Which services exist is decided by `OAUTH_SERVICES`.
 */
import { ConnectAdapterError, type OAuthClientInput, type OAuthSummary } from "@plenvaro/connect-adapter";
import { OAUTH_SERVICES } from "./providers.ts";

interface OAuthClient {
  client_id: string;
  scopes?: string[] | undefined;
}

const CALLBACK_URL = "http://127.0.0.1:43170/oauth/callback";

/** The OAuth clients that people have set. Their secrets are checked, and not kept. */
export class OAuthClients {
  private readonly clients = new Map<string, OAuthClient>();
  private readonly areRequired: boolean;

  constructor(areRequired: boolean) {
    this.areRequired = areRequired;
  }

  isConfigured(service: string): boolean {
    // With `areRequired` false, a service counts as configured even when no client is set for it.
    return !this.areRequired || this.clients.has(service);
  }

  summaries(): OAuthSummary[] {
    return OAUTH_SERVICES.map((service) => {
      const { client_id, scopes } = this.clients.get(service) ?? {};
      return {
        service,
        configured: this.isConfigured(service),
        callback_url: CALLBACK_URL,
        missing_fields: [],
        ...(client_id !== undefined && { client_id }),
        ...(scopes && { effective_scopes: [...scopes] }),
      };
    });
  }

  /** Without a secret, only for the client that is set already. */
  set(service: string, { client_id: given, client_secret, requested_scopes }: OAuthClientInput): OAuthSummary {
    if (!OAUTH_SERVICES.includes(service)) {
      throw new ConnectAdapterError("not_found", `未知 OAuth provider：${service}`, { service });
    }
    const client_id = given.trim();
    const known = this.clients.get(service);
    const isSame = known?.client_id === client_id;
    // A missing secret passes only if the trimmed id equals the stored one, and a given secret
    // must not be blank. So a first client, or a changed id, needs its secret.
    if (client_id === "" || (client_secret === undefined ? !isSame : client_secret.trim() === "")) {
      throw new ConnectAdapterError("invalid_input", "客户端 ID 和密钥都要填", { service });
    }
    // Setting the same id again without scopes keeps the stored ones, while a new id starts
    // without any. An empty list is truthy, so it replaces the stored scopes.
    const scopes = requested_scopes ? [...requested_scopes] : isSame ? known.scopes : undefined;
    this.clients.set(service, { client_id, scopes });
    return { service, configured: true, callback_url: CALLBACK_URL, missing_fields: [] };
  }
}
