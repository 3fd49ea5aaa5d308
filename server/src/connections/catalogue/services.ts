import type { ServiceField } from "@plenvaro/api/routes/connections/connections";
import { dataSourcesOfService, type DataSourceId } from "@plenvaro/deck/blocks";
import { SHOPIFY_DEV_APP_FIELDS } from "../shopify/dev-app-fields.ts";

/**
 * How a person connects a service: on the provider's own page, in a form here, or as a mailbox, which has routes of its
 * own.
 */
export type ConnectFlow = "form" | "oauth" | "mailbox";

/** A service that a brand can connect. */
export interface CatalogueEntry {
  service: string;
  label: string;
  auth: "oauth2" | "form";
  /** The runtime's name of it, or "local" where the credentials stay in the server's own store. */
  upstream: string;
  /** Set while it isn't offered yet: why. */
  planned?: string;
  fields?: readonly ServiceField[];
  /** "form" when absent. */
  flow?: ConnectFlow;
  /** What is asked for on the provider's page. The provider's usual scopes when absent. */
  scopes?: readonly string[];
}

const GOOGLE = "https://www.googleapis.com/auth/";

/** In the order in which they are offered. */
export const CONNECTION_CATALOGUE: readonly CatalogueEntry[] = [
  { service: "shopify", label: "Shopify 店铺", auth: "form", upstream: "shopify", fields: SHOPIFY_DEV_APP_FIELDS },
  {
    service: "gmail",
    label: "Gmail",
    auth: "oauth2",
    upstream: "gmail",
    flow: "oauth",
    scopes: [`${GOOGLE}gmail.modify`],
  },
  { service: "email", label: "邮箱（IMAP / SMTP）", auth: "form", upstream: "local", flow: "mailbox" },
  {
    service: "ga4",
    label: "Google Analytics",
    auth: "oauth2",
    upstream: "google_analytics",
    flow: "oauth",
    scopes: [`${GOOGLE}analytics.readonly`, `${GOOGLE}userinfo.email`],
  },
  {
    service: "gsc",
    label: "Search Console",
    auth: "oauth2",
    upstream: "google_search_console",
    flow: "oauth",
    scopes: [`${GOOGLE}webmasters.readonly`, `${GOOGLE}userinfo.email`],
  },
  { service: "meta_ads", label: "Meta 广告", auth: "oauth2", upstream: "meta", flow: "oauth" },
  { service: "feishu_minutes", label: "飞书会议记录", auth: "oauth2", upstream: "feishu", flow: "oauth" },
];

const BY_SERVICE = new Map(CONNECTION_CATALOGUE.map((entry) => [entry.service, entry]));

/** By the runtime's name of a service: ours. */
export const UPSTREAM_TO_SERVICE: ReadonlyMap<string, string> = new Map(
  CONNECTION_CATALOGUE.flatMap(({ upstream, service }) => (upstream === "local" ? [] : [[upstream, service] as const])),
);

export function catalogueEntry(service: string): CatalogueEntry | undefined {
  return BY_SERVICE.get(service);
}

export function flowOf({ flow }: CatalogueEntry): ConnectFlow {
  return flow ?? "form";
}

export function dataSourcesOf({ service }: CatalogueEntry): readonly DataSourceId[] {
  return dataSourcesOfService(service);
}
