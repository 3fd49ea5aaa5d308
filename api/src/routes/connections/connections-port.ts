import type { Actor } from "@plenvaro/contracts";

export interface ConnectionRow {
  id: string;
  service: string;
  service_label: string;
  alias: string;
  /** Whose it is: the brand's, or the person's who made it. */
  ownership: "workspace" | "personal";
  owner_person_id?: string;
  /** "active", "reauth_required" or another state in which it doesn't work. */
  status: string;
  /** "revevconnector": its credentials are in the connector runtime, "local": in this server. */
  credential_store: "revevconnector" | "local";
  /** The figures that it feeds. */
  data_sources: string[];
  identity?: { display_name?: string };
  /** It has to be made again, and `hint` says why. */
  brand_conflict?: { kind: "reconnect"; hint: string };
  /** When it was first seen. */
  connected_at: string;
}

export interface ServiceField {
  name: string;
  label: string;
  secret: boolean;
  required: boolean;
  kind: "text" | "password";
  placeholder?: string;
  hint?: string;
}

export interface OAuthClientState {
  configured: boolean;
  /** To be registered with the provider. */
  callback_url?: string;
  /** The installation's own client is used. */
  builtin?: true;
  client_id?: string;
}

export interface ConnectableService {
  service: string;
  label: string;
  /** "mailbox": through `/v1/mailboxes`. */
  flow: "form" | "oauth" | "mailbox";
  fields: ServiceField[];
  /** What the brand's connections of it were made with, without secrets. */
  saved_fields: Record<string, string>[];
  data_sources: string[];
  available: boolean;
  requires_runtime: boolean;
  /** Why it can't be connected now. */
  reason?: string;
  /** The connector has to be installed first. */
  needs_download?: true;
  oauth?: OAuthClientState;
}

export interface ConnectInput {
  service: string;
  /** An alias in use has that connection made anew. Without one: one that stopped working, or else a further one. */
  alias?: string | undefined;
  /** The person's own, which leaves with them. Only where colleagues work as peers. */
  personal?: boolean | undefined;
  /** For a service with a form. */
  fields?: Record<string, string> | undefined;
}

/** A connection, or what the person has to do first: agree on a page, or fill in a form and send it as `fields`. */
export type ConnectAnswer =
  | { connection: ConnectionRow }
  | { request_id: string; form: { fields: ServiceField[] } }
  | {
      request_id: string;
      authorization_url: string;
      /** The provider sends the browser back to the server's own computer, so that the page has to be opened there. */
      on_server_computer?: true;
    };

export interface RequestAnswer {
  /** "initiated", "connected", "failed" or "expired". */
  status: string;
  failure?: { reason: string; message: string };
  connection?: ConnectionRow;
}

export interface CheckAnswer {
  ok: boolean;
  /** The read that was tried. Missing when the service has none. */
  action?: string;
  /** The name of the account, where the answer tells it. */
  name?: string;
  message?: string;
}

export interface OAuthClientChange {
  client_id: string;
  client_secret?: string | undefined;
  requested_scopes?: string[] | undefined;
}

export interface ConnectionsPort {
  list(actor: Actor): Promise<ConnectionRow[]>;
  services(actor: Actor): Promise<ConnectableService[]>;
  connect(actor: Actor, input: ConnectInput): Promise<ConnectAnswer>;
  pollRequest(actor: Actor, request_id: string): Promise<RequestAnswer>;
  check(actor: Actor, id: string): Promise<CheckAnswer>;
  remove(actor: Actor, id: string): Promise<{ removed: true; revoked: boolean }>;
  /** Of the whole server. */
  setOAuthClient(service: string, change: OAuthClientChange): Promise<OAuthClientState>;
}
