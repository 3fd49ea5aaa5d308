/*
 * Registers a JSON file backend with the storage service and provides it under its service key,
 * which plugins that need this backend can wait for.
 */
import { join } from "node:path";
import { resolveKivHome } from "@quorvane-ai/kiv-launch-environment";
import { storageBackendServiceKey } from "@quorvane-ai/kiv-storage";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { JsonStorageBackend } from "./json-backend.ts";

const KIND = "json";

export const name = "storage-json";
export const inject = ["storage"];
export const Config = Schema.object({
  root: Schema.string().description("The directory that holds the units; by default storage in the harness home."),
}).default({});

export function apply(ctx: Context, { root }: Resolved<typeof Config>): void {
  // An empty root counts as none and gives the default directory.
  const backend = new JsonStorageBackend(root || join(resolveKivHome(), "storage"));
  ctx.effect(() => {
    const unregister = ctx.storage.backend.register(KIND, backend);
    return () => {
      // Taken out of the registry first, then closed; the returned promise covers the closing.
      unregister();
      return backend.close();
    };
  }, "storage-json.register()");
  ctx.provide(storageBackendServiceKey(KIND), backend);
}
