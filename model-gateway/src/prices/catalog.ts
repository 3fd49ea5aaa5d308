import type { ModelPrice } from "../policy.ts";
import { PRICE_CATALOG } from "./built-in-prices.ts";

/** Its prices are for a million tokens, in the vendor's currency. */
export interface CatalogModel extends ModelPrice {
  model: string;
  aliases?: string[];
}

export interface CatalogVendor {
  id: string;
  label: string;
  /** Of its API. */
  hosts: string[];
  currency: string;
  /** For a vendor that sells a quota instead of tokens. */
  billing?: "quota";
  source_url: string;
  extra_source_urls?: string[];
  /** A key of `PARSERS`, or "none". */
  parser: string;
  /** Why its page can't be read. */
  parser_note?: string;
  as_of: string;
  models: CatalogModel[];
}

export interface PriceCatalog {
  vendors: CatalogVendor[];
}

export interface CatalogPrice extends ModelPrice, Pick<CatalogVendor, "currency" | "source_url" | "as_of"> {
  vendor_id: string;
  vendor_label: string;
}

/** By the very host, else by a listed host above it, else by one below it. */
export function vendorForBaseUrl(
  base_url: string,
  { vendors }: PriceCatalog = PRICE_CATALOG,
): CatalogVendor | undefined {
  const host = URL.parse(base_url)?.hostname;
  if (!host) return undefined;
  const vendorWith = (fits: (listed: string) => boolean) => vendors.find(({ hosts }) => hosts.some(fits));
  return (
    vendorWith((listed) => listed === host) ??
    vendorWith((listed) => host.endsWith(`.${listed}`)) ??
    vendorWith((listed) => listed.endsWith(`.${host}`))
  );
}

/** By its id or an alias. A dated snapshot costs what its model costs. */
export function findModel({ models }: Pick<CatalogVendor, "models">, model: string): CatalogModel | undefined {
  const wanted = model.trim().toLowerCase();
  if (!wanted) return undefined;
  const withId = (id: string) => models.find((listed) => listed.model.toLowerCase() === id);
  return (
    withId(wanted) ??
    models.find(({ aliases }) => aliases?.some((alias) => alias.toLowerCase() === wanted)) ??
    withId(wanted.replace(/-\d{4}-\d\d-\d\d$/, "").replace(/-\d{4}$/, ""))
  );
}

export function catalogPrice(base_url: string, model: string, catalog?: PriceCatalog): CatalogPrice | undefined {
  const vendor = vendorForBaseUrl(base_url, catalog);
  const found = vendor && findModel(vendor, model);
  if (!vendor || !found) return undefined;
  const { id: vendor_id, label: vendor_label, currency, source_url, as_of } = vendor;
  return { in: found.in, out: found.out, cached: found.cached, vendor_id, vendor_label, currency, source_url, as_of };
}
