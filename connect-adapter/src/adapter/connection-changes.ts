/*
 * Opens, polls, completes, removes and transfers connections by calls to the runtime's HTTP API,
 * and updates the local records once a call has succeeded. A connection starts with `begin`, which
 * stores a pending record that `detailOf` later uses to recognise the request, or it is made at
 * once by `submitForm`. Names are chosen against the current connection list before the runtime is
 * asked. `BrandConnections` keeps the brand's view of connections, and `AdapterState` keeps the
 * pending requests, so a failed call leaves both without the change.
 */
import type { Clock } from "@plenvaro/core";
import { brandConnectionName, brandSegment, parseBrandConnectionName } from "../ownership/brand-names.ts";
import type { ConnectionOwners } from "../ownership/connection-owners.ts";
import { ConnectAdapterError } from "../port/connect-error.ts";
import type {
  BeginConnect,
  ConnectDetail,
  ConnectForm,
  Connection,
  ConnectRequest,
  ConnectStatus,
} from "../port/connect.ts";
import type { AdapterState } from "./adapter-state.ts";
import type { BrandConnections } from "./brand-connections.ts";
import type { RuntimeConnection } from "./pick-connection.ts";
import type { RuntimeHttp } from "./runtime-http.ts";

interface RuntimeConnectRequest {
  id: string;
  service: string;
  connectionName: string;
  status: ConnectStatus;
  authorizationUrl?: string;
  form?: { fields: { name: string; secret: boolean }[] };
  connectionId?: string;
  errorCode?: string;
}

interface ConnectionChangesOptions {
  http: RuntimeHttp;
  state: AdapterState;
  connections: BrandConnections;
  clock: Clock;
  workspaceId: string;
  owners?: ConnectionOwners | undefined;
  /** How long a person has to agree on the provider's page. */
  oauthWindowSeconds: number;
}

/** The runtime asks the provider first, and gives it a minute. Who leaves earlier doesn't learn what came of it. */
const PROVIDER_TIMEOUT_MS = 90_000;

/** Makes a brand's connections, moves them and ends them. */
export class ConnectionChanges {
  private readonly options: ConnectionChangesOptions;

  constructor(options: ConnectionChangesOptions) {
    this.options = options;
  }

  async begin(service: string, asked: BeginConnect): Promise<ConnectRequest> {
    const { http, state, connections, clock, oauthWindowSeconds } = this.options;
    // Read before the POST, because the list serves both to choose a name and to record which
    // connections were there before the request.
    const list = await connections.listConnections(true);
    const connection_name = connections.upstreamName(service, asked.alias, list);
    const body = { service, connectionName: connection_name };
    const request = await http.ask<RuntimeConnectRequest>("POST", "/api/connect-requests", body);
    const now = clock.now();
    // `existing_ids` holds the ids of this service that predate the request, so a newer connection
    // can be told from them. With a window of 600 seconds, a request made at 12:00:00 expires at
    // 12:10:00.
    const pending = {
      request_id: request.id,
      service,
      connection_name,
      ...asked,
      existing_ids: list.filter((connection) => connection.service === service).map(({ id }) => id),
      expires_at: new Date(Date.parse(now) + oauthWindowSeconds * 1000).toISOString(),
    };
    // Stored only after the runtime has given the request an id. If the POST fails, no pending
    // record stays behind.
    state.putPending(pending, now);
    const { authorizationUrl, form } = request;
    return {
      request_id: request.id,
      ...(authorizationUrl !== undefined && { authorization_url: authorizationUrl }),
      ...(form && { secure_form: { fields: form.fields.map(({ name, secret }) => ({ name, secret })) } }),
    };
  }

  /** A request is known by the brand's record of it, or by the name that the connection gets. */
  async detailOf(request_id: string): Promise<ConnectDetail> {
    const { http, state, connections, owners, workspaceId } = this.options;
    const path = `/api/connect-requests/${encodeURIComponent(request_id)}`;
    const { connectionName, status, service, connectionId, errorCode } = await http.ask<RuntimeConnectRequest>(
      "GET",
      path,
    );
    const isKnown = state.pending().some((pending) => pending.request_id === request_id);
    const segment = parseBrandConnectionName(connectionName)?.segment;
    // This check applies only when `owners` is set. A foreign request gets the same `not_found` as
    // a missing connection, so the answer doesn't tell that it exists.
    if (owners && !isKnown && segment !== brandSegment(workspaceId)) {
      throw new ConnectAdapterError("not_found", "没有这次连接");
    }
    // Awaited before the answer, so a poll fails rather than reports `connected` when the list
    // can't be read.
    if (status === "connected") await connections.listConnections(true);
    return {
      status,
      service,
      ...(connectionId !== undefined && { connection_id: connectionId }),
      ...(errorCode !== undefined && { code: errorCode }),
    };
  }

  /** The fields go to the runtime, and nowhere else. */
  async submitForm(service: string, input: ConnectForm): Promise<Connection> {
    const { http, connections } = this.options;
    // `auth_type` and `fields` are taken out here so that `asked`, which goes on to `adopt`,
    // doesn't carry the form's values.
    const { auth_type: authType, fields, request_id, ...asked } = input;
    const list = await connections.listConnections(true);
    const connectionName = connections.upstreamName(service, asked.alias, list);
    const requestId = request_id !== undefined && { requestId: request_id };
    const form = { service, connectionName, authType, fields, ...requestId };
    const connection = await http.ask<RuntimeConnection>("POST", "/api/connections", form, PROVIDER_TIMEOUT_MS);
    // Adopted before the list is read again and before `toConnection`, which gives the caller the
    // brand's view of it.
    connections.adopt(connection, { request_id: request_id ?? "", service, connection_name: connectionName, ...asked });
    await connections.listConnections(true);
    return connections.toConnection(connection);
  }

  /**
   * `requireOwn` comes first, so its failure stops the DELETE. The connection is forgotten only
   * after the runtime has answered; after a failure or timeout it stays known and the removal can
   * be asked for again.
   */
  async remove(id: string, revoke: boolean): Promise<{ revoked: boolean }> {
    const { http, connections } = this.options;
    await connections.requireOwn(id);
    const path = `/api/connections/${encodeURIComponent(id)}${revoke ? "?revoke=true" : ""}`;
    const { revoked } = await http.ask<{ revoked: boolean }>("DELETE", path, undefined, PROVIDER_TIMEOUT_MS);
    connections.forget(id);
    return { revoked };
  }

  async transfer(id: string, to_workspace: string): Promise<void> {
    const { http, connections, owners } = this.options;
    // It is asked again after a crash.
    if (owners?.ownerOf(id) === to_workspace) return;
    const connection = await connections.requireOwn(id);
    const { alias, ownership } = connections.toConnection(connection);
    if (ownership !== "workspace") {
      throw new ConnectAdapterError("invalid_input", "个人连接不能直接转给别的品牌", { connection: id });
    }
    const list = await connections.listConnections(true);
    // Only names in the same service can collide. The connection itself is left out, so its
    // present name doesn't count as taken.
    const others = list.filter((other) => other.service === connection.service && other.id !== id);
    const taken = new Set(others.map(({ connectionName }) => connectionName));
    let name = brandConnectionName(to_workspace, alias);
    // With the names for `shop` and `shop-2` taken, the loop tries `shop-2`, then settles on
    // `shop-3`.
    for (let count = 2; taken.has(name); count += 1) name = brandConnectionName(to_workspace, `${alias}-${count}`);
    await http.ask("PATCH", `/api/connections/${encodeURIComponent(id)}`, { connectionName: name });
    // Ownership changes hands only after the rename succeeded, and the record is passed on under
    // its new name.
    connections.handOver({ ...connection, connectionName: name }, to_workspace);
  }
}
