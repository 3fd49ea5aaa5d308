// What every search with a Quorvane credential needs, whichever endpoint it asks.
export { authenticate, isQuorvaneWebAuthReady } from "./authenticate.ts";
export {
  ACCOUNT_PROVIDER,
  accountSource,
  conversationProvider,
  type CredentialSource,
  type QuorvaneAccount,
  storedKey,
} from "./credential-source.ts";
export { assertRealEndpoint, postSearch } from "./post-search.ts";
