/*
 * Registers an HttpFetchProvider, built from the limits given to `apply`, with the context's `web`
 * service.
 */
import type { Context } from "@quorvane-ai/trellon";
import { type FetchLimits, HttpFetchProvider } from "./provider.ts";

export const name = "web-fetch-http";
export const inject = ["web"];

export function apply(ctx: Context, limits: FetchLimits): void {
  ctx.web.registerFetchProvider(new HttpFetchProvider(limits));
}
