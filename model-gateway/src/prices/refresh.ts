/*
 * Fetches the vendors' price pages, lets each vendor's parser turn them into prices by model id,
 * and reports one result per vendor. The vendor loop waits for each vendor in turn;
 * `refreshVendor` loads its pages through `getText` and merges what the parser finds. An error in
 * loading or parsing one page is caught there and kept as text, so the remaining pages and vendors
 * still get their turn. The catalogue itself is only read: what to do with the prices is left to
 * the caller.
 */
import { cutText } from "@plenvaro/contracts/text";
import { messageOf } from "@quorvane-ai/kiv-error";
import { deadline } from "@quorvane-ai/kiv-util-timeout";
import { entryOf } from "../policy.ts";
import { PRICE_CATALOG } from "./built-in-prices.ts";
import type { CatalogVendor, PriceCatalog } from "./catalog.ts";
import { type PagePrices, PARSERS } from "./page-parsers.ts";

export const PRICING_TIMEOUT_MS = 15_000;
export const PRICING_USER_AGENT = "Plenvaro-price-refresh/1.0";
const LARGEST_PAGE_BYTES = 16 * 1024 * 1024;

export interface VendorRefresh extends Pick<CatalogVendor, "currency" | "source_url"> {
  vendor_id: string;
  vendor_label: string;
  ok: boolean;
  /** How many models were priced. */
  models: number;
  prices: PagePrices;
  reason?: string;
}

export interface PriceRefreshOptions {
  catalog?: PriceCatalog;
  fetch?: typeof fetch;
  /** Vendor ids. */
  only?: readonly string[];
  timeoutMs?: number;
}

/** Reads the vendors' price pages, one after another. It never fails: each vendor's result tells how it went. */
export async function refreshPriceCatalog(options: PriceRefreshOptions = {}): Promise<VendorRefresh[]> {
  const { catalog = PRICE_CATALOG, only, timeoutMs = PRICING_TIMEOUT_MS } = options;
  const results: VendorRefresh[] = [];
  for (const vendor of catalog.vendors) {
    if (!only || only.includes(vendor.id)) results.push(await refreshVendor(vendor, options.fetch ?? fetch, timeoutMs));
  }
  return results;
}

async function refreshVendor(
  vendor: CatalogVendor,
  fetchPage: typeof fetch,
  timeoutMs: number,
): Promise<VendorRefresh> {
  const { id: vendor_id, label: vendor_label, currency, source_url, extra_source_urls = [] } = vendor;
  const head = { vendor_id, vendor_label, currency, source_url };
  const failed = (reason: string): VendorRefresh => ({ ...head, ok: false, models: 0, prices: {}, reason });
  // A vendor whose parser has no entry in `PARSERS` ends here, before any request is sent.
  const parse = entryOf(PARSERS, vendor.parser);
  if (!parse) return failed(vendor.parser_note ?? "这家的价目页抓不了，用的是内置价");

  let prices: PagePrices = {};
  const failures: string[] = [];
  for (const url of [source_url, ...extra_source_urls]) {
    try {
      // The merge happens only once a page has been loaded and parsed, so a failing page leaves
      // the earlier prices intact. Where two pages price the same model, the later page wins.
      prices = { ...prices, ...parse(await getText(fetchPage, url, timeoutMs)) };
    } catch (error) {
      failures.push(cutText(`${url}：${messageOf(error)}`, 160));
    }
  }
  const models = Object.keys(prices).length;
  // One priced model is enough for success, and the failures of other pages are then dropped.
  if (models > 0) return { ...head, ok: true, models, prices };
  // The joined text is empty when every page loaded but gave no price; only then does the second
  // message apply.
  return failed(cutText(failures.join("；"), 300) || "页面结构变了，一条价都没抽出来");
}

async function getText(fetchPage: typeof fetch, url: string, timeoutMs: number): Promise<string> {
  // The limit is released when the function returns or throws, so it spans the reading of the body
  // as well as the wait for the headers.
  using limit = deadline(undefined, timeoutMs, "PRICE_PAGE_TIMEOUT");
  const headers = { "user-agent": PRICING_USER_AGENT, accept: "text/html,text/markdown,text/plain" };
  const response = await fetchPage(url, { headers, signal: limit.signal });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`HTTP ${response.status}`);
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.byteLength;
    // Counted as chunks arrive, so an oversized page is abandoned midway instead of being held in
    // full.
    if (size > LARGEST_PAGE_BYTES) throw new Error("the page is too large");
    chunks.push(chunk);
  }
  // Joined before decoding, since a chunk may end in the middle of a multi-byte character.
  return Buffer.concat(chunks).toString();
}
