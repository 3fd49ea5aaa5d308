/*
 * Connects the plugin to the runtime: it serves the configured routes, lists the providers that
 * can be configured, discovers models and registers the sign-in flows. All of them draw on the
 * configuration or the catalog through functions, so each use sees the current state.
 */
import type {} from "@quorvane-ai/kiv-authorization";
import type { AdapterRegistration } from "@quorvane-ai/kiv-llm";
import type { Context } from "@quorvane-ai/trellon";
import type {} from "@quorvane-ai/trellon-plugin-loader";
import { OmniAdapter } from "./adapter.ts";
import { catalog } from "./client.ts";
import type { OmniConfig } from "./config.ts";
import { profileReader, type Profiles } from "./routes/profiles.ts";
import { authContextFrom } from "./setup/auth-context.ts";
import { directoryEntries } from "./setup/directory.ts";
import { registerOmniFlows } from "./setup/sign-in.ts";

export const name = "llm-omni";
export const inject = ["llm"];

export function apply(ctx: Context, { providers, subscription }: OmniConfig): void {
  const installed = () => catalog().catalogProviders(subscription ?? undefined);
  const profiles = profileReader(() => providers.get(), installed);
  serveRoutes(ctx, profiles);
  ctx.llm.registerConfigurableProviders(() => directoryEntries(profiles(), name, installed()));
  ctx.llm.registerModelDiscovery(name, async (request, signal) => {
    // Loaded when a discovery is asked for, not when the plugin is mounted.
    const { discoverModels } = await import("./setup/discovery.ts");
    return discoverModels(request, signal);
  });
  ctx.inject(["authorization"], (inner) => {
    inner.authorization.deferFlows(() => registerOmniFlows(inner, authContextFrom(inner), installed()));
  });
}

/** Keeps the runtime's routes in step with the configuration. */
function serveRoutes(ctx: Context, profiles: () => Profiles): void {
  const adapter = new OmniAdapter(ctx, profiles);
  let registration: AdapterRegistration | undefined;
  let served: Profiles | undefined;
  const follow = (): void => {
    const current = profiles();
    // Compares by identity, so it relies on the reader answering the same object while nothing has
    // changed.
    if (current === served) return;
    const routes = [...current.keys()].sort();
    // Once registered, the adapter stays, and its routes may shrink to an empty list.
    if (registration !== undefined) registration.replace(routes);
    // The runtime takes no adapter without a route.
    else if (routes.length > 0) registration = ctx.llm.registerAdapter(routes, adapter);
    // Set last: if registering throws, the next update tries the same profiles again.
    served = current;
  };
  follow();
  ctx.on("loader/volatile-update", follow);
}
