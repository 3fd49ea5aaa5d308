/** What a brand's features can do with its connections to outside services. Every failure is a `ConnectAdapterError`. */
export interface Connect {
  providers(): Promise<ProviderEntry[]>;
  actions(service: string): Promise<ActionMeta[]>;
  actionMeta(action_id: string): Promise<ActionMeta>;
  /** Of the services that the brand has connected. */
  allActions(): Promise<ActionMeta[]>;
  /** The id of an action of those services, from its id or its name alone. */
  resolveActionId(name: string): Promise<string>;

  connections(workspace_id: string): Promise<Connection[]>;
  beginConnect(service: string, options: BeginConnect): Promise<ConnectRequest>;
  pollConnect(request_id: string): Promise<ConnectStatus>;
  pollConnectDetail?(request_id: string): Promise<ConnectDetail>;
  submitForm(service: string, input: ConnectForm): Promise<Connection>;
  removeConnection(id: string, options?: { revoke?: boolean }): Promise<{ revoked: boolean }>;
  /** Makes it another brand's. Only connections of the brand itself move. */
  transferConnection(id: string, to_workspace: string): Promise<void>;
  /** For one that the runtime no longer has. */
  forgetConnection(id: string): void;

  oauthClients?(): Promise<OAuthSummary[]>;
  setOAuthClient(service: string, input: OAuthClientInput): Promise<OAuthSummary>;

  mintToken(assignment_id: string, kind: RuntimeTokenKind): Promise<string>;
  revokeTokens(assignment_id: string): Promise<void>;
  /** Those that have tokens which may still work. */
  assignmentsWithTokens(): string[];
  /** Always refused: what isn't in the catalogue isn't asked of a provider. */
  proxy(service: string, request: unknown, options: { token: string }): Promise<never>;
  /** A write that got no answer throws with `details.outcome` "unknown": it may have happened, and is never repeated. */
  execute(action_id: string, input: Record<string, unknown>, options: ExecuteOptions): Promise<{ data: unknown }>;

  /** Which providers the runtime reaches. Nothing when it can't say. */
  connectorEgress(): Promise<EgressReport | undefined>;
}

export interface EgressReport {
  checked_at: string;
  /** Empty when it uses none. */
  proxy: string;
  hosts: { host: string; ok: boolean; ms: number; code?: string }[];
}

export type SideEffect = "read" | "write";
export type RuntimeTokenKind = "role-read" | "role-apply";
export type ConnectStatus = "initiated" | "connected" | "failed" | "expired";

export interface ProviderEntry {
  service: string;
  auth: "oauth2" | "api_key" | "custom_credential" | "no_auth";
  executable: boolean;
}

export interface ActionMeta {
  id: string;
  service: string;
  description?: string;
  input_schema: Record<string, unknown>;
  output_schema?: Record<string, unknown>;
  side_effect: SideEffect;
  required_scopes?: string[];
  execution: {
    locally_executable: boolean;
    catalog_only: boolean;
    needs_credential: boolean;
    required_auth_types: string[];
  };
}

export interface Connection {
  id: string;
  service: string;
  alias: string;
  ownership: "workspace" | "personal";
  workspace_id: string;
  owner_person_id?: string;
  identity?: { account_id?: string; display_name?: string; granted_scopes?: string[] };
  status: string;
}

export interface BeginConnect {
  workspace_id: string;
  ownership: Connection["ownership"];
  owner_person_id?: string;
  alias: string;
  mode?: string;
}

/** Either an address to open, or a form whose values go to the runtime alone. */
export interface ConnectRequest {
  request_id: string;
  authorization_url?: string;
  secure_form?: { fields: { name: string; secret: boolean }[] };
}

export interface ConnectDetail {
  status: ConnectStatus;
  /** What was to be connected. */
  service: string;
  connection_id?: string;
  /** The runtime's own code. */
  code?: string;
}

export interface ConnectForm {
  workspace_id: string;
  ownership: Connection["ownership"];
  owner_person_id?: string;
  alias: string;
  auth_type: string;
  fields: Record<string, string>;
  request_id?: string;
}

export interface OAuthClientInput {
  client_id: string;
  client_secret?: string;
  requested_scopes?: string[];
}

export interface OAuthSummary {
  service: string;
  configured: boolean;
  callback_url?: string;
  missing_fields: string[];
  client_id?: string;
  effective_scopes?: string[];
}

export interface ExecuteOptions {
  /** Of the assignment on whose behalf it runs. */
  token: string;
  /** An id, an upstream name or an alias. Without one, the service's default connection. */
  connection?: string;
  /** With the same key a write happens once. Without one, every call is a write of its own. */
  idempotency_key?: string;
  timeoutMs?: number;
  signal?: AbortSignal;
}
