import { isDeepStrictEqual } from "node:util";
import { ResponseBodyError } from "oauth4webapi";
import type { Connection, Connections, Credentials, OAuthGrant } from "../connections/connections.ts";
import type { ProviderNetwork } from "../provider-network.ts";
import { providerOf } from "../providers/index.ts";
import { RuntimeError } from "../runtime-error.ts";
import type { OAuthClients } from "../store/oauth-clients.ts";
import { AuthorizationServer } from "./authorization-server.ts";

/** So that a token doesn't run out on its way. */
const EARLY_MS = 60_000;

/** Keeps access tokens fresh. */
export class Grants {
  private readonly connections: Connections;
  private readonly clients: OAuthClients;
  private readonly network: ProviderNetwork;
  /** By connection. Some providers take a refresh token once, so two refreshes at a time would lose the grant. */
  private readonly refreshing = new Map<string, Promise<Credentials>>();

  constructor(connections: Connections, clients: OAuthClients, network: ProviderNetwork) {
    this.connections = connections;
    this.clients = clients;
    this.network = network;
  }

  /** Credentials that the provider should take. `refused` are those that it has just turned down. */
  async credentialsOf(id: string, refused?: Credentials): Promise<Credentials> {
    const connection = this.connections.existing(id);
    const { credentials } = connection;
    if (!connection.configured) throw reauthRequired(connection);
    const isRefused = refused !== undefined && isDeepStrictEqual(credentials, refused);
    if (credentials.type !== "oauth2") {
      if (isRefused) throw this.lost(connection);
      return credentials;
    }
    const isSpent = (credentials.expiresMs ?? Infinity) - EARLY_MS <= Date.now();
    if (!isRefused && !isSpent) return credentials;

    const running =
      this.refreshing.get(id) ?? this.refresh(connection, credentials).finally(() => this.refreshing.delete(id));
    this.refreshing.set(id, running);
    return running;
  }

  /** The provider won't take these credentials again. */
  lost(connection: Connection): RuntimeError {
    if (this.isCurrent(connection)) this.connections.markUnauthorized(connection.id);
    return reauthRequired(connection);
  }

  /**
   * Gives the grant back to the provider, and says whether that worked. A provider may take back all that its user gave
   * to the client, so a grant of which another connection lives stays.
   */
  async revoke(connection: Connection): Promise<boolean> {
    const { credentials } = connection;
    const server = credentials.type === "oauth2" ? this.serverOf(connection, credentials) : undefined;
    if (credentials.type !== "oauth2" || !server || this.isShared(connection, credentials)) return false;
    try {
      await server.revoke(credentials);
      return true;
    } catch {
      // The caller is told so, and the person can still withdraw it at the provider.
      return false;
    }
  }

  private async refresh(connection: Connection, grant: OAuthGrant): Promise<Credentials> {
    const server = this.serverOf(connection, grant);
    if (!grant.refreshToken || !server) throw this.lost(connection);
    let renewed: OAuthGrant;
    try {
      renewed = (await server.refresh(grant.refreshToken)).grant;
    } catch (error) {
      const reason = error instanceof ResponseBodyError ? error.error : undefined;
      if (reason === "invalid_grant") throw this.lost(connection);
      if (reason === "invalid_client") throw clientRefused(connection.service);
      // Whatever was to be done with the token hasn't begun.
      throw new RuntimeError("provider_unreachable", "没能更新这条连接的授权，稍后再试。", undefined, { cause: error });
    }
    if (this.isCurrent(connection)) this.connections.renew(connection, renewed);
    return this.connections.existing(connection.id).credentials;
  }

  /** False when the person has authorised it again while the provider was asked: that must not be undone. */
  private isCurrent({ id, credentials }: Connection): boolean {
    return isDeepStrictEqual(this.connections.get(id)?.credentials, credentials);
  }

  /** Nothing once another client was set up: it can't renew what was given to this one. */
  private serverOf({ service }: Connection, grant: OAuthGrant): AuthorizationServer | undefined {
    const { auth } = providerOf(service);
    const client = this.clients.get(service);
    if (auth.type !== "oauth2" || client?.clientId !== grant.clientId) return undefined;
    return new AuthorizationServer(auth, client, this.network);
  }

  private isShared({ id, profile }: Connection, { clientId }: OAuthGrant): boolean {
    return this.connections.list().some((other) => {
      const isSameClient = other.credentials.type === "oauth2" && other.credentials.clientId === clientId;
      return other.id !== id && isSameClient && other.profile.accountId === profile.accountId;
    });
  }
}

/** The grant may still be good: the client's owner has to give its new secret. */
function clientRefused(service: string): RuntimeError {
  return new RuntimeError("oauth_client_config_required", `${service} 不认 OAuth 客户端的 ID 或密钥，要重新填写。`);
}

function reauthRequired({ service, connectionName }: Connection): RuntimeError {
  return new RuntimeError("reauth_required", `${service} 的连接「${connectionName}」授权已失效，要重新授权。`);
}
