// What other callers of the model API share with the harness. None of it loads the plugin framework.
export {
  API_VERSION,
  BUILT_IN_MODELS,
  type Credential,
  credentialHeaders,
  DEFAULT_BASE_URL,
  FILE_EXPIRY,
} from "./api-terms.ts";
export { APP_IDENTITY, attributionHeaders } from "./app-identity.ts";
export { gateOf, type GateRefusal } from "./client-gate.ts";
export { providerErrorDetail, providerErrorMessage } from "./error-detail.ts";
export { parseFileObject } from "./file-object.ts";
export { detailNamesFileId, providerRejectedFileId } from "./file-rejection.ts";
export type { ListingEntry, ModelListing } from "./listing.ts";
export { ModelListingCache } from "./listing-cache.ts";
export type { ModelFacts } from "./listing-capabilities.ts";
export { LISTING_TIMEOUT, listingUrl, requestModelListing } from "./listing-request.ts";
export { samplingFields } from "./request-body.ts";
