/*
 * Builds the domain facility once every backend that the configuration names is present, mounts it
 * on the storage service and provides it to other plugins.
 */
import { storageBackendServiceKey } from "@quorvane-ai/kiv-storage";
import { Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { DomainFacility, type DomainRoutes } from "./facility.ts";

export const name = "storage-domain";
export const inject = ["storage"];

export const Config = Schema.object({
  backend: Schema.string().required().description("The storage backend that keeps domains."),
  routes: Schema.dict(Schema.string().required()).description("Other backends, by the names of the domains they keep."),
}).default({});

/** Domains are there while all backends are that the configuration names. */
export async function apply(ctx: Context, config: DomainRoutes): Promise<void> {
  // A set, so that a backend named twice is waited for once: "a" with routes to "a" and "b" gives
  // two keys.
  const backends = new Set([config.backend, ...Object.values(config.routes ?? {})]);
  await ctx.inject([...backends].map(storageBackendServiceKey), (ready) => {
    const facility = new DomainFacility(ready, config);
    ready.effect(() => {
      const unmount = ready.storage.mount("domain", facility);
      // Unmounts after the open domains have closed, even if closing one fails.
      return () => facility.close().finally(unmount);
    }, "storageDomain.mount()");
    ready.provide("storageDomain", facility);
  });
}
