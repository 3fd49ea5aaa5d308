import type { UnitChange } from "@quorvane-ai/kiv-storage";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import { DomainError } from "./domain-error.ts";
import { DomainStore } from "./domain-store.ts";
import { Domain } from "./domain.ts";
import { descriptorOf, type DomainSpec } from "./spec.ts";

export interface DomainChange {
  readonly domain: string;
  /** "" for the global record. */
  readonly table: string;
  /** The new record as it is stored. None after a deletion. */
  readonly value: JsonValue | undefined;
}

declare module "@quorvane-ai/trellon" {
  interface Events {
    /** A record was written or deleted; reads answer the new state. */
    "domain/changed"(change: DomainChange): void;
  }
  interface Context {
    storageDomain: DomainFacility;
  }
}

declare module "@quorvane-ai/kiv-storage" {
  interface StorageFacilities {
    domain: DomainFacility;
  }
}

/** Which storage backend keeps which domain. */
export interface DomainRoutes {
  readonly backend: string;
  /** Backends by domain name, for those that aren't kept in `backend`. */
  readonly routes?: Readonly<Record<string, string>>;
}

/** Opens domains: typed tables of records, and changes announced as "domain/changed". */
export class DomainFacility {
  private readonly ctx: Context;
  private readonly routes: DomainRoutes;
  private readonly stores = new Map<string, Promise<DomainStore>>();
  private isClosed = false;

  constructor(ctx: Context, routes: DomainRoutes) {
    this.ctx = ctx;
    this.routes = routes;
  }

  /** `Global` is `never` for a domain that declares no global record. */
  async open<Tables, Global = never>(spec: DomainSpec<Tables, Global>): Promise<Domain<Tables, Global>> {
    const { name } = spec;
    if (this.isClosed) throw new DomainError("closed", `domain '${name}' can't be opened: storage is shutting down`);
    if (this.stores.has(name))
      throw new DomainError("already-open", `domain '${name}' is already open; close it first`);
    const opening = this.openStore(spec);
    this.stores.set(name, opening);
    // The caller gets the failure below.
    opening.catch(() => this.stores.delete(name));
    return new Domain(await opening, spec);
  }

  /** Ends what is still open, and opens nothing from now on. */
  async close(): Promise<void> {
    this.isClosed = true;
    // A failed open has rejected to its caller, and left nothing to close.
    const openings = await Promise.allSettled(this.stores.values());
    const closings = openings.flatMap((opening) => (opening.status === "fulfilled" ? [opening.value.close()] : []));
    await Promise.allSettled(closings);
    await Promise.all(closings);
  }

  private async openStore(spec: DomainSpec<unknown, unknown>): Promise<DomainStore> {
    const { name } = spec;
    const backend = this.ctx.storage.backend.get(this.routes.routes?.[name] ?? this.routes.backend);
    const unit = await backend.open(descriptorOf(spec));
    return new DomainStore(name, unit, {
      written: (changes) => changes.forEach((change) => this.announceChange(name, change)),
      closed: () => this.stores.delete(name),
    });
  }

  private announceChange(domain: string, change: UnitChange): void {
    const table = change.kind === "global" ? "" : change.table;
    const value = change.kind === "put" ? change.record : change.kind === "global" ? change.value : undefined;
    this.ctx.events.announce("domain/changed", { domain, table, value });
  }
}
