/*
 * Resolves the settings and the launch environment into options, and registers the API key route
 * with them as "quorvane-official". It declares the variable named by the resolved options as its
 * way to authenticate, and no sign-in.
 */
import { launchEnvironmentOf } from "@quorvane-ai/kiv-launch-environment";
import { API_KEY_OWNER, ApiKeySettings, resolveAdapterOptions, serveRoute } from "@quorvane-ai/kiv-llm-quorvane";
import type { Context } from "@quorvane-ai/trellon";
import { ApiKeyRoute } from "./route.ts";

export const name = API_KEY_OWNER;
export const inject = ["llm"];
export const Config = ApiKeySettings;

export function apply(ctx: Context, settings: ReturnType<typeof Config>): void {
  const options = resolveAdapterOptions(settings, launchEnvironmentOf(ctx));
  serveRoute(ctx, "quorvane-official", API_KEY_OWNER, new ApiKeyRoute(ctx, options), {
    env: [options.apiKeyEnv],
    oauth: false,
  });
}
