/*
 * Turns the settings for access by API key into connection options, together with the name of the
 * credential and, where it applies, the source of the model listing. Whether there is a listing
 * depends on the resolved connection, so that is worked out first.
 */
import { type CredentialRef, credentialRef } from "@quorvane-ai/kiv-credentials";
import type { LaunchEnvironment } from "@quorvane-ai/kiv-launch-environment";
import { Schema } from "@quorvane-ai/plaxen";
import { BUILT_IN_MODELS, DEFAULT_BASE_URL } from "./api-terms.ts";
import {
  connectionFields,
  type ConnectionOptions,
  resolveConnectionOptions,
  type SettingsInput,
} from "./connection.ts";
import { DEFAULT_API_KEY_REF } from "./credential.ts";
import { listingUrl } from "./listing-request.ts";
import { listingFields, type ListingTiming, resolveListingTiming } from "./listing-timing.ts";

export const API_KEY_OWNER = "llm-quorvane-api-key";

export const ApiKeySettings = Schema.object({
  apiKeyEnv: Schema.string().description(`The name of the credential that holds the API key; ${DEFAULT_API_KEY_REF}.`),
  ...connectionFields,
  ...listingFields,
}).default({});

export interface ListingSource extends ListingTiming {
  readonly url: string;
}

export interface ApiKeyOptions extends ConnectionOptions {
  readonly apiKeyEnv: CredentialRef;
  /** Where the models come from, unless the configuration or another endpoint decides that. */
  readonly listing?: ListingSource;
}

export function resolveAdapterOptions(
  settings: SettingsInput<typeof ApiKeySettings>,
  environment: LaunchEnvironment,
): ApiKeyOptions {
  const { modelsTimeoutMs, modelsMaxAgeMs, apiKeyEnv, ...others } = settings;
  const timing = resolveListingTiming({ modelsTimeoutMs, modelsMaxAgeMs }, API_KEY_OWNER);
  const connection = resolveConnectionOptions(others, environment);
  const isOfficial = new URL(connection.baseURL).origin === new URL(DEFAULT_BASE_URL).origin;
  // A comparison by identity. Configured models, even if equal to the built-in ones, are another
  // array and switch the listing off.
  const isListed = isOfficial && connection.models === BUILT_IN_MODELS;
  // Without a listing the member is absent, not undefined, as spreading false adds nothing.
  return {
    ...connection,
    apiKeyEnv: apiKeyEnv ? credentialRef(apiKeyEnv) : DEFAULT_API_KEY_REF,
    ...(isListed && { listing: { url: listingUrl(connection.baseURL), ...timing } }),
  };
}
