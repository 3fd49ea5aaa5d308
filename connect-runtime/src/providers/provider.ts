import type { z } from "zod";
import type { Credentials, Profile } from "../connections/connections.ts";
import type { AuthType, ErrorCode, FormField } from "../protocol.ts";

/** One outside service: how a person connects it, and what can then be done there. */
export interface Provider {
  service: string;
  displayName: string;
  auth: OAuthAuth | FormAuth;
  /** The headers that carry the credentials. */
  headersFor(credentials: Credentials): Record<string, string>;
  /** Whose account it is. It fails when the provider doesn't take the credentials. */
  profileOf(account: Account): Promise<Profile>;
  /** What a refusal means, where the status alone doesn't tell. */
  failureOf?(status: number, body: unknown): ErrorCode | undefined;
  actions: readonly ProviderAction[];
}

export interface OAuthAuth {
  type: "oauth2";
  issuer: string;
  authorizationUrl: string;
  tokenUrl: string;
  /** Where a grant is given back. Not every provider has that. */
  revocationUrl?: string;
  /** What is asked for unless the client's owner chose others. */
  scopes: readonly string[];
  authorizationParameters?: Readonly<Record<string, string>>;
  /** Its token endpoint reads JSON in place of a form. */
  takesJson?: true;
}

export interface FormAuth {
  type: Exclude<AuthType, "oauth2">;
  fields: readonly FormField[];
  /** The fields in the provider's own form. It fails, in words for the person, when one can't be right. */
  parse(fields: Record<string, string>): Record<string, string>;
}

export interface ProviderAction {
  /** Without the service. */
  name: string;
  description: string;
  input: z.ZodType<Record<string, unknown>>;
  requiredScopes?: readonly string[];
  /** Its `query` is a document that decides what happens. A token can be limited to some. */
  runsDocuments?: true;
  /** Whether this input changes something at the provider. */
  writes(input: Record<string, unknown>): boolean;
  run(input: Record<string, unknown>, account: Account): Promise<unknown>;
}

/** A connection at work. */
export interface Account {
  /** What the person typed in. Empty for OAuth. */
  readonly fields: Readonly<Record<string, string>>;
  /** The answer's JSON. Nothing for an empty answer. */
  request(url: string, request?: AccountRequest): Promise<unknown>;
}

export interface AccountRequest {
  method?: "GET" | "POST";
  query?: Readonly<Record<string, string | number | boolean | readonly string[] | undefined>>;
  json?: unknown;
  body?: { type: string; bytes: Uint8Array };
  /** A POST writes unless this says otherwise. */
  writes?: boolean;
}

/** Keeps the input's type between its schema and its code. */
export function defineAction<Input extends Record<string, unknown>>(
  action: Omit<ProviderAction, "input" | "run" | "writes"> & {
    input: z.ZodType<Input>;
    writes: boolean | ((input: Input) => boolean);
    run(input: Input, account: Account): Promise<unknown>;
  },
): ProviderAction {
  const { writes } = action;
  return {
    ...action,
    // Its callers hand in what `input` has parsed.
    writes: (input) => (typeof writes === "function" ? writes(input as Input) : writes),
    run: (input, account) => action.run(input as Input, account),
  };
}

export function bearer(credentials: Credentials): Record<string, string> {
  return credentials.type === "oauth2" ? { authorization: `Bearer ${credentials.accessToken}` } : {};
}
