import { plainHost, webAddressOf } from "./hosts.ts";

/** Where Shopify and WooCommerce shops publish their product data. */
export const SHOP_PAGE_PATHS: readonly string[] = [
  "/products.json",
  "/collections.json",
  "/collections/all/products.json",
  "/meta.json",
  "/wp-json/wc/store/products",
  "/wp-json/wc/store/v1/products",
];

const LOCAL_NAMES = new Set(["localhost", "local", "internal", "lan", "home", "corp", "intranet"]);
const TRAILING_SLASHES = /(?<!\/)\/+$/;

/** The only addresses that the cloud reads on a brand's behalf. It judges the name, not what that resolves to. */
export function isShopPageUrl(address: string): boolean {
  const url = webAddressOf(address);
  if (url?.protocol !== "https:" || url.username !== "" || url.password !== "" || url.port !== "") return false;
  return isPublicName(plainHost(url.hostname)) && SHOP_PAGE_PATHS.includes(url.pathname.replace(TRAILING_SLASHES, ""));
}

/** The parser has written every form of an IPv4 address as four numbers, and an IPv6 address without a dot. */
function isPublicName(host: string): boolean {
  const labels = host.split(".");
  const last = labels.at(-1) ?? "";
  return labels.length > 1 && !labels.includes("") && !/^\d+$/.test(last) && !LOCAL_NAMES.has(last);
}
