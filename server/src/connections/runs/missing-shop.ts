import type { ToolResult } from "@plenvaro/contracts/runs";
import { catalogueEntry } from "../catalogue/services.ts";

const SHOP = "shopify";

/**
 * The answer to a run that wanted to read the shop where none is connected. A brand that may have one is asked for it:
 * the run stops, and a card goes to whoever can connect it.
 */
export function missingShop(
  rows: readonly { service: string; status: string }[],
  storefront_platform: string = SHOP,
): ToolResult | undefined {
  const shops = rows.filter(({ service }) => service === SHOP);
  if (shops.some(({ status }) => status === "active")) return undefined;
  if (storefront_platform !== SHOP) {
    return { status: "error", reason: "no_shop：这个品牌没有 Shopify 店铺，读不到。照已有的资料做。" };
  }
  return {
    status: "ok",
    data: {
      needs_connection: SHOP,
      connection_name: catalogueEntry(SHOP)?.label ?? SHOP,
      ...(shops.length > 0 && { missing_credential: true }),
      next: "店铺没有连上，什么都没读到。你停下以后会有一张卡请人来连，连好会自动接着做。现在说明在等什么，然后停下。",
    },
  };
}
