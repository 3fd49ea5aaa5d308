import { credentialRef, isCredentialRefName } from "@quorvane-ai/kiv-credentials";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { catalog } from "../client.ts";

/**
 * Keeps the key variables of all routes from the commands that the agent runs. It reads the configuration as it was
 * written: when that is refused, the harness runs on without this plugin, and the keys are still in its environment.
 */
export function withholdKeyVariables(config: unknown): void {
  const providers = isRecord(config) ? config.providers : undefined;
  if (typeof providers !== "object" || providers === null) return;
  for (const [id, entry] of Object.entries(providers)) {
    const installed = catalog()
      .catalogProviders()
      .find((provider) => provider.id === id);
    for (const name of [isRecord(entry) && entry.apiKeyEnv, ...(installed?.apiKey?.env ?? [])]) {
      if (typeof name === "string" && isCredentialRefName(name)) credentialRef(name);
    }
  }
}
