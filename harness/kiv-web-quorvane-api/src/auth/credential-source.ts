import type {} from "@quorvane-ai/kiv-agent";
import type { CredentialRef } from "@quorvane-ai/kiv-credentials";
import { quorvaneApiKeyConfigured, resolveQuorvaneApiKey } from "@quorvane-ai/kiv-llm-quorvane";
import type { Context } from "@quorvane-ai/trellon";

export const ACCOUNT_PROVIDER = "quorvane-account";

/** What a search needs of the account service. */
export interface QuorvaneAccount {
  /** The token for a request to this address. Nothing when nobody is signed in, or the address isn't the account's. */
  resolveToken(url: string): Promise<string | undefined>;
  /** The service has refused this token. */
  rejectToken(token: string): void | Promise<void>;
}

export type ApiKey =
  | { readonly kind: "literal"; readonly value: string }
  | {
      readonly kind: "stored";
      readonly ref: CredentialRef;
      resolve(): Promise<string | undefined>;
      isConfigured(): Promise<boolean>;
    };

/** A credential together with the only address that it may be sent to. */
export type CredentialSource =
  | { readonly kind: "misconfigured"; readonly message: string }
  | { readonly kind: "account"; readonly baseURL: string; readonly account: QuorvaneAccount | undefined }
  | { readonly kind: "api-key"; readonly baseURL: string; readonly key: ApiKey };

export function accountSource(ctx: Context, baseURL: string): CredentialSource {
  // The account service may come later, or not at all.
  return { kind: "account", baseURL, account: ctx.get("quorvaneAccount" as string) as QuorvaneAccount | undefined };
}

export function storedKey(ctx: Context, ref: CredentialRef): ApiKey {
  return {
    kind: "stored",
    ref,
    resolve: () => resolveQuorvaneApiKey(ctx, ref),
    isConfigured: () => quorvaneApiKeyConfigured(ctx, ref),
  };
}

/** The model provider that served the latest request of the agent for which the search runs. */
export function conversationProvider(ctx: Context): string | undefined {
  return ctx.get("agents")?.currentInitiator()?.session.requestContext()?.provider;
}
