/*
 * Keeps the connections in one table, with credentials and profile sealed together in one column
 * and the rest readable for queries. Reads that return a Connection open that column in
 * connectionOf, while lookups of names and ids leave it shut. The place for sealing is made from
 * the id, so an id is settled before the first sealing and doesn't change afterwards. viewOf takes
 * the credentials off for callers that show a connection to others.
 */
import { randomUUID } from "node:crypto";
import type { ConnectionView } from "../protocol.ts";
import { RuntimeError } from "../runtime-error.ts";
import type { RuntimeStore } from "../store/runtime-store.ts";

export interface OAuthGrant {
  type: "oauth2";
  /** The client that it was given to. Another one can't renew it. */
  clientId: string;
  accessToken: string;
  refreshToken?: string;
  expiresMs?: number;
}

export interface TypedFields {
  type: "api_key";
  fields: Record<string, string>;
}

export type Credentials = OAuthGrant | TypedFields;
export type Profile = ConnectionView["profile"];

export interface Connection extends ConnectionView {
  credentials: Credentials;
}

export interface ConnectionName {
  id: string;
  name: string;
  /** 1 for the service's oldest. */
  is_default: number;
}

interface Row extends ConnectionName {
  service: string;
  /**
   * Either 1, set by put, or 0, set by markUnauthorized. connectionOf turns it into a boolean.
   */
  configured: number;
  sealed: string;
}

/**
 * The default is worked out on each read and stored nowhere. With positions 3 and 5 in one
 * service, the row at 3 is the default, and once it is removed the row at 5 takes over without an
 * update.
 */
const NAME_COLUMNS = `id, name,
  position = (SELECT min(position) FROM connections AS other WHERE other.service = connections.service) AS is_default`;
const COLUMNS = `service, configured, sealed, ${NAME_COLUMNS}`;

/** The connections with their credentials, which leave this process only towards their provider. */
export class Connections {
  private readonly runtime: RuntimeStore;

  constructor(runtime: RuntimeStore) {
    this.runtime = runtime;
  }

  /** The oldest first. */
  list(): Connection[] {
    const rows = this.runtime.store.prepare<Row>(`SELECT ${COLUMNS} FROM connections ORDER BY position`).all();
    return rows.map((row) => this.connectionOf(row));
  }

  /** Without opening any of them: a busy runtime holds those of many brands. */
  namesOf(service: string): ConnectionName[] {
    return this.runtime.store
      .prepare<ConnectionName>(`SELECT ${NAME_COLUMNS} FROM connections WHERE service = ? ORDER BY position`)
      .all(service);
  }

  get(id: string): Connection | undefined {
    const row = this.runtime.store.prepare<Row>(`SELECT ${COLUMNS} FROM connections WHERE id = ?`).get(id);
    return row && this.connectionOf(row);
  }

  /**
   * A name counts within its service, so two services may each have a connection of the same name.
   */
  idOf(service: string, name: string): string | undefined {
    return this.runtime.store
      .prepare<{ id: string }>("SELECT id FROM connections WHERE service = ? AND name = ?")
      .get(service, name)?.id;
  }

  /** A connection of that name gets the new credentials and keeps its id, and so whatever refers to it. */
  put(service: string, name: string, credentials: Credentials, profile: Profile): Connection {
    const id = this.idOf(service, name) ?? `conn_${randomUUID()}`;
    const sealed = this.runtime.seal(placeOf(id), { credentials, profile });
    // On a reconnect the id conflicts and only configured and sealed change. The position stays,
    // and with it the place in the list and the default.
    this.runtime.store
      .prepare(
        `INSERT INTO connections (id, service, name, configured, sealed) VALUES (?, ?, ?, 1, ?)
         ON CONFLICT (id) DO UPDATE SET configured = 1, sealed = excluded.sealed`,
      )
      .run(id, service, name, sealed);
    // Read back, because whether it is the default depends on the other rows.
    return this.existing(id);
  }

  /**
   * Keeps the profile of the connection passed in and leaves configured as it is. If the row was
   * removed meanwhile, the UPDATE matches nothing and doesn't bring it back.
   */
  renew({ id, profile }: Connection, credentials: Credentials): void {
    const sealed = this.runtime.seal(placeOf(id), { credentials, profile });
    this.runtime.store.prepare("UPDATE connections SET sealed = ? WHERE id = ?").run(sealed, id);
  }

  /**
   * The sealed credentials stay. A later put under the same name sets configured to 1 again.
   */
  markUnauthorized(id: string): void {
    this.runtime.store.prepare("UPDATE connections SET configured = 0 WHERE id = ?").run(id);
  }

  rename(id: string, name: string): Connection {
    const { service } = this.existing(id);
    // A move that is repeated after a crash finds it renamed already.
    if ((this.idOf(service, name) ?? id) !== id)
      throw new RuntimeError("connection_name_taken", `${service} 已经有一条叫「${name}」的连接。`);
    // Nothing has to be sealed again, since the place depends on the id and not on the name.
    this.runtime.store.prepare("UPDATE connections SET name = ? WHERE id = ?").run(name, id);
    return this.existing(id);
  }

  remove(id: string): void {
    // An unknown id deletes no row and raises no error.
    this.runtime.store.prepare("DELETE FROM connections WHERE id = ?").run(id);
  }

  existing(id: string): Connection {
    const connection = this.get(id);
    if (!connection) throw new RuntimeError("connection_not_found", "没有这条连接。");
    return connection;
  }

  private connectionOf({ id, service, name, configured, sealed, is_default }: Row): Connection {
    const { credentials, profile } = this.runtime.open<Pick<Connection, "credentials" | "profile">>(
      placeOf(id),
      sealed,
    );
    return {
      id,
      service,
      connectionName: name,
      default: is_default === 1,
      configured: configured === 1,
      profile,
      credentials,
    };
  }
}

/** What may be told of a connection. */
export function viewOf({ credentials: _, ...view }: Connection): ConnectionView {
  return view;
}

/**
 * Sealing and opening both take the place from here, so they agree on it. Another format would no
 * longer match the rows already stored.
 */
function placeOf(id: string): string {
  return `connections/${id}`;
}
