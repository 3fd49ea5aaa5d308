export { ACCOUNT_OWNER, type AccountOptions, AccountSettings, resolveAccountOptions } from "./account-options.ts";
export { QuorvaneAdapter, type QuorvaneRoute } from "./adapter.ts";
export { API_KEY_OWNER, type ApiKeyOptions, ApiKeySettings, resolveAdapterOptions } from "./api-key-options.ts";
export { API_VERSION, type Credential, credentialHeaders, DEFAULT_BASE_URL } from "./api-terms.ts";
export { APP_IDENTITY, attributionHeaders } from "./app-identity.ts";
export type { CatalogueModel } from "./catalogue.ts";
export { type ConnectionOptions, missingAddressAdvice, type QuorvaneConnection } from "./connection.ts";
export { DEFAULT_API_KEY_REF, quorvaneApiKeyConfigured, resolveQuorvaneApiKey } from "./credential.ts";
export {
  type FieldExtension,
  QuorvaneLlmApiExtensionRegistry,
  QuorvaneLlmApiExtensionRegistry as default,
} from "./extension-registry.ts";
export { listedCatalogue } from "./listed-catalogue.ts";
export { createModelListingCache, type ModelListingCache } from "./listing-cache.ts";
export { requestModelListing } from "./listing-request.ts";
export { serveRoute } from "./provider-plugin.ts";
export type { PrepareExtension, RequestExtension } from "./request-extensions.ts";
