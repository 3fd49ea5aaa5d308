/*
 * Resolves the settings and the launch environment into options, and registers the account route
 * with them as "quorvane-account". The route declares sign-in as its way to authenticate, and no
 * environment variable.
 */
import { launchEnvironmentOf } from "@quorvane-ai/kiv-launch-environment";
import { ACCOUNT_OWNER, AccountSettings, resolveAccountOptions, serveRoute } from "@quorvane-ai/kiv-llm-quorvane";
import type { Context } from "@quorvane-ai/trellon";
import { AccountRoute } from "./route.ts";

export const name = ACCOUNT_OWNER;
export const inject = ["llm"];
export const Config = AccountSettings;

export function apply(ctx: Context, settings: ReturnType<typeof Config>): void {
  const options = resolveAccountOptions(settings, launchEnvironmentOf(ctx));
  serveRoute(ctx, "quorvane-account", ACCOUNT_OWNER, new AccountRoute(ctx, options), { env: [], oauth: true });
}
