import type { OAuthConfigInput } from "../protocol.ts";
import type { RuntimeStore } from "./runtime-store.ts";

export interface OAuthClient {
  clientId: string;
  clientSecret?: string;
  requestedScopes?: string[];
}

/** The clients that a person registered with the providers, one for each service. */
export class OAuthClients {
  private readonly runtime: RuntimeStore;

  constructor(runtime: RuntimeStore) {
    this.runtime = runtime;
  }

  get(service: string): OAuthClient | undefined {
    const row = this.runtime.store
      .prepare<{ sealed: string }>("SELECT sealed FROM oauth_clients WHERE service = ?")
      .get(service);
    return row && this.runtime.open<OAuthClient>(placeOf(service), row.sealed);
  }

  /** Scopes that aren't given stay, too. A secret belongs to its client id, so a new id needs its own. */
  set(service: string, { clientId, clientSecret, requestedScopes }: OAuthConfigInput): void {
    const known = this.get(service);
    const secret = clientSecret ?? (known?.clientId === clientId ? known.clientSecret : undefined);
    const scopes = requestedScopes ?? known?.requestedScopes;
    const client: OAuthClient = {
      clientId,
      ...(secret && { clientSecret: secret }),
      ...(scopes && { requestedScopes: scopes }),
    };
    this.runtime.store
      .prepare(
        `INSERT INTO oauth_clients (service, sealed) VALUES (?, ?)
         ON CONFLICT (service) DO UPDATE SET sealed = excluded.sealed`,
      )
      .run(service, this.runtime.seal(placeOf(service), client));
  }
}

function placeOf(service: string): string {
  return `oauth_clients/${service}`;
}
