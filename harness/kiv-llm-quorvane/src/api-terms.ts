import type { CatalogueModel } from "./catalogue.ts";
import type { ExpiryPolicy } from "./file-store.ts";

/** The real address belongs to the deployment: this one leads nowhere. */
export const DEFAULT_BASE_URL = "https://api.quorvane.invalid/anthropic/v1";
export const API_VERSION = "2023-06-01";

export const BUILT_IN_MODELS: readonly CatalogueModel[] = Object.freeze([
  Object.freeze({
    id: "quorvane-1",
    name: "Quorvane 1",
    contextWindow: 200_000,
    inputModalities: Object.freeze(["text"] as const),
  }),
]);

/** The provider doesn't say how long it keeps a file. When it has deleted one earlier, the file is uploaded again. */
export const FILE_EXPIRY: ExpiryPolicy = { lifetimeSeconds: 30 * 86_400, refreshMarginSeconds: 3600 };

/** What pays for a call: a key of one's own, or the account that is signed in. */
export type Credential =
  | { readonly kind: "api-key"; readonly key: string }
  | { readonly kind: "account"; readonly token: string };

export function credentialHeaders(credential: Credential): Record<string, string> {
  if (credential.kind === "account") return { "x-kiv-auth-token": credential.token };
  return { "x-api-key": credential.key, authorization: `Bearer ${credential.key}` };
}
