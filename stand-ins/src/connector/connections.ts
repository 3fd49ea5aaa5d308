/*
 * Keeps a brand's connections to outside services and the requests that lead to new ones. A
 * service with OAuth goes through `begin` and then `poll`, which makes the connection, while other
 * services can also be connected directly with `submitForm`. Connections and requests sit in two
 * maps that are linked by `connection_id`, so removal has to clear both. `assertUsable` is the
 * check that other code runs before it works through a connection.
 */
import {
  type BeginConnect,
  ConnectAdapterError,
  type ConnectDetail,
  type ConnectForm,
  type Connection,
  type ConnectRequest,
  type ProviderEntry,
} from "@plenvaro/connect-adapter";
import type { OAuthClients } from "./oauth-clients.ts";
import { PROVIDERS } from "./providers.ts";
import { SUPPORT_ADDRESS } from "./world/mail.ts";

/**
 * What was asked for in `begin`, kept until `poll` turns it into a connection. `polls` counts the
 * polls that came before.
 */
interface PendingRequest extends Pick<BeginConnect, "workspace_id" | "ownership" | "owner_person_id" | "alias"> {
  service: string;
  connection_id: string;
  polls: number;
}

interface ConnectionsOptions {
  workspace_id: string;
  clients: OAuthClients;
  nextId(this: void, prefix: string): string;
}

const AUTHORIZATION_ORIGIN = "http://connect.localhost";
/**
 * The same two fields are offered for each service that doesn't use OAuth.
 */
const FORM_FIELDS = [
  { name: "api_key", secret: true },
  { name: "account", secret: false },
];

/** The brand's connections. It begins with one of each service. */
export class StandInConnections {
  /** By connection: which fields of its form were filled. What stood in them is kept nowhere. */
  readonly submittedFields = new Map<string, readonly string[]>();
  /** Ids of connections whose grants would have been given back to the provider. */
  readonly revoked: string[] = [];
  private readonly options: ConnectionsOptions;
  private readonly byId = new Map<string, Connection>();
  private readonly requests = new Map<string, PendingRequest>();

  constructor(options: ConnectionsOptions) {
    this.options = options;
    const { workspace_id } = options;
    // These belong to the brand's workspace, so `assertUsable` accepts each listed service from
    // the start.
    for (const { service } of PROVIDERS) {
      const alias = `${service} (stand-in)`;
      this.add(`conn_${service}`, service, `${service} sandbox`, { alias, ownership: "workspace", workspace_id });
    }
  }

  list(workspace_id: string): Connection[] {
    return [...this.byId.values()].filter((each) => each.workspace_id === workspace_id).map(copyOf);
  }

  /**
   * Makes no connection yet. It stores the request and returns a page to visit for OAuth, or a
   * form for other services.
   */
  begin(service: string, { mode, ...asked }: BeginConnect): ConnectRequest {
    const { clients, nextId } = this.options;
    const { auth } = providerOf(service);
    // Checked before an id is drawn, so a service whose client isn't set up leaves no request
    // behind.
    if (auth === "oauth2" && !clients.isConfigured(service)) {
      throw new ConnectAdapterError(
        "invalid_input",
        "还没填这个服务的「客户端 ID」和「客户端密钥」：在这一行下面填好并保存，再点「去授权」。",
        { runtime_error_code: "oauth_client_config_required" },
      );
    }
    const request_id = nextId("creq");
    // The connection's id is fixed now, so that each later poll of the request leads to the same
    // connection.
    const connection_id = `conn_${service}_${request_id}`;
    this.requests.set(request_id, { ...asked, service, connection_id, polls: 0 });
    // The fields are copied because `FORM_FIELDS` is shared between calls.
    if (auth !== "oauth2") return { request_id, secure_form: { fields: FORM_FIELDS.map((field) => ({ ...field })) } };
    const page = new URL(`/oauth/${service}`, AUTHORIZATION_ORIGIN);
    page.search = new URLSearchParams({ request_id, ...(mode !== undefined && { mode }) }).toString();
    return { request_id, authorization_url: page.href };
  }

  /** The second poll finds that the person has agreed. */
  poll(request_id: string): ConnectDetail {
    const request = this.requests.get(request_id);
    if (!request) return { status: "expired", service: "" };
    // `polls` is read before the increment. The first poll sees 0 and answers "initiated"; the
    // second sees 1 and connects.
    const { service, connection_id, alias, polls, ...asked } = request;
    request.polls += 1;
    if (polls === 0) return { status: "initiated", service };
    // Further polls find the connection and leave it alone, so changes made since, such as a
    // transfer, aren't overwritten.
    if (!this.byId.has(connection_id)) this.add(connection_id, service, alias, { ...asked, alias });
    return { status: "connected", service, connection_id };
  }

  /**
   * Connects at once, without polling. `auth_type` is taken out so that it doesn't end up on the
   * connection through `asked`.
   */
  submitForm(service: string, { fields, request_id, auth_type: _, ...asked }: ConnectForm): Connection {
    if (providerOf(service).auth === "oauth2") {
      throw new ConnectAdapterError("invalid_input", `${service} 走 OAuth 授权，不接受表单直填`, { service });
    }
    // A field that is missing or blank doesn't count as filled. Only names are kept, not values.
    const filled = Object.keys(fields).filter((name) => fields[name]?.trim());
    if (filled.length === 0) throw new ConnectAdapterError("invalid_input", "表单没有任何字段", { service });
    const connection = this.add(this.options.nextId(`conn_${service}`), service, asked.alias, asked);
    this.submittedFields.set(connection.id, filled);
    // The form has settled the request. A poll of it now answers "expired" and can't make a second
    // connection.
    if (request_id !== undefined) this.requests.delete(request_id);
    return copyOf(connection);
  }

  /**
   * An unknown id fails before anything is deleted or noted as revoked.
   */
  remove(id: string, revoke: boolean): void {
    this.known(id);
    this.byId.delete(id);
    this.submittedFields.delete(id);
    // Else the next poll of it would bring the connection back.
    for (const [request_id, { connection_id }] of this.requests) {
      if (connection_id === id) this.requests.delete(request_id);
    }
    if (revoke) this.revoked.push(id);
  }

  /**
   * Changes the stored connection itself, so it leaves the old workspace's list and appears in the
   * new one's. A personal connection can't be moved.
   */
  transfer(id: string, to_workspace: string): void {
    const connection = this.known(id);
    if (connection.ownership !== "workspace") {
      throw new ConnectAdapterError("forbidden", "只有 ownership=workspace 的连接可转移", { connection: id });
    }
    connection.workspace_id = to_workspace;
  }

  /** Fails unless the brand's work has that connection, or any of the service when none is named. */
  assertUsable(service: string, requested: string | undefined): void {
    // Narrowed to the brand's workspace first, so a connection that was transferred away or
    // belongs to a person isn't accepted, even when named by its id.
    const usable = this.list(this.options.workspace_id).filter(
      (each) => each.service === service && each.ownership === "workspace",
    );
    if (usable.some(({ id, alias }) => requested === undefined || requested === id || requested === alias)) return;
    const message = requested === undefined ? `${service} 没有默认连接` : `连接不存在：${requested}`;
    throw new ConnectAdapterError("not_found", message, { service, connection: requested });
  }

  /**
   * Returns the stored object, not a copy, which `transfer` relies on.
   */
  private known(id: string): Connection {
    const connection = this.byId.get(id);
    if (!connection) throw new ConnectAdapterError("not_found", `连接不存在：${id}`, { connection: id });
    return connection;
  }

  private add(
    id: string,
    service: string,
    name: string,
    asked: Pick<Connection, "alias" | "ownership" | "workspace_id" | "owner_person_id">,
  ): Connection {
    // A mailbox goes by its address, and there is only this one.
    const display_name = service === "gmail" ? SUPPORT_ADDRESS : name;
    const identity = { account_id: `acct_${service}`, display_name };
    const connection: Connection = { id, service, ...asked, identity, status: "active" };
    this.byId.set(id, connection);
    return connection;
  }
}

/**
 * An unknown service fails here, before a request or a connection is made for it.
 */
function providerOf(service: string): Pick<ProviderEntry, "auth"> {
  const provider = PROVIDERS.find((each) => each.service === service);
  if (!provider) throw new ConnectAdapterError("not_found", `未知 provider：${service}`, { service });
  return provider;
}

function copyOf(connection: Connection): Connection {
  return structuredClone(connection);
}
