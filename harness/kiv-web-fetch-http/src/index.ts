export { apply, inject, name } from "./plugin.ts";
export { Config, type FetchHooks, HTTP_FETCH_PROVIDER_ID, HttpFetchProvider } from "./provider.ts";
