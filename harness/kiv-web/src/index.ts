export type {
  WebFetchBody,
  WebFetchProvider,
  WebFetchRequest,
  WebFetchResult,
  WebSearchProvider,
  WebSearchRequest,
  WebSearchResult,
  WebSource,
} from "./records.ts";
export { WebError, type WebErrorCode } from "./web-error.ts";
export { WebRuntime, WebRuntime as default } from "./web-runtime.ts";
