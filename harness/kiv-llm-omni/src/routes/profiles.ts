import type { Provider } from "@quorvane-ai/kiv-llm-client";
import type { ProviderSettings } from "../config.ts";
import { buildProvider, type RouteSource } from "./build-provider.ts";
import { ConfigFault } from "./compat.ts";

/** One configured route. It has either a provider or an error. */
export interface Profile extends RouteSource {
  readonly provider?: Provider;
  readonly error?: string;
  readonly modelErrors: ReadonlyMap<string, string>;
}

/** By provider id, in the order of the configuration. */
export type Profiles = ReadonlyMap<string, Profile>;

type ConfiguredProviders = Readonly<Record<string, ProviderSettings>>;

/** Answers the profiles of the configuration as it is now: the same map for as long as that stays the same. */
export function profileReader(configured: () => ConfiguredProviders, installed: () => Provider[]): () => Profiles {
  let held: { readonly providers: ConfiguredProviders; readonly profiles: Profiles } | undefined;
  return () => {
    const providers = configured();
    if (held?.providers !== providers) {
      const profiles = Object.entries(providers).map(([id, settings]) => profileOf(id, settings, installed()));
      held = { providers, profiles: new Map(profiles.map((profile) => [profile.id, profile])) };
    }
    return held.profiles;
  };
}

function profileOf(id: string, settings: ProviderSettings, catalog: readonly Provider[]): Profile {
  const installed = catalog.find((provider) => provider.id === id);
  const route = { id, displayName: settings.displayName || installed?.name || id, settings, installed };
  try {
    return { ...route, ...buildProvider(route) };
  } catch (error) {
    if (!(error instanceof ConfigFault)) throw error;
    return { ...route, error: error.message, modelErrors: new Map() };
  }
}
