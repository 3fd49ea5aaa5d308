/*
 * Keeps the last known list of a brand's connections in a file and brings it in line with the
 * runtime on request. A refresh queues a look, which turns the runtime's answer into rows, adds
 * placeholders for connections of retired services, and stores the result. Listeners hear of it
 * when the stored rows differ. When the runtime can't be asked, the stored rows stay as they were
 * and the refresh resolves to undefined.
 */
import { isDeepStrictEqual } from "node:util";
import type { ConnectionRow } from "@plenvaro/api/routes/connections/connections";
import {
  type Connect,
  type Connection,
  type ConnectionOwners,
  fingerprint,
  isConnectAdapterError,
  parseBrandConnectionName,
  RETIRED_UPSTREAM_SERVICES,
} from "@plenvaro/connect-adapter";
import type { JsonFile } from "@plenvaro/core";
import type { Brand } from "../assembly/brand.ts";
import { type CatalogueEntry, catalogueEntry, dataSourcesOf, UPSTREAM_TO_SERVICE } from "./catalogue/services.ts";
import type { ConnectionsState } from "./connections-file.ts";

const RECONNECT_PREFIX = "reconnect_";

/**
 * With these error codes the look ends without a report. Other adapter errors are reported, and
 * both kinds leave the rows untouched.
 */
const OUT_OF_REACH: ReadonlySet<string> = new Set(["provider_unavailable", "timeout"]);

export interface ConnectionListOptions {
  brand: Brand;
  connect: Connect;
  owners: ConnectionOwners;
  file: JsonFile<ConnectionsState>;
  /** By the runtime's services that are gone: what took their place. */
  retired?: ReadonlyMap<string, string>;
}

type Listener = (rows: readonly ConnectionRow[], before: readonly ConnectionRow[]) => void;

/** The brand's connections in the runtime. What was seen last stays known while the runtime can't be asked. */
export class ConnectionList {
  private readonly options: ConnectionListOptions;
  private readonly listeners: Listener[] = [];
  private running: Promise<unknown> = Promise.resolve();
  private next: Promise<ReadonlySet<string> | undefined> | undefined;

  constructor(options: ConnectionListOptions) {
    this.options = options;
  }

  rows(): readonly ConnectionRow[] {
    return this.options.file.read().rows;
  }

  /**
   * A service with two active workspace connections appears once. Personal ones and those that
   * need a new login don't count.
   */
  connectedServices(): string[] {
    const working = this.rows().filter(({ status, ownership }) => status === "active" && ownership === "workspace");
    return [...new Set(working.map(({ service }) => service))];
  }

  /** Called after each change of what the rows say. */
  onChange(listener: Listener): void {
    this.listeners.push(listener);
  }

  /**
   * Asks the runtime. Gives the ids that it holds for the brand, or nothing while it can't be asked. Only one request
   * runs, so that no older answer is stored over a newer one, and all who come meanwhile share the next.
   */
  refresh(): Promise<ReadonlySet<string> | undefined> {
    // While one look runs, the first caller queues a second, and later callers get that same
    // promise. It is cleared as the look begins, so whoever comes after that point gets a fresh
    // one.
    if (this.next) return this.next;
    this.next = this.running.then(() => {
      this.next = undefined;
      return this.look();
    });
    // The chain swallows a failure so that the next look can still run. The callers hold the other
    // promise and do see the error.
    this.running = this.next.catch(() => undefined);
    return this.next;
  }

  private async look(): Promise<ReadonlySet<string> | undefined> {
    const { brand, connect } = this.options;
    let connections: Connection[];
    try {
      connections = await connect.connections(brand.id);
    } catch (error) {
      if (!isConnectAdapterError(error)) throw error;
      if (!OUT_OF_REACH.has(error.code)) brand.server.report("listing a brand's connections", error);
      return undefined;
    }
    // Taken from the whole answer, so it also holds connections whose service has no catalogue
    // entry and which therefore get no row.
    const live = new Set(connections.map(({ id }) => id));
    const rows = connections.flatMap((connection) => this.rowOf(connection) ?? []);
    this.store([...rows, ...this.reconnectRows(rows, live)]);
    return live;
  }

  private store(rows: ConnectionRow[]): void {
    const { file } = this.options;
    // The spread keeps the shops, which live in the same file. The write comes before the
    // listeners, so one that reads the rows finds the new ones, and an unchanged list calls
    // nobody.
    const state = file.read();
    if (isDeepStrictEqual(state.rows, rows)) return;
    file.write({ ...state, rows });
    for (const listener of this.listeners) listener(rows, state.rows);
  }

  private rowOf({ id, service: upstream, identity, ...connection }: Connection): ConnectionRow | undefined {
    // A service that the catalogue doesn't know gives no row, and the caller's flatMap drops it.
    const entry = catalogueEntry(UPSTREAM_TO_SERVICE.get(upstream) ?? "");
    if (!entry) return undefined;
    const { alias, ownership, owner_person_id, status } = connection;
    return {
      id,
      ...factsOf(entry),
      alias,
      ownership,
      ...(owner_person_id !== undefined && { owner_person_id }),
      status,
      credential_store: "revevconnector",
      ...(identity?.display_name && { identity: { display_name: identity.display_name } }),
      connected_at: this.firstSeen(id),
    };
  }

  /** One for each connection of a service that is gone, until as many were made of the service in its place. */
  private reconnectRows(rows: readonly ConnectionRow[], live: ReadonlySet<string>): ConnectionRow[] {
    const { brand, connect, owners, retired = RETIRED_UPSTREAM_SERVICES } = this.options;
    const gone = owners.retiredOf(brand.id, live);
    return [...retired].flatMap(([from, to]) => {
      const claims = gone.filter(({ service }) => service === from);
      const entry = catalogueEntry(UPSTREAM_TO_SERVICE.get(to) ?? "");
      const made = rows.filter(({ service }) => service === entry?.service).length;
      // With two lost connections and one new one, both placeholders stay. At the second new one,
      // both old records are forgotten and the placeholders vanish. With no lost ones the test
      // holds at once, and nothing is forgotten.
      if (made >= claims.length) {
        for (const { connection_id } of claims) connect.forgetConnection(connection_id);
        return [];
      }
      // Without a catalogue entry, the name of the replacing service serves as its label too.
      const facts = entry ? factsOf(entry) : { service: to, service_label: to, data_sources: [] };
      return claims.map(({ connection_id, connection_name }): ConnectionRow => {
        // The id is derived from the old connection's, so the placeholder can be found again at
        // the next look and keeps its date.
        const id = RECONNECT_PREFIX + fingerprint(connection_id);
        return {
          id,
          ...facts,
          alias: connection_name ? (parseBrandConnectionName(connection_name)?.alias ?? connection_name) : "default",
          ownership: "workspace",
          status: "reauth_required",
          credential_store: "revevconnector",
          brand_conflict: { kind: "reconnect", hint: upgradeHint(facts.service_label) },
          connected_at: this.firstSeen(id),
        };
      });
    });
  }

  /**
   * The rows are built before they are stored, so this still reads the earlier list. A known id
   * keeps its first date. Taking the present time at each look would make the lists differ and
   * call the listeners without need.
   */
  private firstSeen(id: string): string {
    return this.rows().find((row) => row.id === id)?.connected_at ?? this.options.brand.clock.now();
  }
}

function factsOf(entry: CatalogueEntry): Pick<ConnectionRow, "service" | "service_label" | "data_sources"> {
  return { service: entry.service, service_label: entry.label, data_sources: [...dataSourcesOf(entry)] };
}

/**
 * The ending for "shop" is cut from the label with the spaces before it, so "X 店铺" gives "X".
 */
function upgradeHint(label: string): string {
  return `连接器升级了，${label.replace(/\s*店铺$/, "")} 要重新连一次。`;
}
