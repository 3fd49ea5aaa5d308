import type { Clock } from "@plenvaro/core";
import { brandConnectionName, brandSegment, parseBrandConnectionName } from "../ownership/brand-names.ts";
import type { ConnectionOwners } from "../ownership/connection-owners.ts";
import { ConnectAdapterError } from "../port/connect-error.ts";
import type { Connection } from "../port/connect.ts";
import type { AdapterState, PendingConnect } from "./adapter-state.ts";
import { pickConnection, type RuntimeConnection } from "./pick-connection.ts";
import type { RuntimeHttp } from "./runtime-http.ts";

interface BrandConnectionsOptions {
  http: RuntimeHttp;
  state: AdapterState;
  clock: Clock;
  workspaceId: string;
  /** With them, brands that share the runtime are kept apart. */
  owners?: ConnectionOwners | undefined;
}

/** No provider is asked for it, and pages wait for it: a runtime that takes longer hangs. */
const LISTING_TIMEOUT_MS = 10_000;

/** The runtime's connections, as far as they are this brand's. */
export class BrandConnections {
  private readonly options: BrandConnectionsOptions;
  private latest: RuntimeConnection[] | undefined;

  constructor(options: BrandConnectionsOptions) {
    this.options = options;
  }

  /** Of every brand. It asks the runtime only when it has to. */
  async listConnections(refresh = false, settle = true): Promise<RuntimeConnection[]> {
    if (this.latest && !refresh) return this.latest;
    const { http, owners } = this.options;
    const asked = { auth: "admin", timeoutMs: LISTING_TIMEOUT_MS } as const;
    const list = (await http.request<RuntimeConnection[]>("GET", "/api/connections", asked)).data ?? [];
    this.latest = list;
    if (settle) this.settle(list);
    owners?.describe(
      list.map(({ id, service, connectionName }) => ({
        connection_id: id,
        service,
        connection_name: connectionName,
      })),
    );
    return list;
  }

  async own(refresh = false): Promise<RuntimeConnection[]> {
    return (await this.listConnections(refresh)).filter((connection) => this.isMine(connection));
  }

  /** Those that the brand's work may use: without the accounts that people brought for themselves. */
  async shared(refresh = false): Promise<RuntimeConnection[]> {
    const { state } = this.options;
    return (await this.own(refresh)).filter(({ id }) => state.connectionMeta(id)?.ownership !== "personal");
  }

  async resolveConnection(service: string, requested?: string): Promise<RuntimeConnection> {
    const pick = (list: readonly RuntimeConnection[]) =>
      pickConnection(list, service, requested, this.options.owners !== undefined, ({ id }) => this.aliasOf(id));
    const found = pick(await this.shared()) ?? pick(await this.shared(true));
    if (found) return found;
    throw new ConnectAdapterError(
      "not_found",
      requested === undefined ? `${service} 没有默认连接` : `连接不存在：${requested}`,
      { service, connection: requested },
    );
  }

  /** By its id, or `not_found`. */
  async requireOwn(id: string): Promise<RuntimeConnection> {
    const found = (await this.own(true)).find((connection) => connection.id === id);
    if (found) return found;
    throw new ConnectAdapterError("not_found", `连接不存在：${id}`, { connection: id });
  }

  /** The name in the runtime for a new connection, or for one that is made anew in its place. */
  upstreamName(service: string, alias: string, list: readonly RuntimeConnection[]): string {
    const { owners, workspaceId } = this.options;
    if (!owners) return alias;
    const named = (name: string) =>
      list.find((connection) => connection.service === service && connection.connectionName === name);
    const isMine = (name: string): boolean => {
      const connection = named(name);
      return connection !== undefined && this.isMine(connection);
    };
    const branded = brandConnectionName(workspaceId, alias);
    // A connection from before names told the brand is renewed in place.
    const name = !isMine(branded) && isMine(alias) ? alias : branded;
    if (!named(name) || isMine(name)) return name;
    throw new ConnectAdapterError(
      "connection_not_allowed",
      `${service} 的连接名 ${name} 已被另一个品牌占用，换一个名字再连`,
      { service },
    );
  }

  claimNew(connection: RuntimeConnection, workspace_id: string): void {
    const { id, service, connectionName } = connection;
    const owner = this.options.owners?.ownerOf(id);
    if (owner === workspace_id) return;
    if (owner !== undefined) {
      throw new ConnectAdapterError(
        "connection_not_allowed",
        `连接 ${service}/${connectionName} 属于另一个品牌，不能当成本品牌的`,
        { connection: id },
      );
    }
    this.claim(connection, workspace_id);
  }

  /** A crash leaves it with one brand or the other, never with none. */
  handOver(connection: RuntimeConnection, to_workspace: string): void {
    this.claim(connection, to_workspace);
    this.options.state.dropConnection(connection.id);
    this.latest = undefined;
  }

  /** Records what a request asked for on the connection that came of it. */
  adopt(connection: RuntimeConnection, request: Omit<PendingConnect, "existing_ids" | "expires_at">): void {
    const { state } = this.options;
    const { request_id, workspace_id, alias, ownership, owner_person_id } = request;
    this.claimNew(connection, workspace_id);
    state.putConnection({
      connection_id: connection.id,
      workspace_id,
      alias,
      ownership,
      ...(owner_person_id !== undefined && { owner_person_id }),
    });
    state.dropPending(request_id);
  }

  /** It is gone from the runtime. */
  forget(id: string): void {
    this.options.state.dropConnection(id);
    this.options.owners?.release(id);
    this.latest = undefined;
  }

  toConnection({ id, service, connectionName, configured, profile }: RuntimeConnection): Connection {
    const { state, owners, workspaceId } = this.options;
    const meta = state.connectionMeta(id);
    const branded = owners && parseBrandConnectionName(connectionName)?.alias;
    const identity = {
      ...(profile?.accountId && { account_id: profile.accountId }),
      ...(profile?.displayName && { display_name: profile.displayName }),
      ...(profile?.grantedScopes && { granted_scopes: [...profile.grantedScopes] }),
    };
    return {
      id,
      service,
      alias: branded ?? meta?.alias ?? connectionName,
      ownership: meta?.ownership ?? "workspace",
      workspace_id: owners?.ownerOf(id) ?? meta?.workspace_id ?? workspaceId,
      ...(meta?.owner_person_id !== undefined && { owner_person_id: meta.owner_person_id }),
      ...(Object.keys(identity).length > 0 && { identity }),
      status: meta?.status_override ?? (configured === false ? "reauth_required" : "active"),
    };
  }

  /**
   * A connection that nobody has claimed is nobody's, unless its name tells this brand: then it was authorised while the
   * server was down.
   */
  private isMine({ id, connectionName }: RuntimeConnection): boolean {
    const { owners, workspaceId } = this.options;
    if (!owners) return true;
    const owner = owners.ownerOf(id) ?? parseBrandConnectionName(connectionName)?.segment;
    return owner === workspaceId || owner === brandSegment(workspaceId);
  }

  private claim({ id, service, connectionName }: RuntimeConnection, workspace_id: string): void {
    const { owners, clock } = this.options;
    const since = clock.now();
    owners?.claim({
      connection_id: id,
      workspace_id,
      via: "connected",
      since,
      service,
      connection_name: connectionName,
    });
  }

  private aliasOf(id: string): string | undefined {
    return this.options.state.connectionMeta(id)?.alias;
  }

  /** Takes in what has been connected since the last look. */
  private settle(list: readonly RuntimeConnection[]): void {
    const { state, owners, workspaceId } = this.options;
    for (const request of state.pending()) {
      const made = list.find(
        ({ id, service, connectionName }) =>
          service === request.service &&
          connectionName === request.connection_name &&
          !request.existing_ids.includes(id),
      );
      if (made) this.adopt(made, request);
    }
    if (!owners) return;
    for (const connection of list) {
      if (owners.ownerOf(connection.id) === undefined && this.isMine(connection)) {
        this.claimNew(connection, workspaceId);
      }
    }
  }
}
