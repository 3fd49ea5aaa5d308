/*
 * Joins the catalog's providers with the configured profiles into one list for setting them up. A
 * provider in both appears once, at its place in the catalog, with the name and error of its
 * profile.
 */
import type { ConfigurableProvider } from "@quorvane-ai/kiv-llm";
import type { Provider } from "@quorvane-ai/kiv-llm-client";
import { isTemplate } from "../routes/base-url.ts";
import type { Profiles } from "../routes/profiles.ts";

/** The providers that can be set up: the catalog's in its order, then those that only the configuration knows. */
export function directoryEntries(
  profiles: Profiles,
  settingsNs: string,
  catalog: readonly Provider[],
): ConfigurableProvider[] {
  const installed = new Map(catalog.map((provider) => [provider.id, provider]));
  // A Set keeps the first place of a repeated id, which gives the promised order.
  return [...new Set([...installed.keys(), ...profiles.keys()])].map((id) => {
    const { displayName = id, error } = profiles.get(id) ?? {};
    const provider = installed.get(id);
    return {
      provider: id,
      displayName,
      settingsNs,
      settingsPath: ["providers", id],
      declared: provider === undefined,
      ...(provider !== undefined && catalogFacts(provider)),
      ...(error !== undefined && { error }),
    };
  });
}

function catalogFacts({ baseUrl, apiKey, oauth }: Provider): Partial<ConfigurableProvider> {
  // An address pattern is not offered as a default, since it can't be called unfilled.
  return {
    ...(baseUrl && !isTemplate(baseUrl) && { defaultBaseURL: baseUrl }),
    nativeAuth: { env: apiKey?.env ?? [], oauth: oauth !== undefined },
  };
}
