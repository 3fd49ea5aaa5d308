import { type CredentialRef, credentialRef } from "@quorvane-ai/kiv-credentials";
import { launchEnvironmentOf } from "@quorvane-ai/kiv-launch-environment";
import { assertUsableApiKey } from "@quorvane-ai/kiv-llm";
import type { Context } from "@quorvane-ai/trellon";
import type { Backend } from "./backends/backend.ts";
import { BACKENDS } from "./backends/index.ts";
import type { UnifiedSearchConfig } from "./config.ts";

/** A backend with what the settings say about it. */
export interface ConfiguredBackend extends Pick<Backend, "id" | "search"> {
  readonly enabled: boolean;
  readonly requiresKey: boolean;
  /** Empty for a self-hosted one that has been given no address. */
  readonly endpoint: string;
  readonly keyRef: CredentialRef | undefined;
  readonly model: string | undefined;
}

/** All known backends, in the order of their table. */
export function configureBackends({ backends, enabledBackends }: UnifiedSearchConfig): ConfiguredBackend[] {
  return BACKENDS.map(({ id, search, defaults }) => {
    const own = backends[id];
    const enabled = enabledBackends.includes(id);
    const keyName = own?.apiKeyEnv || defaults.apiKeyEnv;
    return {
      id,
      search,
      enabled,
      requiresKey: own?.requiresKey ?? defaults.apiKeyEnv !== undefined,
      endpoint: own?.endpoint || defaults.endpoint,
      // A reference hides its variable from commands, which a backend that is off has no reason to do.
      keyRef: enabled && keyName ? credentialRef(keyName) : undefined,
      model: own?.model || undefined,
    };
  });
}

/** Read anew for every search. Fails when the backend needs a key and has none. */
export async function resolveKey(ctx: Pick<Context, "get">, backend: ConfiguredBackend): Promise<string | undefined> {
  const { id, keyRef, requiresKey } = backend;
  if (keyRef !== undefined) {
    const credentials = ctx.get("credentials");
    const found = credentials ? await credentials.resolve(keyRef) : launchEnvironmentOf(ctx).get(keyRef);
    if (found?.value) return assertUsableApiKey(found.value, "web-search-unified", keyRef);
  }
  if (!requiresKey) return undefined;
  const advice = keyRef ? `export ${keyRef} or store it as a credential` : `set backends.${id}.apiKeyEnv`;
  throw new Error(`there is no API key; ${advice}`);
}
