import { type Context, Service } from "@quorvane-ai/trellon";
import type { StorageBackend } from "./backend.ts";
import { Registry } from "./registry.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    storage: Storage;
  }
}

/** What is built on the storage service, by name. Packages add theirs by declaration merging. */
export interface StorageFacilities {}

/** Where storage backends and what is built on them find each other. */
export class Storage extends Service {
  readonly backend = new Registry<StorageBackend>("storage backend");
  private readonly facilities = new Registry<unknown>("storage facility");

  constructor(ctx: Context) {
    super(ctx, "storage");
  }

  /** Returns the function that removes the mount. */
  mount<Name extends keyof StorageFacilities>(name: Name, facility: StorageFacilities[Name]): () => void {
    return this.facilities.register(name, facility);
  }

  facility<Name extends keyof StorageFacilities>(name: Name): StorageFacilities[Name] {
    return this.facilities.get(name) as StorageFacilities[Name];
  }
}
