import type { HttpOptions } from "./http.ts";
import type { Model } from "./model.ts";
import type { OAuthMethod } from "./sign-in/credentials.ts";

export interface ApiKeyMethod {
  readonly name: string;
  /** The variables that may hold the key. The first one that is set counts. */
  readonly env: readonly string[];
  /** A sign-in asks for the key and stores it. */
  readonly offersLogin: boolean;
  /** The endpoint may be asked without a key, as a server on the person's own machine can. */
  readonly optional?: boolean;
}

export interface Provider {
  readonly id: string;
  readonly name: string;
  /** One with a "{" is a pattern: each account has an address of its own. */
  readonly baseUrl?: string;
  readonly models: readonly Model[];
  readonly oauth?: OAuthMethod;
  readonly apiKey?: ApiKeyMethod;
  /** Asks the provider which models this key or account may use. */
  readonly fetchModels?: (apiKey: string, http: HttpOptions) => Promise<Model[]>;
}
