export { GOOGLE_CLIENT, GoogleStandIn, startGoogle } from "./google.ts";
export { type Shop, ShopifyStandIn, startShopify } from "./shopify.ts";
export { type Answer, RunningRuntime, type Scope, type StartOptions, startRuntime } from "./start-runtime.ts";
