/*
 * Registers an adapter for calls and an entry for settings under the same provider id, so that
 * what is configured and what is called belong together.
 */
import type { ConfigurableProvider } from "@quorvane-ai/kiv-llm";
import type { Context } from "@quorvane-ai/trellon";
import { QuorvaneAdapter, type QuorvaneRoute } from "./adapter.ts";
import { BASE_URL_VARIABLE } from "./connection.ts";
import { DEFAULT_BASE_URL } from "./api-terms.ts";

/** Offers a route to the `llm` service, and tells settings pages where it is set up. */
export function serveRoute(
  ctx: Context,
  provider: string,
  settingsNs: string,
  route: QuorvaneRoute,
  nativeAuth: NonNullable<ConfigurableProvider["nativeAuth"]>,
): void {
  ctx.llm.registerAdapter([provider], new QuorvaneAdapter(ctx, route));
  // The entry is built when this function is called, with the name that `route` has then.
  ctx.llm.registerConfigurableProviders(() => [
    {
      provider,
      displayName: route.name,
      settingsNs,
      settingsPath: [],
      declared: false,
      defaultBaseURL: DEFAULT_BASE_URL,
      baseURLEnv: [BASE_URL_VARIABLE],
      nativeAuth,
    },
  ]);
}
