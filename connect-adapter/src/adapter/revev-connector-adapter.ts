/*
 * Puts one brand's parts together behind the `Connect` port and passes each call to the part that
 * does the work. The constructor builds one HTTP client, one state, one catalogue and one view of
 * the brand's connections, and the parts for changes, tokens and executions share them. A token
 * that is minted here is therefore known when an action fails, and a connection that is added
 * counts for later mints. Admin calls go through `RuntimeHttp`; actions go through a client made
 * for the caller's token.
 */
import type { Clock, JsonFile } from "@plenvaro/core";
import { loadSideEffectTable } from "../actions/side-effect-table.ts";
import { RuntimeActionClient } from "../client/action-client.ts";
import type { ConnectionOwners } from "../ownership/connection-owners.ts";
import { ConnectAdapterError } from "../port/connect-error.ts";
import type {
  ActionMeta,
  BeginConnect,
  Connect,
  ConnectDetail,
  ConnectForm,
  Connection,
  ConnectRequest,
  ConnectStatus,
  EgressReport,
  ExecuteOptions,
  OAuthClientInput,
  OAuthSummary,
  ProviderEntry,
  RuntimeTokenKind,
} from "../port/connect.ts";
import { AdapterState, type AdapterStateData } from "./adapter-state.ts";
import { BrandConnections } from "./brand-connections.ts";
import { Catalogue } from "./catalogue.ts";
import { ConnectionChanges } from "./connection-changes.ts";
import { parseEgressReport } from "./egress-report.ts";
import type { AdapterEventSink } from "./events.ts";
import { Executions } from "./executions.ts";
import { oauthConfigBody, type OAuthConfiguration, toOAuthSummary } from "./oauth-summary.ts";
import { RoleTokens } from "./role-tokens.ts";
import { RuntimeHttp } from "./runtime-http.ts";

export interface AdapterOptions {
  /** Asked for every request: a runtime that was started again may listen elsewhere. */
  baseUrl: () => string;
  /** The variable of `env` with the runtime's admin token. It is read for every request. */
  adminTokenEnv: string;
  env: Readonly<Record<string, string | undefined>>;
  stateFile: JsonFile<AdapterStateData>;
  clock: Clock;
  eventSink: AdapterEventSink;
  /** The brand that it serves. */
  workspaceId: string;
  /** With them, brands that share the runtime are kept apart. */
  owners?: ConnectionOwners;
  /** The only services to offer. */
  services?: readonly string[];
  /**
   * The default is the platform's `fetch`. The same function serves the admin calls and the action
   * clients.
   */
  fetchImpl?: typeof fetch;
  tokenTtlSeconds?: number;
  oauthWindowSeconds?: number;
  requestTimeoutMs?: number;
}

/**
 * Half of the default request limit of 30 seconds, since the report is only an extra and mustn't
 * hold its caller up for long.
 */
const EGRESS_TIMEOUT_MS = 15_000;
const READ_RETRIES = 2;

/** One brand's way to the connector runtime, and the only one. Every failure is a `ConnectAdapterError`. */
export class RevevConnectorAdapter implements Connect {
  private readonly clock: Clock;
  private readonly http: RuntimeHttp;
  private readonly state: AdapterState;
  private readonly catalogue: Catalogue;
  private readonly brand: BrandConnections;
  private readonly changes: ConnectionChanges;
  private readonly tokens: RoleTokens;
  private readonly executions: Executions;

  constructor(options: AdapterOptions) {
    const { baseUrl, env, adminTokenEnv, clock, eventSink, workspaceId, owners, services } = options;
    // Defaults apply only where an option is `undefined`; a 0 is taken as given. They are 30
    // seconds for a request, an hour for a token and ten minutes for a pending authorization.
    const { fetchImpl = fetch, requestTimeoutMs: timeoutMs = 30_000 } = options;
    const { tokenTtlSeconds = 3600, oauthWindowSeconds = 600 } = options;
    const http = new RuntimeHttp({ baseUrl, fetchImpl, adminToken: () => env[adminTokenEnv], timeoutMs });
    const state = new AdapterState(options.stateFile);
    const catalogue = new Catalogue({ http, sideEffects: loadSideEffectTable(), services });
    const connections = new BrandConnections({ http, state, clock, workspaceId, owners });
    // Passed to each part below, so that they work on the same objects. A second `AdapterState`
    // here would split what is known of tokens and pending requests.
    const shared = { http, state, catalogue, connections, clock, eventSink };
    this.clock = clock;
    this.http = http;
    this.state = state;
    this.catalogue = catalogue;
    this.brand = connections;
    this.changes = new ConnectionChanges({ ...shared, workspaceId, owners, oauthWindowSeconds });
    this.tokens = new RoleTokens({ ...shared, tokenTtlSeconds });
    // Made anew for each execution, because the token differs by caller and `baseUrl()` has to be
    // asked at that moment.
    const clientFor = (runtimeToken: string): RuntimeActionClient =>
      new RuntimeActionClient({ baseUrl: baseUrl(), runtimeToken, maxRetries: READ_RETRIES, timeoutMs }, fetchImpl);
    this.executions = new Executions({ ...shared, clientFor });
  }

  providers(): Promise<ProviderEntry[]> {
    return this.catalogue.providers();
  }

  actions(service: string): Promise<ActionMeta[]> {
    return this.catalogue.actions(service);
  }

  actionMeta(action_id: string): Promise<ActionMeta> {
    return this.catalogue.actionMeta(action_id);
  }

  async allActions(): Promise<ActionMeta[]> {
    // A service with several connections is asked for its actions once. If one service's lookup
    // fails, the whole call fails.
    const services = new Set((await this.brand.shared()).map(({ service }) => service));
    return (await Promise.all([...services].map((service) => this.actions(service)))).flat();
  }

  /**
   * A full id wins at once. Otherwise the name is compared with what follows the first dot, so
   * `orders.list` finds `shopify.orders.list`. No match and several matches both give `not_found`,
   * with different texts.
   */
  async resolveActionId(name: string): Promise<string> {
    const ids = (await this.allActions()).map(({ id }) => id);
    if (ids.includes(name)) return name;
    const [found, ...more] = ids.filter((id) => id.slice(id.indexOf(".") + 1) === name);
    if (found !== undefined && more.length === 0) return found;
    const message = found === undefined ? `未知 Action：${name}` : `有几个服务都有 ${name}，写全是哪个服务的`;
    throw new ConnectAdapterError("not_found", message, { action: name });
  }

  /**
   * Filtered by the workspace that `toConnection` gives, so asking for another workspace than the
   * served one doesn't return the served one's connections under the wrong name.
   */
  async connections(workspace_id: string): Promise<Connection[]> {
    const own = await this.brand.own(true);
    return own
      .map((connection) => this.brand.toConnection(connection))
      .filter((connection) => connection.workspace_id === workspace_id);
  }

  beginConnect(service: string, options: BeginConnect): Promise<ConnectRequest> {
    return this.changes.begin(service, options);
  }

  /**
   * Goes through `detailOf`, so the ownership check there holds for this shorter answer as well.
   */
  async pollConnect(request_id: string): Promise<ConnectStatus> {
    return (await this.changes.detailOf(request_id)).status;
  }

  pollConnectDetail(request_id: string): Promise<ConnectDetail> {
    return this.changes.detailOf(request_id);
  }

  submitForm(service: string, input: ConnectForm): Promise<Connection> {
    return this.changes.submitForm(service, input);
  }

  /**
   * Revoking at the provider has to be asked for; by default only the runtime's connection is
   * deleted.
   */
  removeConnection(id: string, { revoke = false }: { revoke?: boolean } = {}): Promise<{ revoked: boolean }> {
    return this.changes.remove(id, revoke);
  }

  transferConnection(id: string, to_workspace: string): Promise<void> {
    return this.changes.transfer(id, to_workspace);
  }

  /**
   * Goes straight to the local view, without the DELETE that `removeConnection` sends first.
   */
  forgetConnection(id: string): void {
    this.brand.forget(id);
  }

  async oauthClients(): Promise<OAuthSummary[]> {
    return (await this.http.ask<OAuthConfiguration[]>("GET", "/api/oauth/configs")).map(toOAuthSummary);
  }

  /**
   * The input is checked while the body is built, so bad input throws before a request goes out.
   * `service` stands before the spread as a fallback: a `service` in the runtime's record replaces
   * it.
   */
  async setOAuthClient(service: string, input: OAuthClientInput): Promise<OAuthSummary> {
    const path = `/api/oauth/configs/${encodeURIComponent(service)}`;
    const record = await this.http.ask<OAuthConfiguration>("PUT", path, oauthConfigBody(service, input));
    return toOAuthSummary({ service, ...record });
  }

  mintToken(assignment_id: string, kind: RuntimeTokenKind): Promise<string> {
    return this.tokens.mint(assignment_id, kind);
  }

  revokeTokens(assignment_id: string): Promise<void> {
    return this.tokens.revoke(assignment_id);
  }

  assignmentsWithTokens(): string[] {
    return this.state.assignmentsWithTokens(this.clock.now());
  }

  /**
   * Being `async`, it gives the refusal as a rejected promise rather than a throw at the call. The
   * request itself isn't looked at.
   */
  async proxy(service: string, _request: unknown, { token }: { token: string }): Promise<never> {
    return this.executions.refuseProxy(service, token);
  }

  execute(action_id: string, input: Record<string, unknown>, options: ExecuteOptions): Promise<{ data: unknown }> {
    return this.executions.execute(action_id, input, options);
  }

  /**
   * `undefined` stands both for a failed request and for an answer without hosts. The clock's time
   * is used when the answer doesn't say when it was checked.
   */
  async connectorEgress(): Promise<EgressReport | undefined> {
    try {
      const answer = await this.http.request("GET", "/api/egress", { auth: "admin", timeoutMs: EGRESS_TIMEOUT_MS });
      return parseEgressReport(answer, this.clock.now());
    } catch {
      // It only explains another failure, which the person sees in any case.
      return undefined;
    }
  }
}
