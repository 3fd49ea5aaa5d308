/*
 * Implements the `Connect` interface by putting its parts together and handing each call to the
 * one in charge: connections, OAuth clients, tokens or executions. The parts share one clock, one
 * id counter and one world state, so what one call changes is seen by the next. An action is
 * looked up in the catalogue first and then run by `Executions`, which checks the token and
 * connection made through the other methods.
 */
import {
  type ActionMeta,
  type BeginConnect,
  type Connect,
  ConnectAdapterError,
  type ConnectDetail,
  type ConnectForm,
  type Connection,
  type ConnectRequest,
  type ConnectStatus,
  type ExecuteOptions,
  type OAuthClientInput,
  type OAuthSummary,
  type ProviderEntry,
  type RuntimeTokenKind,
} from "@plenvaro/connect-adapter";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { Clock } from "@plenvaro/core";
import { StandInConnections } from "./connections.ts";
import { Executions } from "./executions.ts";
import { OAuthClients } from "./oauth-clients.ts";
import { ObservationLog } from "./observation-log.ts";
import { PROVIDERS } from "./providers.ts";
import { RoleTokens } from "./role-tokens.ts";
import { type ActionContext, serviceOf, type StandInAction } from "./world/action.ts";
import { RECORD_ACTIONS } from "./world/actions/records.ts";
import { actionCatalog } from "./world/catalogue.ts";
import { defaultState } from "./world/default-state.ts";
import { type InboundMail, recordInbound, type StoredMail } from "./world/mail.ts";
import type { StandInState } from "./world/state.ts";

/**
 * Only `clock` and `random` are required. Passing `observations` or `state` lets the caller hold
 * on to the same objects that the connector works on.
 */
export interface MockConnectorOptions {
  clock: Clock;
  /** From 0 up to 1. */
  random: () => number;
  observations?: ObservationLog;
  state?: StandInState;
  /** How long a write isn't repeated under its key. */
  idempotencyWindowMs?: number;
  tokenTtlSeconds?: number;
  /** A service with OAuth is connected only once its client is set. */
  requireOAuthClient?: boolean;
  workspace_id?: string;
}

/**
 * Applies when no window is given: a write repeated under its key within a day isn't run again.
 */
const DEFAULT_IDEMPOTENCY_WINDOW_MS = DAY_MS;

/** A brand's connector over a world in memory. Nothing that it does leaves the process. */
export class MockRevevConnector implements Connect {
  readonly observations: ObservationLog;
  readonly state: StandInState;
  readonly brandConnections: StandInConnections;
  private readonly clients: OAuthClients;
  private readonly tokens: RoleTokens;
  private readonly executions: Executions;
  /**
   * Actions by their full id, fixed once the constructor has run.
   */
  private readonly catalogue: ReadonlyMap<string, StandInAction>;
  private readonly contextNow: () => ActionContext;
  /**
   * One counter for all prefixes, so no two ids share a number: after `tok_1` comes `creq_2`.
   */
  private ids = 0;

  constructor(options: MockConnectorOptions) {
    const { clock, random, workspace_id = "ws_stand_in", tokenTtlSeconds: ttlSeconds = 3600 } = options;
    const { observations = new ObservationLog(), state = defaultState(clock.now()) } = options;
    const { requireOAuthClient = false, idempotencyWindowMs = DEFAULT_IDEMPOTENCY_WINDOW_MS } = options;
    // The slice drops the leading "0." of the fraction. A `random` of 0.5 gives "0.i", and the
    // first token is then `tok_1_i`. The counter keeps tokens apart even when `random` repeats
    // itself.
    const newToken = (): string => `${this.nextId("tok")}_${random().toString(36).slice(2)}`;
    this.observations = observations;
    this.state = state;
    // Built anew for each use, so that an action sees the current time, while `state` stays the
    // same object. `nextId` is a field, so it is already set when this constructor body runs.
    this.contextNow = () => ({ state, nextId: this.nextId, now: clock.now() });
    this.clients = new OAuthClients(requireOAuthClient);
    this.tokens = new RoleTokens({ clock, ttlSeconds, newToken });
    // Gets the same `OAuthClients` object that `setOAuthClient` changes, so a client set later
    // counts for the next `beginConnect`.
    this.brandConnections = new StandInConnections({ workspace_id, clients: this.clients, nextId: this.nextId });
    this.executions = new Executions({
      clock,
      observations,
      tokens: this.tokens,
      connections: this.brandConnections,
      idempotencyWindowMs,
      contextNow: this.contextNow,
    });
    // If two actions had the same id, the one from `RECORD_ACTIONS` would win, since it comes
    // later.
    this.catalogue = new Map([...actionCatalog(), ...RECORD_ACTIONS].map((action) => [action.id, action]));
  }

  /** Puts a customer's mail into the mailbox. */
  receiveMail(mail: InboundMail): StoredMail {
    return recordInbound(this.contextNow(), mail);
  }

  async providers(): Promise<ProviderEntry[]> {
    // Each entry is a copy, which leaves the shared `PROVIDERS` untouched.
    return PROVIDERS.map((provider) => ({ ...provider, executable: true }));
  }

  async actions(service: string): Promise<ActionMeta[]> {
    // An unknown service gives an empty list and no error, unlike `beginConnect`.
    return (await this.allActions()).filter((action) => action.service === service);
  }

  async actionMeta(action_id: string): Promise<ActionMeta> {
    return metaOf(this.actionOf(action_id));
  }

  async allActions(): Promise<ActionMeta[]> {
    return Array.from(this.catalogue.values(), metaOf);
  }

  /**
   * Accepts a full id or just its ending. The name `send` would match an id that ends in `.send`;
   * two such ids are a conflict, and the error lists them.
   */
  async resolveActionId(name: string): Promise<string> {
    if (this.catalogue.has(name)) return name;
    const candidates = [...this.catalogue.keys()].filter((id) => id.endsWith(`.${name}`));
    if (candidates.length > 1) throw new ConnectAdapterError("conflict", `Action 名歧义：${name}`, { candidates });
    // With no candidate, `actionOf` is called for its "not_found" error. It can't succeed, because
    // the full name was already looked up above.
    return candidates[0] ?? this.actionOf(name).id;
  }

  async connections(workspace_id: string): Promise<Connection[]> {
    return this.brandConnections.list(workspace_id);
  }

  async beginConnect(service: string, options: BeginConnect): Promise<ConnectRequest> {
    return this.brandConnections.begin(service, options);
  }

  /**
   * Counts as a poll just like `pollConnectDetail`. If one is called first and the other second,
   * the second already reports the connection.
   */
  async pollConnect(request_id: string): Promise<ConnectStatus> {
    return this.brandConnections.poll(request_id).status;
  }

  async pollConnectDetail(request_id: string): Promise<ConnectDetail> {
    return this.brandConnections.poll(request_id);
  }

  async submitForm(service: string, input: ConnectForm): Promise<Connection> {
    return this.brandConnections.submitForm(service, input);
  }

  /**
   * Unless `revoke` is asked for, the connection is dropped without being listed among the revoked
   * ones. An unknown id rejects and returns nothing.
   */
  async removeConnection(id: string, { revoke = false }: { revoke?: boolean } = {}): Promise<{ revoked: boolean }> {
    this.brandConnections.remove(id, revoke);
    return { revoked: revoke };
  }

  async transferConnection(id: string, to_workspace: string): Promise<void> {
    this.brandConnections.transfer(id, to_workspace);
  }

  /** No connection is ever gone from here without having been removed. */
  forgetConnection(): void {}

  async oauthClients(): Promise<OAuthSummary[]> {
    return this.clients.summaries();
  }

  async setOAuthClient(service: string, input: OAuthClientInput): Promise<OAuthSummary> {
    return this.clients.set(service, input);
  }

  async mintToken(assignment_id: string, kind: RuntimeTokenKind): Promise<string> {
    return this.tokens.mint(assignment_id, kind);
  }

  async revokeTokens(assignment_id: string): Promise<void> {
    this.tokens.revoke(assignment_id);
  }

  assignmentsWithTokens(): string[] {
    return this.tokens.assignments();
  }

  /**
   * Refuses for each kind of token. The kind decides only which explanation is given.
   */
  async proxy(service: string, _request: unknown, { token }: { token: string }): Promise<never> {
    const message =
      this.tokens.kindOf(token) === "role-read"
        ? "role-read token 禁 proxy（allowed_proxies 为空）"
        : "合成 provider 不提供原始代理，只允许目录内 Action";
    throw new ConnectAdapterError("forbidden", message, { service });
  }

  async execute(
    action_id: string,
    input: Record<string, unknown>,
    options: ExecuteOptions,
  ): Promise<{ data: unknown }> {
    // The lookup comes first, so an unknown action is refused without reaching `Executions` and
    // leaves no observation.
    return { data: await this.executions.execute(this.actionOf(action_id), input, options) };
  }

  async connectorEgress(): Promise<undefined> {}

  private actionOf(id: string): StandInAction {
    const action = this.catalogue.get(id);
    if (!action) throw new ConnectAdapterError("not_found", `未知 Action：${id}`, { action: id });
    return action;
  }

  /**
   * An arrow function held in a field, because it is handed to other objects and called without
   * its owner. As a plain method it would lose `this` and the counter.
   */
  private readonly nextId = (prefix: string): string => `${prefix}_${(this.ids += 1)}`;
}

/**
 * Describes an action for callers. Any category other than "write_external" is reported as a read,
 * the same line that `Executions` draws when it decides whether a key matters.
 */
function metaOf(action: StandInAction): ActionMeta {
  return {
    id: action.id,
    service: serviceOf(action),
    input_schema: { type: "object" },
    side_effect: action.category === "write_external" ? "write" : "read",
    execution: { locally_executable: true, catalog_only: false, needs_credential: true, required_auth_types: [] },
  };
}
