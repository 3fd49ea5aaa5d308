import type { SourceInput } from "@plenvaro/api";
import { type CatalogVendor, findModel, type ModelPrice, PRICE_CATALOG } from "@plenvaro/model-gateway";
import type { PriceOverlay, ProviderConfig } from "../settings/settings-document.ts";
import { entryOf } from "../settings/tables.ts";

export interface PriceHit extends ModelPrice {
  currency: string;
  source_url: string;
  as_of: string;
}

type PriceFields = Pick<ProviderConfig, Extract<keyof ProviderConfig, `price_${string}`>>;

/** By one of its hosts, or a host below that. */
export function vendorOf(base_url: string): CatalogVendor | undefined {
  const host = URL.parse(base_url)?.hostname ?? "";
  return PRICE_CATALOG.vendors.find(({ hosts }) =>
    hosts.some((listed) => host === listed || host.endsWith(`.${listed}`)),
  );
}

/** A price that was read from the vendor's page wins over the built-in one. */
export function priceHit(base_url: string, model: string, overlay: PriceOverlay): PriceHit | undefined {
  const vendor = vendorOf(base_url);
  if (!vendor) return undefined;
  const { currency, source_url, as_of } = vendor;
  const refreshed = entryOf(overlay?.vendors, vendor.id);
  const read = overlayPrice(refreshed?.prices, model.trim());
  if (read) return { ...read, currency, source_url, as_of: dayOf(refreshed?.at ?? as_of) };
  const listed = findModel(vendor, model);
  return listed && { in: listed.in, out: listed.out, cached: listed.cached, currency, source_url, as_of };
}

/** What is stored with a source. Typed prices win, unless the input asks for the catalogue's. */
export function priceFieldsFor(
  input: Pick<SourceInput, "price_in" | "price_out" | "price_cached" | "price_source"> & { model: string },
  existing: ProviderConfig | undefined,
  base_url: string,
  overlay: PriceOverlay,
): PriceFields {
  const { price_in, price_out, price_cached, price_source, model } = input;
  const typed = { price_in, price_out, price_cached, price_source: "manual" } as const;
  if (price_source === "manual") return typed;
  const hasTyped = (price_in ?? price_out ?? price_cached) !== undefined;
  // Changing a label or a key must not replace the prices that were typed for this very model.
  const keepsTyped = existing?.price_source === "manual" && existing.model === model && existing.base_url === base_url;
  const hit = price_source === "catalog" || !(hasTyped || keepsTyped) ? priceHit(base_url, model, overlay) : undefined;
  if (hit) return catalogueFields(hit);
  if (hasTyped) return typed;
  return Object.fromEntries(Object.entries(existing ?? {}).filter(([name]) => name.startsWith("price_")));
}

export function catalogueFields(hit: PriceHit): PriceFields {
  return {
    price_in: hit.in,
    price_out: hit.out,
    price_cached: hit.cached,
    price_source: "catalog",
    price_currency: hit.currency,
    price_source_url: hit.source_url,
    price_as_of: hit.as_of,
  };
}

export function overlayPrice(prices: Record<string, ModelPrice> | undefined, model: string): ModelPrice | undefined {
  return entryOf(prices, model.toLowerCase()) ?? entryOf(prices, model);
}

export function dayOf(time: string): string {
  return time.slice(0, "YYYY-MM-DD".length);
}
