/*
 * Prices models from the built-in catalogue and from what was last read from the vendors' pages. A
 * refresh first merges its results into the stored overlay, then reprices the sources against that
 * new overlay. The view lays the same overlay over the catalogue for display. Nothing is stored
 * here: withRefreshedPrices returns a new document, which its caller has to write.
 */
import type { PriceCatalogView } from "@plenvaro/api";
import {
  findModel,
  type ModelPrice,
  PRICE_CATALOG,
  type PriceCatalog,
  type VendorRefresh,
} from "@plenvaro/model-gateway";
import type { PriceOverlay, ProviderConfig, SettingsDocument } from "../settings/settings-document.ts";
import { entryOf } from "../settings/tables.ts";
import { catalogueFields, dayOf, overlayPrice, priceHit } from "./source-prices.ts";

/** For comparing models in a list. No budget is counted with them. */
export const CNY_RATES = { CNY: 1, USD: 7.1 };

/** The vendor's list price for a million tokens, wherever the model is served. */
export function officialPriceCny(
  model: string,
  { catalog = PRICE_CATALOG, fx }: { catalog?: PriceCatalog; fx: Record<string, number> },
): ModelPrice | undefined {
  for (const vendor of catalog.vendors) {
    // Vendors that bill by quota are passed over, and the first of the others that lists the model
    // decides the price.
    const listed = vendor.billing === "quota" ? undefined : findModel(vendor, model);
    if (!listed) continue;
    // With CNY_RATES, a listed 2 USD becomes 14.2. A currency that fx lacks is multiplied by 1, so
    // fx must name each one that needs converting.
    const rate = entryOf(fx, vendor.currency.toUpperCase()) ?? 1;
    return { in: listed.in * rate, out: listed.out * rate, cached: listed.cached * rate };
  }
  return undefined;
}

export function priceCatalogView(overlay: PriceOverlay): PriceCatalogView {
  const vendors = PRICE_CATALOG.vendors.map(({ id, label, currency, hosts, source_url, as_of, models }) => {
    const refreshed = entryOf(overlay?.vendors, id);
    // Compared in lower case, so that a built-in "Model-A" refreshed as "model-a" appears once
    // with its new price, and isn't listed again among the further models.
    const builtIn = new Set(models.map(({ model }) => model.toLowerCase()));
    const further = Object.entries(refreshed?.prices ?? {}).filter(([model]) => !builtIn.has(model.toLowerCase()));
    return {
      id,
      label,
      currency,
      hosts: [...hosts],
      source_url,
      as_of: refreshed?.ok ? dayOf(refreshed.at ?? as_of) : as_of,
      models: [
        ...models.map((listed) => ({ ...listed, ...overlayPrice(refreshed?.prices, listed.model) })),
        ...further.map(([model, price]) => ({ model, ...price })),
      ],
      last_refresh: refreshed && {
        at: refreshed.at,
        ok: refreshed.ok,
        models: refreshed.models,
        reason: refreshed.reason,
      },
    };
  });
  return { vendors, refreshed_at: overlay?.refreshed_at };
}

/** A vendor whose page couldn't be read keeps the prices of the last time. Typed prices are never touched. */
export function withRefreshedPrices(
  document: SettingsDocument,
  results: readonly VendorRefresh[],
  at: string,
): { document: SettingsDocument; updated_providers: string[] } {
  // A copy, so the given document stays as it was. Vendors without a result this time keep their
  // entry.
  const vendors = { ...document.pricing?.vendors };
  for (const { vendor_id, ok, models, prices, reason } of results) {
    // The time, ok and reason tell of this attempt even where the prices are older. A vendor that
    // fails on its first attempt gets an empty table.
    vendors[vendor_id] = { prices: ok ? prices : (vendors[vendor_id]?.prices ?? {}), at, ok, models, reason };
  }
  const pricing = { vendors, refreshed_at: at };
  const providers = document.providers.map((source) => repriced(source, pricing));
  // repriced hands back the very same object when nothing changed, so comparing identity finds the
  // updated sources. Copying there without need would report them all.
  const updated = providers.filter((source, place) => source !== document.providers[place]);
  return { document: { ...document, pricing, providers }, updated_providers: updated.map(({ id }) => id) };
}

function repriced(source: ProviderConfig, overlay: PriceOverlay): ProviderConfig {
  // A source that has a price but no price_source counts as typed, so a refresh leaves it alone.
  const isTyped = source.price_source !== "catalog" && (source.price_in ?? source.price_out) !== undefined;
  const hit =
    isTyped || source.price_source === "manual" ? undefined : priceHit(source.base_url, source.model, overlay);
  // Only the three numbers are compared. If they are equal, the stored date stays as well.
  const isSame = hit?.in === source.price_in && hit?.out === source.price_out && hit?.cached === source.price_cached;
  return hit && !isSame ? { ...source, ...catalogueFields(hit) } : source;
}
