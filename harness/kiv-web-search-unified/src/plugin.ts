import type { WebRuntime } from "@quorvane-ai/kiv-web";
import type { Context } from "@quorvane-ai/trellon";
import { Config, type UnifiedSearchSettings } from "./config.ts";
import { configureBackends } from "./configured-backend.ts";
import { healthRoute } from "./health-route.ts";
import { UnifiedSearchProvider } from "./provider.ts";

export const name = "web-search-unified";
export const inject = ["web"];

/** All that the plugin needs of a context, so that a program without a harness can apply it too. */
export interface UnifiedSearchHost extends Pick<Context, "get">, Partial<Pick<Context, "logger">> {
  readonly web: Pick<WebRuntime, "registerSearchProvider">;
  inject(services: string[], mount: (ctx: Context) => void): unknown;
}

interface WebServer {
  register(route: ReturnType<typeof healthRoute>): () => void;
}

/** Has registered its provider when it returns. */
export function apply(ctx: UnifiedSearchHost, settings: UnifiedSearchSettings = {}): void {
  const config = Config(structuredClone(settings));
  const backends = configureBackends(config);
  ctx.web.registerSearchProvider(new UnifiedSearchProvider(ctx, config, backends));
  ctx.inject(["webServer"], (inner) => {
    const webServer = inner.get("webServer" as string) as WebServer;
    inner.effect(() => webServer.register(healthRoute(backends)), "unified search health route");
  });
}
