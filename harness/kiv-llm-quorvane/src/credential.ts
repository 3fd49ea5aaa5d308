import { type CredentialRef, credentialRef } from "@quorvane-ai/kiv-credentials";
import { launchEnvironmentOf } from "@quorvane-ai/kiv-launch-environment";
import { assertUsableApiKey } from "@quorvane-ai/kiv-llm";
import type { Context } from "@quorvane-ai/trellon";

export const DEFAULT_API_KEY_REF: CredentialRef = credentialRef("QUORVANE_API_KEY");

/** The API key behind a reference, or nothing when none is configured. Refuses a key that no request can carry. */
export async function resolveQuorvaneApiKey(ctx: Context, ref: CredentialRef): Promise<string | undefined> {
  const credentials = ctx.get("credentials");
  const value =
    credentials === undefined
      ? // Without a store an empty variable is the usual way to say that there is no key.
        launchEnvironmentOf(ctx).get(ref)?.value || undefined
      : (await credentials.resolve(ref))?.value;
  return value === undefined ? undefined : assertUsableApiKey(value, "llm-quorvane", ref);
}

/** Whether there is a key behind the reference. Doesn't read it. */
export async function quorvaneApiKeyConfigured(ctx: Context, ref: CredentialRef): Promise<boolean> {
  const credentials = ctx.get("credentials");
  if (credentials !== undefined) return (await credentials.describe(ref)).configured;
  return Boolean(launchEnvironmentOf(ctx).get(ref)?.value);
}
