import type { HttpOptions } from "../http.ts";

export type ApiKeyCredential = {
  readonly type: "api_key";
  readonly key?: string;
  /** Variables that belong to the key, such as an endpoint's name. */
  readonly env?: Readonly<Record<string, string>>;
};

export type OAuthCredential = {
  readonly type: "oauth";
  readonly access: string;
  readonly refresh: string;
  /** When the access token ends, in milliseconds since the epoch. */
  readonly expires: number;
};

export type Credential = ApiKeyCredential | OAuthCredential;

/** Where credentials are kept, one for each provider. The client has no files of its own and reads no environment. */
export interface CredentialStore {
  read(providerId: string): Promise<Credential | undefined>;
  list(): Promise<{ readonly providerId: string; readonly type: Credential["type"] }[]>;
  /**
   * Stores what `change` makes of the credential, and answers what is stored then. When `change` answers nothing, the
   * credential stays. No other change may come between: a refresh token is good only once.
   */
  modify(
    providerId: string,
    change: (current: Credential | undefined) => Promise<Credential | undefined>,
  ): Promise<Credential | undefined>;
  delete(providerId: string): Promise<void>;
}

/** How the client learns of its surroundings. */
export interface AuthContext {
  env(name: string): string | undefined | Promise<string | undefined>;
  /** For credentials that lie in files. No provider of the catalog has such. */
  fileExists?(path: string): Promise<boolean>;
}

export type SignInEvent =
  | { readonly type: "info"; readonly message: string; readonly links?: readonly { readonly url: string }[] }
  | { readonly type: "device-code"; readonly verificationUri: string; readonly userCode: string }
  | { readonly type: "auth-url"; readonly url: string; readonly instructions?: string }
  | { readonly type: "progress"; readonly message: string };

export interface SignInPrompt {
  readonly type: "text" | "secret" | "select";
  readonly message: string;
  /** Only for "select". The answer is the id of one of them. */
  readonly options?: readonly { readonly id: string; readonly label: string }[];
  readonly placeholder?: string;
  /** Fires when the answer is no longer needed. */
  readonly signal?: AbortSignal;
}

/** The person who signs in. */
export interface SignInSession {
  readonly signal?: AbortSignal;
  notify(event: SignInEvent): void;
  /** Rejecting ends the sign-in. */
  prompt(prompt: SignInPrompt): Promise<string>;
}

export interface OAuthMethod {
  readonly name: string;
  /** The words on the button. */
  readonly loginLabel?: string;
  login(session: SignInSession, http: HttpOptions): Promise<OAuthCredential>;
  refresh(credential: OAuthCredential, http: HttpOptions): Promise<OAuthCredential>;
}
