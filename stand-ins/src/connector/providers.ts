import type { ProviderEntry } from "@plenvaro/connect-adapter";

/** The services of the world, and how a person connects each. */
export const PROVIDERS: readonly Pick<ProviderEntry, "service" | "auth">[] = [
  { service: "shopify", auth: "api_key" },
  { service: "gmail", auth: "oauth2" },
  { service: "mailing_list", auth: "api_key" },
  { service: "whatsapp", auth: "custom_credential" },
];

export const OAUTH_SERVICES: readonly string[] = PROVIDERS.flatMap(({ service, auth }) =>
  auth === "oauth2" ? [service] : [],
);
